#include <memory>

#include "Commands.h"
#include "Node.h"
#include "core/Error.h"
#include "dicom/DICOM.h"
#include "dicom/DatasetTags.h"
#include "dicom/Dictionary.h"

namespace {

constexpr auto studyRootFind = u"1.2.840.10008.5.1.4.1.2.2.1";

struct Key {
    QString name, value;
    TTagArray tag;
};

QList<Key> keys;
TFindResponse response;

Key parseKey(const QString& text) {
    const QString name = text.section('=', 0, 0);
    for (const DictionaryEntry& entry : DictionaryEntries())
        if (name == entry.keyword) return {name, text.section('=', 1), {entry.group, entry.element}};
    throw Error("No element is called " + name);
}

// One line for each match.
void showMatch() {
    QStringList line;
    for (const Key& key : keys) {
        QString value;
        GetTagString(*response.responsedata, key.tag, value);
        line << key.name + '=' + value;
    }
    print(line.join('\t'));
}

}  // namespace

int runFind(const QStringList& arguments) {
    QStringList args = arguments;
    const Node node = Node::take(args);
    if (args.isEmpty()) args = {"PatientName=", "PatientID=", "StudyDate=", "StudyInstanceUID="};
    for (const QString& arg : args) keys << parseKey(arg);

    const DatasetPtr query = NewDataset();
    const std::unique_ptr<IDcmFindScu, ToolkitDeleter> finder(TDICOM::GetInstance()->CreateFindScu());
    if (!query || !finder) failRequest(node);
    SetTagString(*query, TTagArray{0x0008, 0x0005}, "ISO_IR 192");
    SetTagString(*query, TTagArray{0x0008, 0x0052}, "STUDY");
    for (const Key& key : keys) SetTagString(*query, key.tag, key.value);
    finder->SetAbstractSyntax(studyRootFind);
    finder->SetDataset(query.get());
    finder->SetCallback(showMatch, &response, 1);
    if (!finder->Find(node.calling(), node.called(), node.address(), node.port)) failRequest(node);
    return 0;
}
