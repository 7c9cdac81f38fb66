/*
 * Keeps nodes, printers and the worklist provider in memory and in step with one JSON file that
 * others may change too. Each record is described once as a list of keys and text pointers,
 * through which readFields fills it and objectOf writes it. Read hands the parsed file to Take,
 * which rebuilds the lists, and then keeps Content as the baseline m_stored. SaveData reads the
 * file afresh, applies to it the differences between the baseline and the current content, takes
 * over the result and writes it.
 */
#include "core/DicomSettings.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>

#include "core/Error.h"
#include "core/Files.h"
#include "core/SharedLists.h"
#include "core/Texts.h"

namespace {

// The position of a name here is its value in TDNode::Type, so both must keep the same order.
const QString TypeNames[] = {"Gateway", "Workstation", "Server"};

// A key of the file and the field that it fills; one list serves reading and writing.
struct Field {
    const char* key;
    QString* text;
};

// The pointers lead into the printer that is passed, so the list must not outlive it.
std::vector<Field> fieldsOf(TDPrinter& printer) {
    return {{"name", &printer.Name},
            {"aet", &printer.AETitle},
            {"ip", &printer.IP},
            {"port", &printer.Port},
            {"resolution", &printer.Resolution},
            {"interpolation", &printer.Interpolation},
            {"density", &printer.Density}};
}

// The node's type is a private enum, so it travels through a text that the caller owns. After
// reading, the caller has to hand that text to SetNodeType.
std::vector<Field> fieldsOf(TDNode& node, QString& type) {
    return {{"name", &node.Name},
            {"aet", &node.AETitle},
            {"ip", &node.IP},
            {"port", &node.Port},
            {"transfersyntax", &node.TransferSyntax},
            {"characterset", &node.CharacterSet},
            {"type", &type}};
}

std::vector<Field> fieldsOf(TWorklistSettings& worklist) {
    return {{"aet", &worklist.AETitle},
            {"ip", &worklist.IP},
            {"port", &worklist.Port},
            {"characterset", &worklist.CharacterSet},
            {"stationname", &worklist.StationName}};
}

QString jsonText(const QJsonValue& value) {
    // A document holds only an array or an object, so the value is wrapped in an array and the
    // brackets are cut off again: 104 becomes [104], then 104.
    return QString::fromUtf8(QJsonDocument(QJsonArray{value}).toJson(QJsonDocument::Compact))
        .chopped(1)
        .mid(1);
}

// Numbers count as texts, since people who edit the file write ports without quotation marks.
void readFields(const QJsonValue& element, const std::vector<Field>& fields, const QString& complaint) {
    // A missing key is no error and leaves the field as it was. Null, an array or an object as
    // value leaves it too, but gets the element logged. The other fields are read in either case.
    bool complete = element.isObject();
    const QJsonObject object = element.toObject();
    for (const Field& field : fields) {
        const QJsonValue value = object.value(QLatin1String(field.key));
        if (value.isString() || value.isDouble() || value.isBool())
            *field.text = value.toVariant().toString();
        else if (!value.isUndefined())
            complete = false;
    }
    if (!complete) TLogger::getInstance()->LogError(complaint + jsonText(element));
}

QJsonObject objectOf(const std::vector<Field>& fields) {
    QJsonObject object;
    for (const Field& field : fields) object.insert(QLatin1String(field.key), *field.text);
    return object;
}

// `stored` with the changes from `before` to `mine`: the lists entry by entry, the worklist provider field by
// field.
QJsonObject merged(const QJsonObject& before, const QJsonObject& mine, const QJsonObject& stored) {
    const auto entries = [](const QJsonObject& root, const QString& list) {
        QList<QJsonObject> objects;
        for (const QJsonValue& entry : root[list].toArray()) objects << entry.toObject();
        return objects;
    };
    QJsonObject result;
    for (const QString& list : {QString("dicom nodes"), QString("dicom printers")}) {
        QJsonArray array;
        for (const QJsonObject& entry :
             MergeChanges(entries(before, list), entries(mine, list), entries(stored, list),
                          [](const QJsonObject& object) { return object["name"].toString(); }))
            array += entry;
        result[list] = array;
    }
    const QJsonObject old = before["worklist"][0].toObject(), own = mine["worklist"][0].toObject();
    // Starts from what is in the file now and overwrites only the fields changed here. If the port
    // was "104" at the last read and is "105" here, while somebody else has changed "aet" in the
    // file, the result has port "105" and the other's "aet".
    QJsonObject worklist = stored["worklist"][0].toObject();
    for (const QString& key : own.keys())
        if (own[key] != old[key]) worklist[key] = own[key];
    result["worklist"] = QJsonArray{worklist};
    return result;
}

template <class T>
T* findByName(const std::vector<std::unique_ptr<T>>& list, const QString& name) {
    const auto found =
        std::find_if(list.begin(), list.end(), [&](const auto& entry) { return entry->Name == name; });
    return found == list.end() ? nullptr : found->get();
}

QStringList namesOf(const std::vector<std::unique_ptr<TDNode>>& nodes, bool (TDNode::*isWanted)() const) {
    QStringList names;
    for (const auto& node : nodes) {
        if ((node.get()->*isWanted)()) names += node->Name;
    }
    return names;
}

}  // namespace

QString TDNode::NodeType() const {
    // Unknown is 255 and would index past the array, so it gives an empty text.
    return FNodeType <= Server ? TypeNames[FNodeType] : QString();
}

void TDNode::SetNodeType(const QString& type) {
    const auto found = std::find(std::begin(TypeNames), std::end(TypeNames), type);
    FNodeType = found == std::end(TypeNames) ? Unknown : Type(found - std::begin(TypeNames));
}

TDicomSettings::TDicomSettings(const QString& settingsFilePath) : FDataFilePath(settingsFilePath) {
    Read();
}

void TDicomSettings::Read() {
    QFile file(FDataFilePath);
    if (!file.exists()) return;
    QJsonParseError error;
    const bool opened = file.open(QIODevice::ReadOnly);
    const QJsonDocument document = QJsonDocument::fromJson(file.readAll(), &error);
    if (!opened || !document.isObject()) {
        FUnreadable = true;
        GetLogger()->LogError(
            FDataFilePath + " cannot be read: " + (opened ? error.errorString() : file.errorString()),
            "TDicomSettings.Read");
        return;
    }

    Take(document.object());
    // The baseline is what the fields hold, not the document itself. A port written as the number
    // 104 is kept as "104", so it does not look like a change made here at the next save.
    m_stored = Content();
}

void TDicomSettings::Reload() {
    if (!QFile::exists(FDataFilePath)) return;
    FUnreadable = false;
    // Read returns without touching the lists when the file is unreadable, so they and the
    // baseline are emptied first.
    Take({});
    m_stored = {};
    Read();
}

void TDicomSettings::Take(const QJsonObject& root) {
    DicomNodes.clear();
    DicomPrinters.clear();
    for (const QJsonValue& element : root["dicom nodes"].toArray()) {
        auto node = std::make_unique<TDNode>();
        // Starts as the default, so an entry without "type" stays a Gateway, while a text that is
        // not in TypeNames makes it Unknown.
        QString type = node->NodeType();
        readFields(element, fieldsOf(*node, type), "Exception trying to read dicom node: ");
        node->SetNodeType(type);
        DicomNodes.push_back(std::move(node));
    }
    for (const QJsonValue& element : root["dicom printers"].toArray()) {
        auto printer = std::make_unique<TDPrinter>();
        readFields(element, fieldsOf(*printer), "Exception trying to read dicom printer: ");
        DicomPrinters.push_back(std::move(printer));
    }
    const QJsonArray worklist = root["worklist"].toArray();
    if (!worklist.isEmpty())
        readFields(worklist.first(), fieldsOf(Worklist), "Exception trying to read dicom node: ");
}

QJsonObject TDicomSettings::Content() const {
    QJsonArray nodes, printers;
    for (const auto& node : DicomNodes) {
        QString type = node->NodeType();
        nodes += objectOf(fieldsOf(*node, type));
    }
    for (const auto& printer : DicomPrinters) printers += objectOf(fieldsOf(*printer));
    // fieldsOf wants a reference that it could write through, which a const method cannot give for
    // its own member, hence the copy.
    TWorklistSettings worklist = Worklist;
    return {{"dicom nodes", nodes},
            {"dicom printers", printers},
            {"worklist", QJsonArray{objectOf(fieldsOf(worklist))}}};
}

bool TDicomSettings::SaveData() {
    const SettingsTurn turn;
    const TDicomSettings stored(FDataFilePath);
    // Merging needs a readable content on both sides; otherwise the lists are written as they are.
    // Take creates all entries anew, so pointers from GetDicomNode and GetDicomPrinter are invalid
    // after a save that merges.
    if (QFile::exists(FDataFilePath) && !stored.FUnreadable && !FUnreadable)
        Take(merged(m_stored, Content(), stored.Content()));
    const QJsonObject content = Content();
    const QByteArray text = AsciiJson(QJsonDocument(content));
    try {
        // The unreadable file is moved away before the write would replace it. If that fails,
        // FUnreadable stays true and the next call tries again.
        if (FUnreadable && QFile::exists(FDataFilePath) && KeepUnreadableFile(FDataFilePath).isEmpty())
            throw Error("The damaged file could not be kept");
        FUnreadable = false;
        WriteFile(FDataFilePath, text);
        // Set only after the write has succeeded. After a failure the changes still differ from
        // the baseline and go into the next save.
        m_stored = content;
        return true;
    } catch (const Error& e) {
        GetLogger()->LogError(
            "An error occurred when trying to save the dicom values. Filepath: " + FDataFilePath +
            " JSON: " + QString::fromLatin1(text) + " (" + e.Message() + ")");
        return false;
    }
}

TDNode* TDicomSettings::GetDicomNode(const QString& nodeName) const {
    return findByName(DicomNodes, nodeName);
}

TDPrinter* TDicomSettings::GetDicomPrinter(const QString& printerName) const {
    return findByName(DicomPrinters, printerName);
}

QStringList TDicomSettings::GetArchiveNames() const {
    return namesOf(DicomNodes, &TDNode::CanBeQueried);
}

QStringList TDicomSettings::GetReceivingNodeNames() const {
    return namesOf(DicomNodes, &TDNode::CanReceive);
}

void TDicomSettings::GetQueryableNodeNames(QStringList* nodeNames) const {
    if (nodeNames) *nodeNames = GetArchiveNames();
}

bool TDicomSettings::NodeCanReceive(const QString& nodeName) const {
    return GetReceivingNodeNames().contains(nodeName);
}
