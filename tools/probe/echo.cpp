#include <memory>

#include "Commands.h"
#include "Node.h"
#include "dicom/DICOM.h"

int runEcho(const QStringList& arguments) {
    QStringList args = arguments;
    const Node node = Node::take(args);
    if (!args.isEmpty()) throw UsageError();
    const std::unique_ptr<IDcmEchoScu, ToolkitDeleter> echo(TDICOM::GetInstance()->CreateEchoScu());
    if (!echo || !echo->Echo(node.calling(), node.called(), node.address(), node.port)) failRequest(node);
    return 0;
}
