/*
 * Keeps a tree of text modules in step with a file that several users may change. Loading fills
 * the model from XML, or from an older binary form, and remembers the XML's modules as the common
 * base. Saving reads the file again, merges its changes with those made here against that base,
 * shows the result and writes it. For this, trees are flattened into lists of modules with unique
 * paths, and rebuilt from them.
 */
#include "printing/report/MacroTree.h"

#include <QCoreApplication>
#include <QFile>
#include <QMimeData>
#include <QXmlStreamReader>
#include <QXmlStreamWriter>
#include <QtEndian>

#include "core/Error.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "core/SharedLists.h"
#include "core/Texts.h"

namespace {

// The text without control characters that XML cannot store. Vertical tabs, which come from word processors,
// become line breaks.
QString storable(QString text) {
    // Has to come before the filter, which would drop the vertical tab as a control character. The
    // filter also removes carriage returns, so "\r\n" ends up as "\n".
    text.replace(QChar(0x0B), '\n');
    text.removeIf([](QChar c) { return c.unicode() < 32 && c != '\n' && c != '\t'; });
    return text;
}

// Each call consumes the children of one element up to its end tag, so the recursion follows the
// nesting of the file. Element names are not checked. On an XML error the loops end, and the nodes
// read so far stay in the tree.
void read(QXmlStreamReader& xml, QStandardItem& parent) {
    while (xml.readNextStartElement()) {
        QStandardItem* node = MacroTree::MakeNode(xml.attributes().value("text").toString(),
                                                  xml.attributes().value("value").toString());
        parent.appendRow(node);
        read(xml, *node);
    }
}

void write(QXmlStreamWriter& xml, const QStandardItem& parent) {
    for (int row = 0; row < parent.rowCount(); ++row) {
        const QStandardItem& node = *parent.child(row);
        xml.writeStartElement("item");
        xml.writeAttribute("text", storable(node.text()));
        xml.writeAttribute("value", storable(node.data(MacroTree::TextRole).toString()));
        write(xml, node);
        xml.writeEndElement();
    }
}

// The older file holds streamed components: the tree with its nodes, and a component with the text of each.
class OlderPresets {
public:
    explicit OlderPresets(const QByteArray& bytes) : m_bytes(bytes) {}

    // Collects the texts and the node block from the components first, and joins them afterwards.
    // Without a usable node block the texts become a flat list, ordered by number and named by
    // their first 40 characters.
    void ReadInto(QStandardItem& root) {
        const qsizetype begin = m_bytes.indexOf("TPF0");
        if (begin < 0) throw Error("The text modules are in an unknown form");
        m_at = begin + 4;
        ReadComponent();
        if (m_nodes.isEmpty() || !ReadNodes(root)) {
            // ReadNodes may have added some nodes before it failed.
            root.removeRows(0, root.rowCount());
            for (const QString& text : std::as_const(m_texts))
                root.appendRow(MacroTree::MakeNode(text.left(40), text));
        }
    }

private:
    template <class Number>
    Number Take() {
        if (m_at + qsizetype(sizeof(Number)) > m_bytes.size()) throw Error("The text modules are cut off");
        const Number number = qFromLittleEndian<Number>(m_bytes.constData() + m_at);
        m_at += sizeof(Number);
        return number;
    }
    QByteArray TakeBytes(qint64 length) {
        if (length < 0 || m_at + length > m_bytes.size()) throw Error("The text modules are cut off");
        m_at += length;
        return m_bytes.mid(m_at - length, length);
    }
    QString TakeName() { return DecodeAnsi(TakeBytes(Take<quint8>())); }

    // A component is its class name, its own name, properties up to an empty property name, then
    // child components up to an empty class name. That empty name makes the call return false,
    // which ends the parent's loop.
    bool ReadComponent() {
        if (TakeName().isEmpty()) return false;
        const QString name = TakeName();
        for (QString property = TakeName(); !property.isEmpty(); property = TakeName()) {
            const QString value = ReadValue();
            // The digits in the component's name are the node's number: a property ending in
            // "Text" of "ID12" is stored as text 12.
            if (property.endsWith("Text") && name.startsWith("ID")) {
                m_texts[name.mid(2).toInt()] = value;
            }
        }
        while (ReadComponent()) {
        }
        return true;
    }

    // Returns a text, keeps a block of bytes as the nodes, and skips all other values.
    QString ReadValue() {
        // Value types of fixed length, each with the number of bytes to skip. Every type must be
        // consumed exactly, since the next property name is read right behind it.
        static const QHash<int, int> sizes{{0, 0},  {2, 1},  {3, 2},  {4, 4},  {5, 10}, {8, 0}, {9, 0},
                                           {13, 0}, {15, 4}, {16, 8}, {17, 8}, {19, 8}, {21, 8}};
        const int type = Take<quint8>();
        if (sizes.contains(type)) return TakeBytes(sizes[type]), QString();
        switch (type) {
            case 6:
            case 7:
                return TakeName();
            case 10:
                m_nodes = TakeBytes(Take<qint32>());
                return {};
            case 12:
                return DecodeAnsi(TakeBytes(Take<qint32>()));
            case 20:
                return QString::fromUtf8(TakeBytes(Take<qint32>()));
            case 18: {
                // The length counts UTF-16 units of two bytes each. It is widened before doubling,
                // so that a large count cannot overflow and get past the check in TakeBytes.
                const QByteArray text = TakeBytes(2 * qint64(Take<qint32>()));
                return QString::fromUtf16(reinterpret_cast<const char16_t*>(text.constData()),
                                          text.size() / 2);
            }
            case 1:
                while (m_at < m_bytes.size() && m_bytes[m_at] != 0) ReadValue();
                // Consumes the zero byte that ends the list, and throws if the data stopped before
                // it.
                return TakeBytes(1), QString();
            case 11:
                while (!TakeName().isEmpty()) {
                }
                return {};
            default:
                throw Error(QStringLiteral("The text modules hold a value of the unknown type %1").arg(type));
        }
    }

    // First comes the number of nodes at the top. Each node has its size, six numbers, of which the last one
    // counts its children, and its name.
    bool ReadNodes(QStandardItem& root) {
        // A second reader with its own position walks through the block. Its own m_texts is empty,
        // so the texts of this object are passed along.
        OlderPresets nodes(m_nodes);
        int index = 0;
        try {
            const qint32 count = nodes.Take<qint32>();
            for (qint32 i = 0; i < count; ++i) nodes.ReadNode(root, m_texts, index);
            return root.rowCount() > 0;
        } catch (const Error&) {
            // Makes ReadInto fall back to the flat list.
            return false;
        }
    }
    void ReadNode(QStandardItem& parent, const QMap<int, QString>& texts, int& index) {
        Take<qint32>();
        qint32 children = 0;
        for (int i = 0; i < 6; ++i) children = Take<qint32>();
        // The index is shared by the whole walk and advances before the children are read, so
        // nodes are numbered from the top down: a first category is 0, its two children are 1 and
        // 2, the next category is 3.
        const QString text = texts.value(index++);
        QStandardItem* node = MacroTree::MakeNode(TakeName(), text);
        parent.appendRow(node);
        for (qint32 i = 0; i < children; ++i) ReadNode(*node, texts, index);
    }

    const QByteArray m_bytes;
    qsizetype m_at = 0;
    QByteArray m_nodes;
    QMap<int, QString> m_texts;  ///< texts by the node's number in the tree
};

}  // namespace

QStandardItem* MacroTree::MakeNode(const QString& name, const QString& text) {
    auto* node = new QStandardItem(name);
    node->setEditable(false);
    node->setDropEnabled(false);
    node->setData(text, TextRole);
    return node;
}

void MacroTree::Load(const QString& xmlFile, const QString& olderFile) {
    clear();
    // Stays empty when the older file is read, so its modules do not count as already stored in
    // the XML file.
    m_stored.clear();
    QFile file(QFile::exists(xmlFile) ? xmlFile : olderFile);
    if (!file.exists() || !file.open(QFile::ReadOnly)) return;
    const QByteArray content = file.readAll();
    file.close();
    if (file.fileName() == olderFile) {
        try {
            OlderPresets(content).ReadInto(*invisibleRootItem());
        } catch (const Error& e) {
            TLogger::getInstance()->LogException("XML2Tree", e, olderFile);
        }
        return;
    }
    QXmlStreamReader xml(content);
    if (xml.readNextStartElement()) read(xml, *invisibleRootItem());
    m_stored = ModulesOf(*invisibleRootItem());
    if (!xml.hasError()) return;
    TLogger::getInstance()->LogError(xmlFile + ": " + xml.errorString(), "XML2Tree");
    KeepUnreadableFile(xmlFile);  // otherwise the next Save would replace the unread rest
}

// Lists each node before its children, an order that Show relies on. Equal names among siblings
// are numbered: below the second "CT", a module "Lung" gets the path {"CT\n2", "Lung\n1"}. Names
// and texts are cleaned as for writing, so that they compare equal to what is read back from the
// file.
QList<MacroTree::Module> MacroTree::ModulesOf(const QStandardItem& parent, const QStringList& path) {
    QList<Module> modules;
    QHash<QString, int> count;
    for (int row = 0; row < parent.rowCount(); ++row) {
        const QStandardItem& node = *parent.child(row);
        const QString name = storable(node.text());
        const QStringList place = path + QStringList(name + '\n' + QString::number(++count[name]));
        modules += Module{place, name, storable(node.data(TextRole).toString())};
        modules += ModulesOf(node, place);
    }
    return modules;
}

void MacroTree::Show(const QList<Module>& modules) {
    clear();
    // The empty path stands for the root, so modules at the top find their parent in the same way
    // as others.
    QHash<QStringList, QStandardItem*> nodes{{{}, invisibleRootItem()}};
    for (const Module& module : modules) {
        QStandardItem* parent = nodes.value(module.path.mid(0, module.path.size() - 1));
        // Another user has deleted the parent; modules added below it stay.
        if (!parent) parent = invisibleRootItem();
        QStandardItem* node = MakeNode(module.name, module.text);
        parent->appendRow(node);
        nodes.insert(module.path, node);
    }
}

bool MacroTree::Save(const QString& xmlFile) {
    // Lives until the method returns, and so spans the reading, the merge and the writing.
    const SettingsTurn turn;
    if (QFile file(xmlFile); file.open(QFile::ReadOnly)) {
        QXmlStreamReader stored(file.readAll());
        QStandardItem root;
        if (stored.readNextStartElement()) read(stored, root);
        const QList<Module> mine = ModulesOf(*invisibleRootItem());
        const auto path = [](const Module& module) { return module.path; };
        // After a read error the file's list is incomplete, and merging it would make the modules
        // that were not reached look deleted by others.
        const QList<Module> merged =
            stored.hasError() ? mine : MergeChanges(m_stored, mine, ModulesOf(root), path);
        // Rebuilding resets the model and replaces all its items, so it is done only if the merge
        // brought a difference.
        if (merged != mine) Show(merged);
    }
    QString text = "<?xml version=\"1.0\" encoding=\"UTF-16\"?>";
    QXmlStreamWriter xml(&text);
    xml.setAutoFormatting(true);
    xml.writeStartElement("tree2xml");
    xml.writeAttribute("app", QCoreApplication::applicationFilePath());
    write(xml, *invisibleRootItem());
    xml.writeEndElement();
    try {
        // The text is written as UTF-16 in memory order, two bytes per unit, behind the byte order
        // mark FF FE, to match the encoding declared above.
        WriteFile(xmlFile, QByteArray("\xFF\xFE", 2) +
                               QByteArray(reinterpret_cast<const char*>(text.utf16()), text.size() * 2));
        // The base moves on only after a successful write. After a failure the old one remains,
        // and the next Save still sees these changes as made here.
        m_stored = ModulesOf(*invisibleRootItem());
        return true;
    } catch (const Error& e) {
        TLogger::getInstance()->LogException("Tree2XML", e);
        return false;
    }
}

QMimeData* MacroTree::mimeData(const QModelIndexList& indexes) const {
    auto* data = new QMimeData;
    // Dragging hands over the text of the module, not its name, and only that of the first index.
    data->setText(indexes.isEmpty() ? QString() : indexes.first().data(TextRole).toString());
    return data;
}
