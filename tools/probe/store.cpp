#include <QFileInfo>
#include <memory>

#include "Commands.h"
#include "Node.h"
#include "core/Error.h"
#include "dicom/DICOM.h"

namespace {

TStoreResponse response;

void showFailure() {
    if (response.status != 0 && response.status >> 12 != 0xB)
        print(QStringLiteral("%1: status %2")
                  .arg(QString::fromUtf16(response.filename))
                  .arg(response.status, 4, 16));
}

}  // namespace

int runStore(const QStringList& arguments) {
    QStringList args = arguments;
    const Node node = Node::take(args);
    if (args.isEmpty()) throw UsageError();
    const std::unique_ptr<IDcmStoreScu, ToolkitDeleter> sender(TDICOM::GetInstance()->CreateStoreScu());
    if (!sender) failRequest(node);
    for (const QString& path : args) {
        const bool isAdded = QFileInfo(path).isDir() ? sender->AddFolder(Node::text(path), true) > 0
                                                     : sender->AddFile(Node::text(path));
        if (!isAdded) throw Error("No DICOM object in " + path);
    }
    sender->SetCallback(showFailure, &response, 1);
    const bool isDone = sender->Store(node.calling(), node.called(), node.address(), node.port);
    print(QStringLiteral("%1 of %2 images sent").arg(response.sent).arg(sender->GetFileCount()));
    if (!isDone) failRequest(node);
    return 0;
}
