/*
 * Turns a DICOM header into a flat list and into a tree, and draws the names of both.
 * HeaderListModel cuts text lines into rows of its own, which the form can change one by one.
 * HeaderTreeModel builds nodes that point into the header, so that header has to outlive them.
 * Both answer the same roles for number, name, level, sign and facts, from which HeaderDelegate
 * composes a cell without knowing the model.
 */
#include "printing/HeaderModels.h"

#include <QApplication>
#include <QPainter>
#include <algorithm>

#include "dicom/EncodedTexts.h"
#include "dicom/HeaderExtensions.h"
#include "dicom/SopClassNames.h"
#include "dicom/Tags.h"
#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {

constexpr int levelIndent = 16;
constexpr int gap = 12;

QString textOf(const QString& attribute, QChar from, QChar to) {
    // Takes the first opening and the last closing sign, so brackets inside a name survive: "[a
    // [b]]" gives "a [b]". A missing sign gives an empty text.
    const qsizetype begin = attribute.indexOf(from), end = attribute.lastIndexOf(to);
    return begin < 0 || end < begin ? QString() : attribute.mid(begin + 1, end - begin - 1);
}

// Whether the study database finds the file by this element. If it were changed in the file only, the file
// would not match its row.
bool namesTheObject(const TTagArray& tag) {
    return tag == Tag::SOPInstanceUID || tag == Tag::StudyInstanceUID || tag == Tag::SeriesInstanceUID;
}

}  // namespace

void HeaderListModel::SetHeader(const TdcmHdrObj& header) {
    beginResetModel();
    m_rows.clear();
    QStringList lines;
    header.FillStringList(lines);
    m_rows.reserve(size_t(lines.size()));
    for (const QString& line : std::as_const(lines)) {
        const qsizetype equals = line.indexOf('=');
        // The first equals sign divides the line, so "A=b=c" gives "A" and "b=c"; without one the
        // whole line is the attribute. The loop below counts the leading ">>" pairs as the level
        // but leaves them in the text, so later reading has to skip 2 characters per level.
        Row row{line.left(equals).trimmed(), equals < 0 ? QString() : line.mid(equals + 1).trimmed()};
        while (QStringView(row.attribute).mid(2 * row.level).startsWith(u">>")) ++row.level;
        m_rows.push_back(std::move(row));
    }
    endResetModel();
}

void HeaderListModel::SetTitles(const QString& attribute, const QString& value) {
    m_attributeTitle = attribute;
    m_valueTitle = value;
    // Makes the views fetch both titles again, which lets the language change while the window is
    // open.
    emit headerDataChanged(Qt::Horizontal, 0, 1);
}

bool IsFixed(TTagArray tag) {
    constexpr TTagArray fixed[] = {
        {0x0008, 0x0005},                                      // character set of all texts
        {0x0008, 0x0018}, {0x0020, 0x000D}, {0x0020, 0x000E},  // UIDs by which the database finds the file
        {0x0028, 0x0002}, {0x0028, 0x0006}, {0x0028, 0x0008}, {0x0028, 0x0010}, {0x0028, 0x0011},
        {0x0028, 0x0100}, {0x0028, 0x0101}, {0x0028, 0x0102}, {0x0028, 0x0103}};  // how the pixels are stored
    // Every element of group 0x0002, the file meta information, is refused along with the pixels
    // and the table above.
    return tag.Group == 0x0002 || tag == Tag::PixelData ||
           std::find(std::begin(fixed), std::end(fixed), tag) != std::end(fixed);
}

bool HeaderListModel::CanEdit(int row) const {
    const Row& entry = m_rows[size_t(row)];
    // A change names its element by a single tag, which cannot say in which item of a sequence it
    // lies, so nested rows are excluded. The level is tested before TagOf is called, because TagOf
    // expects an attribute without leading ">>".
    return entry.level == 0 && !entry.attribute.isEmpty() && !entry.attribute.contains("Sequence") &&
           !IsFixed(TagOf(row)) && !namesTheObject(TagOf(row));
}

TTagArray HeaderListModel::TagOf(int row) const {
    const QString& attribute = m_rows[size_t(row)].attribute;
    // Reads hexadecimal digits at fixed places: "0010,0020" gives 0x0010 from characters 0 to 3
    // and 0x0020 from 5 to 8. A text that is no number gives 0.
    return {attribute.mid(0, 4).toInt(nullptr, 16), attribute.mid(5, 4).toInt(nullptr, 16)};
}

void HeaderListModel::SetValue(int row, const QString& value) {
    // Changes the shown text and nothing else; the form calls this after the file has been
    // written.
    m_rows[size_t(row)].value = value;
    emit dataChanged(index(row, 1), index(row, 1));
}

int HeaderListModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_rows.size());
}

QVariant HeaderListModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Row& row = m_rows[size_t(index.row())];
    if (role == Qt::DisplayRole) return index.column() == 0 ? row.attribute : row.value;
    // Qt shows a tooltip as rich text when it looks like HTML, so a value with angle brackets has
    // to be escaped to appear as it is.
    if (role == Qt::ToolTipRole) return (index.column() == 0 ? row.attribute : row.value).toHtmlEscaped();
    // The remaining roles describe the name. Without them the delegate would fall back to plain
    // drawing for a value.
    if (index.column() == 1) return {};
    const bool isItem = row.attribute.startsWith(">>[ITEM");
    switch (role) {
        case NumberRole:
            // Skips the level marks: ">>0008,0100" has level 1, and 9 characters from position 2
            // give "0008,0100".
            return isItem ? QString() : row.attribute.mid(2 * row.level, 9);
        case NameRole:
            // ">>[ITEM 1]" becomes "Item 1"; for other rows the name is what stands in the
            // brackets.
            return isItem ? "Item " + textOf(row.attribute, ' ', ']') : textOf(row.attribute, '[', ']');
        case LevelRole:
            return row.level;
        default:
            return {};
    }
}

QVariant HeaderListModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole) return {};
    return section == 0 ? m_attributeTitle : m_valueTitle;
}

void HeaderTreeModel::SetHeader(const TdcmHdrObj* header) {
    beginResetModel();
    // A null header still leaves an empty root, so the views can go on asking. This also drops the
    // nodes that point into the previous header, which may be deleted afterwards.
    m_root = std::make_unique<Node>();
    m_characterSet = header ? header->GetRootCharset() : QString();
    if (header) AddGroups(*m_root, *header);
    endResetModel();
}

HeaderTreeModel::Node* HeaderTreeModel::Append(Node& parent, Node node) {
    // The node must come without children, since theirs would keep pointing at the place it is
    // moved from. Once stored it stays at its address, even when the vector grows, and both parent
    // pointers and model indexes rely on that.
    node.parent = &parent;
    node.row = int(parent.children.size());
    parent.children.push_back(std::make_unique<Node>(std::move(node)));
    return parent.children.back().get();
}

void HeaderTreeModel::AddGroups(Node& parent, const TdcmHdrObj& dataset) {
    Node* group = nullptr;
    for (const TdcmHdrObj::Entry& entry : dataset.Entries()) {
        const int number = entry.Tag().Group;
        // A new group starts whenever the number differs from the one before. Entries therefore
        // have to come ordered by group: 8, 8, 16, 8 would give three group nodes.
        if (!group || group->group != number) group = Append(parent, {.kind = Group, .group = number});
        Node* element = Append(*group, {.kind = Element, .group = number, .entry = &entry});
        // Each element gets its value as the first child; the items of a sequence follow behind
        // it.
        Append(*element, {.kind = Value, .group = number, .entry = &entry});
        if (!entry.sequence) continue;
        // Items are counted from 1. Each is a dataset of its own, so the recursion gives it groups
        // and elements below its item node.
        for (int item = 1; item <= entry.sequence->ItemsCount(); ++item) {
            const TdcmHdrObj* content = entry.sequence->GetSequenceItem(item);
            AddGroups(*Append(*element, {.kind = Item, .group = number, .item = content}), *content);
        }
    }
}

HeaderTreeModel::Node* HeaderTreeModel::NodeOf(const QModelIndex& index) const {
    // An invalid index stands for the root, as is usual in Qt models, so callers need no case for
    // the top level.
    return index.isValid() ? static_cast<Node*>(index.internalPointer()) : m_root.get();
}

QModelIndex HeaderTreeModel::index(int row, int column, const QModelIndex& parent) const {
    const Node* node = NodeOf(parent);
    return row < 0 || row >= int(node->children.size())
               ? QModelIndex()
               : createIndex(row, column, node->children[size_t(row)].get());
}

QModelIndex HeaderTreeModel::parent(const QModelIndex& child) const {
    Node* node = NodeOf(child)->parent;
    // Groups hang on the root, which no index may show, so their parent is invalid. The test for
    // null covers the root itself.
    return !node || node == m_root.get() ? QModelIndex() : createIndex(node->row, 0, node);
}

int HeaderTreeModel::rowCount(const QModelIndex& parent) const {
    return int(NodeOf(parent)->children.size());
}

QString HeaderTreeModel::ValueOf(const Node& node) const {
    // Sequences are answered first because the lines below need the entry's tag.
    if (node.entry->sequence) return node.entry->sequence->SequenceValue();
    const QString value = node.entry->tag->GetConvertedValue(m_characterSet);
    // DICOM pads UIDs to an even length, so the value is trimmed before its name is looked up.
    return node.entry->tag->VrCode() == "UI" ? SOPClassUIDToName(TrimmedValue(value)) : value;
}

QString HeaderTreeModel::TextOf(const Node& node) const {
    switch (node.kind) {
        case Group:
            return FormatTagKey(node.group) + " [" + HeaderGroupName(node.group) + ']';
        case Element: {
            const QString key = FormatTagKey(node.entry->Tag().Element) + " : [";
            if (node.entry->sequence) return key + node.entry->sequence->SequenceName() + ']';
            const TdcmTag& tag = *node.entry->tag;
            return key + tag.Name() + "] VM=" + tag.VM() + " VR=" + tag.VR();
        }
        case Item:
            return QStringLiteral("Item_%1 %2 {%3}")
                .arg(node.item->ParentItemIndex() + 1)
                .arg(node.item->SequenceValue())
                .arg(node.item->ItemBytePosition());
        case Value:
            break;
    }
    return ValueOf(node);
}

QVariant HeaderTreeModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Node& node = *NodeOf(index);
    // Indexed by the kind of the node, so the order has to follow that enumeration.
    static constexpr const char* signs[] = {"folder", "tag", "text-value", "images"};
    switch (role) {
        case Qt::DisplayRole:
            return TextOf(node);
        case Qt::ToolTipRole:
            return node.kind == Value ? ValueOf(node).toHtmlEscaped() : QString();
        case SignRole:
            return signs[node.kind];
        case NumberRole:
            return node.kind == Group     ? FormatTagKey(node.group).mid(1)
                   : node.kind == Element ? FormatTagKey(node.entry->Tag().Element).mid(1)
                                          : QString();
        case NameRole:
            if (node.kind == Group) return HeaderGroupName(node.group);
            if (node.kind == Element)
                return node.entry->sequence ? node.entry->sequence->SequenceName() : node.entry->tag->Name();
            return TextOf(node);
        case FactsRole:
            // An entry without a tag object has no facts to show.
            return node.kind == Element && node.entry->tag
                       ? "VM " + node.entry->tag->VM() + "   VR " + node.entry->tag->VR()
                       : QString();
        case Qt::FontRole: {
            QFont font;
            font.setBold(node.kind == Group);
            return font;
        }
        default:
            return {};
    }
}

void HeaderDelegate::paint(QPainter* painter, const QStyleOptionViewItem& given,
                           const QModelIndex& index) const {
    const QString name = index.data(NameRole).toString();
    // Cells that give no name, such as those of another column, are drawn in the usual way.
    if (name.isEmpty()) return QStyledItemDelegate::paint(painter, given, index);
    QStyleOptionViewItem option = given;
    initStyleOption(&option, index);
    // With the text removed the style draws just the background, the selection and the focus; the
    // parts are written over it below.
    option.text.clear();
    QApplication::style()->drawControl(QStyle::CE_ItemViewItem, &option, painter, option.widget);

    const StyleColors& colors = StyleColors::Current();
    const bool isSelected = option.state & QStyle::State_Selected;
    const QColor strong = isSelected ? colors.HighlightText : colors.Text,
                 quiet = isSelected ? strong : colors.Muted;
    // `rest` is the space still free, and each part drawn takes its share from it. The tree gives
    // no level, which counts as 0, since the view indents its rows itself.
    QRect rest = option.rect.adjusted(5 + levelIndent * index.data(LevelRole).toInt(), 0, -6, 0);
    const auto write = [&](const QString& text, const QColor& color, int alignment) {
        painter->setPen(color);
        painter->drawText(rest, alignment | Qt::AlignVCenter,
                          option.fontMetrics.elidedText(text, Qt::ElideRight, rest.width()));
        // Returns the room that the full text takes, with the gap: a number 60 wide moves the name
        // by 72.
        return option.fontMetrics.horizontalAdvance(text) + gap;
    };
    painter->save();
    painter->setFont(option.font);
    if (const QString sign = index.data(SignRole).toString(); !sign.isEmpty()) {
        const int size = 16;
        NyIcon(sign, quiet).paint(painter, QRect(rest.left(), rest.center().y() - size / 2 + 1, size, size));
        rest.setLeft(rest.left() + size + 6);
    }
    // The facts are written before the number and the name, so that a long name is shortened in
    // front of them and does not run into them.
    if (const QString facts = index.data(FactsRole).toString(); !facts.isEmpty())
        rest.setRight(rest.right() - write(facts, quiet, Qt::AlignRight));
    if (const QString number = index.data(NumberRole).toString(); !number.isEmpty())
        rest.setLeft(rest.left() + write(number, quiet, Qt::AlignLeft));
    // A row with neither number nor sign is an item heading in the list and is drawn in the quiet
    // colour. Rows of the tree have a sign and stay strong.
    write(name, index.data(NumberRole).toString().isEmpty() && index.data(SignRole).isNull() ? quiet : strong,
          Qt::AlignLeft);
    painter->restore();
}
