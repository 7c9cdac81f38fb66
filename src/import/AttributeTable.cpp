/*
 * Shows attributes in two columns, name and value, and lets the user edit the values. The model
 * keeps a stored and a new value for each row and hands the row's rule and tag to the delegate
 * through user roles. The delegate opens a line edit limited by that rule and writes typed text
 * back through setData, which notifies the view. The table decides when a value opens and where
 * the keys lead. An open value is stored when its editor loses focus, so the order of focus
 * changes matters.
 */
#include "import/AttributeTable.h"

#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocale>
#include <QPainter>
#include <QRegularExpression>
#include <QStyledItemDelegate>
#include <QValidator>
#include <algorithm>

#include "core/Dates.h"
#include "ui/InputFilters.h"
#include "ui/Lists.h"
#include "ui/Styles.h"

namespace {

// The least width of the name column; a large font widens it.
constexpr int nameWidth = 264;
constexpr int valueWidth = 236;

struct Rule {
    const char* letters;  // a regular expression for one letter
    int length;           // the most letters; 0: no limit
    bool capitals = false;
};

// Gives the letters and the length for typing. PersonName leaves the switch for the last line,
// which sets no limit and, unlike the other text rules, accepts a backslash.
Rule ruleOf(AttributeRule rule) {
    switch (rule) {
        case AttributeRule::CodeString:
            return {"[A-Z0-9 _]", 16, true};
        case AttributeRule::IntegerString:
            return {"[0-9 +-]", 12};
        case AttributeRule::ShortString:
            return {R"([^\\\n\f\r])", 16};
        case AttributeRule::LongString:
            return {R"([^\\\n\f\r])", 64};
        case AttributeRule::DecimalString:
            return {"[0-9.Ee+-]", 16};
        case AttributeRule::Time:
            return {"[0-9. ]", 16};
        case AttributeRule::Uid:
            return {"[0-9.]", 64};
        case AttributeRule::Date:
            // Nearly all letters are accepted, because a date is typed in the local form and is
            // interpreted only when the editor's text is stored.
            return {R"([^\\\n\f\r])", 32};
        case AttributeRule::Sex:
            return {"[FMO]", 1, true};
        case AttributeRule::PersonName:
            break;
    }
    return {R"([^\n\f\r])", 0};
}

// Judges the whole text after each change. There is no intermediate state: a letter fits or is
// refused. The pattern also matches an empty text, so a value can be cleared.
class RuleValidator : public QValidator {
public:
    RuleValidator(const Rule& rule, QObject* parent)
        : QValidator(parent),
          m_rule(rule),
          m_all(QRegularExpression::anchoredPattern(QString(rule.letters) + '*')) {}

    State validate(QString& text, int&) const override {
        // The text is a reference, so the capitals appear in the field. This must precede the
        // match, as the patterns of these rules know capitals only.
        if (m_rule.capitals) text = text.toUpper();
        return m_all.match(text).hasMatch() ? Acceptable : Invalid;
    }

private:
    const Rule m_rule;
    const QRegularExpression m_all;
};

class AttributeDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem&,
                          const QModelIndex& index) const override {
        const Rule rule = ruleOf(AttributeRule(index.data(Qt::UserRole).toInt()));
        auto* edit = new QLineEdit(parent);
        edit->setFrame(false);
        edit->setAccessibleName(index.siblingAtColumn(0).data().toString());
        // The limit counts for typed texts. A longer stored text is not cut.
        if (rule.length > 0)
            edit->setMaxLength(std::max(rule.length, int(index.data(Qt::EditRole).toString().size())));
        // The editor is the parent and deletes the validator with itself.
        edit->setValidator(new RuleValidator(rule, edit));
        PasteWhatFits(edit);
        // Qt does not count a letter that the validator has made a capital as a change by the user.
        connect(edit, &QLineEdit::textEdited, edit, [edit] { edit->setModified(true); });
        return edit;
    }

    // Stores the text only when the user has typed. A typed date is then shown as it was understood.
    void setModelData(QWidget* editor, QAbstractItemModel* model, const QModelIndex& index) const override {
        const auto* edit = static_cast<QLineEdit*>(editor);
        // Tab opens one value after another. Without this check each would be written back
        // trimmed, and a row created with blanks at its end would then count as changed.
        if (!edit->isModified()) return;
        const bool isDate = AttributeRule(index.data(Qt::UserRole).toInt()) == AttributeRule::Date;
        const FormatSettings place;
        const std::optional<QDate> date = isDate ? place.TypedDate(edit->text()) : std::nullopt;
        // A date that cannot be understood is stored as typed.
        model->setData(index, date ? place.DateToStr(*date) : edit->text(), Qt::EditRole);
    }

    // Paints the tag in a muted colour at the right of the name.
    void paint(QPainter* painter, const QStyleOptionViewItem& option,
               const QModelIndex& index) const override {
        QStyledItemDelegate::paint(painter, option, index);
        const QString tag = index.data(Qt::UserRole + 1).toString();
        // The model gives a tag for the name column only, so values are painted without one.
        if (tag.isEmpty()) return;
        painter->save();
        painter->setPen(StyleColors::Current().Muted);
        painter->drawText(option.rect.adjusted(0, 0, -6, 0), Qt::AlignRight | Qt::AlignVCenter, tag);
        painter->restore();
    }

protected:
    // Returning false leaves the event to the editor. A key it does not use travels up to the
    // table, where keyPressEvent and focusNextPrevChild handle it. The base class would close the
    // editor and choose the next value itself.
    bool eventFilter(QObject* edit, QEvent* event) override {
        // The value stays open during a look into another program, from which the user can copy it.
        if (event->type() == QEvent::FocusOut &&
            static_cast<QFocusEvent*>(event)->reason() == Qt::ActiveWindowFocusReason)
            return false;
        // The table gets the keys that lead to another value.
        constexpr int leading[] = {Qt::Key_Tab, Qt::Key_Backtab, Qt::Key_Return, Qt::Key_Enter};
        if (event->type() == QEvent::KeyPress &&
            std::count(std::begin(leading), std::end(leading), static_cast<QKeyEvent*>(event)->key()))
            return false;
        return QStyledItemDelegate::eventFilter(edit, event);
    }
};

}  // namespace

AttributeModel::AttributeModel(const QList<Attribute>& rows, const QString& title, QObject* parent)
    : QAbstractTableModel(parent), m_rows(rows), m_title(title), m_valueTitle("Value") {}

// Finds the first row with the tag, or returns -1.
qsizetype AttributeModel::RowOf(TTagArray tag) const {
    for (qsizetype row = 0; row < m_rows.size(); ++row)
        if (m_rows[row].tag == tag) return row;
    return -1;
}

// A missing tag and an empty value both give an empty text.
QString AttributeModel::Value(TTagArray tag) const {
    const qsizetype row = RowOf(tag);
    return row < 0 ? QString() : m_rows[row].value.trimmed();
}

void AttributeModel::SetValue(TTagArray tag, const QString& value) {
    // Goes through setData, so that the text is trimmed and views are told.
    if (const qsizetype row = RowOf(tag); row >= 0) setData(index(int(row), 1), value, Qt::EditRole);
}

void AttributeModel::SetStored(TTagArray tag, const QString& value) {
    const qsizetype row = RowOf(tag);
    if (row < 0) return;
    // Set before the value, because SetValue notifies the views, which compare both. Afterwards
    // the row counts as unchanged, and a value typed before is lost.
    m_rows[row].stored = value.trimmed();
    SetValue(tag, m_rows[row].stored);
}

void AttributeModel::SetTitle(const QString& title, const QString& valueTitle) {
    m_title = title;
    m_valueTitle = valueTitle;
    emit headerDataChanged(Qt::Horizontal, 0, 1);
}

void AttributeModel::Remove(TTagArray tag) {
    const int row = int(RowOf(tag));
    if (row < 0) return;
    beginRemoveRows({}, row, row);
    m_rows.removeAt(row);
    endRemoveRows();
}

int AttributeModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(m_rows.size());
}

QVariant AttributeModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Attribute& row = m_rows[index.row()];
    if (index.column() == 0) {
        if (role == Qt::DisplayRole) return row.name;
        // Four hexadecimal digits each, padded with zeros: group 0x10 and element 0x20 give
        // "(0010,0020)".
        if (role == Qt::UserRole + 1)
            return QStringLiteral("(%1,%2)")
                .arg(row.tag.Group, 4, 16, QChar('0'))
                .arg(row.tag.Element, 4, 16, QChar('0'))
                .toUpper();
        return {};
    }
    // With "CT" stored and the value cleared, the cell shows "CT" muted and struck out, while
    // EditRole stays empty, so the editor opens empty. A read-only table shows the empty value.
    const bool isEmptied = row.value.isEmpty() && !row.stored.isEmpty() && !m_readOnly;
    switch (role) {
        case Qt::DisplayRole:
            return isEmptied ? row.stored : row.value;
        case Qt::EditRole:
            return row.value;
        case Qt::ToolTipRole:
            // Escaped, because a tool tip would take text such as "<b>" as formatting.
            return row.value.toHtmlEscaped();
        case Qt::AccessibleTextRole:
            return row.name + ": " + row.value;
        case Qt::UserRole:
            return int(row.rule);
        case Qt::ForegroundRole:
            return isEmptied ? QVariant(StyleColors::Current().Muted) : QVariant();
        case Qt::FontRole: {
            QFont font;
            font.setStrikeOut(isEmptied);
            font.setBold(row.IsChanged() && !isEmptied && !m_readOnly);
            return font;
        }
        default:
            return {};
    }
}

// Only the value column can be written. The read-only state is not checked here: flags keeps the
// user out, while SetValue and SetStored still work.
bool AttributeModel::setData(const QModelIndex& index, const QVariant& value, int role) {
    if (role != Qt::EditRole || index.column() != 1) return false;
    m_rows[index.row()].value = value.toString().trimmed();
    // Names no roles, so the view refreshes all of them; text, colour and font all depend on the
    // value.
    emit dataChanged(index, index);
    return true;
}

QVariant AttributeModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole) return {};
    return section == 0 ? m_title : m_valueTitle;
}

// Names are enabled but cannot be selected or edited. The table's Tab handling also relies on
// these flags to find out whether a value can be opened.
Qt::ItemFlags AttributeModel::flags(const QModelIndex& index) const {
    if (index.column() == 0) return Qt::ItemIsEnabled;
    const Qt::ItemFlags shown = Qt::ItemIsEnabled | Qt::ItemIsSelectable;
    return m_readOnly ? shown : shown | Qt::ItemIsEditable;
}

AttributeTable::AttributeTable(AttributeModel* model, QWidget* parent) : QTableView(parent) {
    setModel(model);
    SetUpTable(this);
    setItemDelegate(new AttributeDelegate(this));
    setEditTriggers(CurrentChanged | AnyKeyPressed);
    // The trigger "SelectedClicked" opens the value a moment after the click. What is typed until then is
    // lost.
    connect(this, &QTableView::clicked, this, [this] { edit(currentIndex(), AllEditTriggers, nullptr); });
    setSelectionMode(SingleSelection);
    setSelectionBehavior(SelectItems);
    setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
    // Tab then reaches focusNextPrevChild instead of the view's own cell navigation.
    setTabKeyNavigation(false);
    setWordWrap(false);
    // All tables have this width, so that their columns are aligned. The tag has room behind the longest
    // name.
    setColumnWidth(0, std::max(nameWidth, fontMetrics().averageCharWidth() * 36));
    // The height is fixed to sizeHint, which has room for all shown rows, as there are no scroll
    // bars.
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    // Fewer rows need less height, so the layout must ask for the size again.
    connect(model, &QAbstractItemModel::rowsRemoved, this, [this] { updateGeometry(); });
}

// Either neighbour may be null; the table does not own them.
void AttributeTable::SetNeighbours(AttributeTable* above, AttributeTable* below) {
    m_above = above;
    m_below = below;
}

void AttributeTable::Open(int row) {
    const QModelIndex value = model()->index(row, 1);
    // Takes the focus from an open editor first, which stores its value and closes it before the
    // next one opens.
    setFocus();
    setCurrentIndex(value);
    // Needed when the row was already current, since setCurrentIndex then triggers no editing.
    edit(value, AllEditTriggers, nullptr);
}

// Asks for EditRole, since the displayed text of an emptied row is the stored one. Rows that have
// a value again reappear, but only with the next call.
void AttributeTable::HideEmpty() {
    for (int row = 0; row < model()->rowCount(); ++row)
        setRowHidden(row, model()->index(row, 1).data(Qt::EditRole).toString().isEmpty());
    updateGeometry();
}

QSize AttributeTable::sizeHint() const {
    // The length of the vertical header leaves out hidden rows. With the least name width, the
    // table is 264 + 236 = 500 wide.
    return {columnWidth(0) + valueWidth,
            horizontalHeader()->sizeHint().height() + verticalHeader()->length() + 2 * frameWidth()};
}

void AttributeTable::keyPressEvent(QKeyEvent* event) {
    const int row = currentIndex().row();
    if (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) {
        const auto* edit = static_cast<QLineEdit*>(indexWidget(currentIndex()));
        // Enter moves on only from an open value that was typed in; the call in the condition does
        // the moving. In all other cases the ignored key goes on to the parent widget.
        if (!edit || !edit->isModified() || !focusNextPrevChild(true)) event->ignore();
        return;
    }
    AttributeTable* next = nullptr;
    if (event->key() == Qt::Key_Down && row == model()->rowCount() - 1) next = m_below;
    if (event->key() == Qt::Key_Up && row == 0) next = m_above;
    // Inside the table, or without a visible neighbour, the arrow keys work as usual.
    if (!next || !next->isVisible()) return QTableView::keyPressEvent(event);
    // With rows 0 to 4, Down in row 4 opens row 0 of the table below; Up in row 0 opens the last
    // row of the table above.
    next->Open(next == m_below ? 0 : next->model()->rowCount() - 1);
}

bool AttributeTable::focusNextPrevChild(bool next) {
    const int row = currentIndex().row() + (next ? 1 : -1);
    // An index outside the rows has no flags, and a read-only value is not editable. In both cases
    // the focus leaves the table.
    if (model()->index(row, 1).flags() & Qt::ItemIsEditable) {
        Open(row);
        return true;
    }
    setFocus();  // an open value would lead back to its table
    return QTableView::focusNextPrevChild(next);
}

void AttributeTable::focusInEvent(QFocusEvent* event) {
    QTableView::focusInEvent(event);
    // Entering by Tab opens the first value, by Shift+Tab the last. Open sets the focus with
    // another reason, so it does not lead back here.
    if (event->reason() == Qt::TabFocusReason) Open(0);
    if (event->reason() == Qt::BacktabFocusReason) Open(model()->rowCount() - 1);
}

// A click on a name leads to its value.
void AttributeTable::currentChanged(const QModelIndex& current, const QModelIndex& previous) {
    QTableView::currentChanged(current, previous);
    // Calls this method once more with the value column, where it stops. That second change of the
    // current cell also triggers the editing.
    if (current.column() == 0) setCurrentIndex(current.siblingAtColumn(1));
}
