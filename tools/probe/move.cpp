#include <memory>

#include "Commands.h"
#include "Node.h"
#include "dicom/DICOM.h"
#include "dicom/DatasetTags.h"

namespace {

constexpr auto studyRootMove = u"1.2.840.10008.5.1.4.1.2.2.2";

TMoveResponse response;

}  // namespace

int runMove(const QStringList& arguments) {
    QStringList args = arguments;
    const Node node = Node::take(args);
    const QString destination = takeOption(args, "--to");
    if (args.size() != 1 || destination.isEmpty()) throw UsageError();

    const DatasetPtr query = NewDataset();
    const std::unique_ptr<IDcmMoveScu, ToolkitDeleter> mover(TDICOM::GetInstance()->CreateMoveScu());
    if (!query || !mover) failRequest(node);
    SetTagString(*query, TTagArray{0x0008, 0x0052}, "STUDY");
    SetTagString(*query, TTagArray{0x0020, 0x000D}, args[0]);
    mover->SetAbstractSyntax(studyRootMove);
    mover->SetMoveDestination(Node::text(destination));
    mover->SetDataset(query.get());
    mover->SetCallback([] {}, &response, 1);
    const bool isAnswered = mover->Move(node.calling(), node.called(), node.address(), node.port);
    if (!isAnswered || mover->GetMoveStatus() != 0) failRequest(node);
    print(
        QStringLiteral("%1 images sent to %2").arg(response.numberOfCompletedSubOperations).arg(destination));
    return 0;
}
