/*
 * Turns mouse and keyboard input into ticks, highlights and signals, and keeps them steady while
 * the list changes. Changes that the user has not asked for wait in a queue, which ChangeRows
 * empties once the pointer rests; it notes where rows stood, so that viewportEvent can lead a
 * press that comes soon after a change to the row that was there. Around a reset of the model,
 * KeepPlace and ReturnToPlace carry open and focused rows over by their keys, since indexes do not
 * outlive it. FitColumns sets the widths, and the delegate paints page colours and marks.
 */
#include "browser/studies/StudyTable.h"

#include <QContextMenuEvent>
#include <QDrag>
#include <QGuiApplication>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>
#include <QToolTip>
#include <array>

#include "core/Config.h"
#include "core/Dates.h"
#include "core/SettingsRecords.h"
#include "ui/Colors.h"
#include "ui/Icons.h"
#include "ui/Lists.h"
#include "ui/Styles.h"
#include "ui/language/Texts.h"

namespace {

// Two archives can list the same series, so its key begins with that of the study's row.
QString seriesKey(const StudyTableModel::Place& place) {
    // Needs the place of a series or image: with -1, as a study's own place has, the list would be
    // read out of its range.
    return StudyTableModel::RowKey(*place.study) + place.study->Series[place.series].SerInstUID;
}

}  // namespace

// ---------------------------------------------------------------------------------------------- delegate

void StudyTableDelegate::SetPage(BrowserPage page) {
    const TColorSettings* colors = TConfig::GetInstance()->GetInfo()->GetColorSettings();
    if (!colors) return;
    const TColor pageColors[][2] = {{colors->NetworkColorLight, colors->NetworkColor},
                                    {colors->ImageBoxColorLight, colors->ImageBoxColor},
                                    {colors->FileSystemColorLight, colors->FileSystemColor}};
    // The number of the page picks the pair of colours; a page numbered 2 or higher gets the last
    // pair.
    const auto& own = pageColors[qMin(int(page), 2)];
    // Brush 0 gets the light colour and brush 1 the other one for alternate rows. PageBrush picks
    // with the same flag, as false or true.
    for (int alternate : {0, 1}) m_brushes[alternate] = ToQColor(colors->GetDimmedColor(own[alternate]));
}

void StudyTableDelegate::initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const {
    // Must come first, since it fills the option from the model and would overwrite the brush and
    // font set below.
    QStyledItemDelegate::initStyleOption(option, index);
    // Compares the number of the column, not its position, so the colour follows a column that has
    // been moved.
    if (index.column() <= colStatus)
        option->backgroundBrush = PageBrush(option->features & QStyleOptionViewItem::Alternate);
    if (index.data(StudyTableModel::HeadingRole).toBool()) {
        option->font.setBold(true);
        const QColor text = option->palette.color(QPalette::Text);
        option->palette.setColor(QPalette::Text, Blend(text, option->palette.color(QPalette::Base), 0.7));
    }
}

bool StudyTableDelegate::helpEvent(QHelpEvent* event, QAbstractItemView* view,
                                   const QStyleOptionViewItem& option, const QModelIndex& index) {
    // The size hint is the width that the whole text needs, the visual rectangle what the cell
    // really has.
    const bool isCut = sizeHint(option, index).width() > view->visualRect(index).width();
    // A tool tip of the model's own goes first, and the base class shows it. So the cut text
    // appears only for cells where the model returns a null value.
    if (event->type() != QEvent::ToolTip || !index.data(Qt::ToolTipRole).isNull() || !isCut)
        return QStyledItemDelegate::helpEvent(event, view, option, index);
    QToolTip::showText(event->globalPos(), ToolTipText(index.data().toString()), view);
    return true;
}

// Each mark has a place of its own, so that the eye can run down the column.
void StudyTableDelegate::paint(QPainter* painter, const QStyleOptionViewItem& option,
                               const QModelIndex& index) const {
    QStyledItemDelegate::paint(painter, option, index);
    if (index.column() != colStatus) return;
    const int marks = index.data(StudyTableModel::MarksRole).toInt();
    if (!marks) return;
    constexpr int size = 14, step = 16;
    const bool selected = option.state & QStyle::State_Selected;
    const StyleColors& colors = StyleColors::Current();
    const QColor color = selected ? colors.HighlightText : option.palette.color(QPalette::Text);
    const struct {
        int mark;
        const char* icon;
    } places[] = {{StudyTableModel::PartialMark, "partial"},
                  {StudyTableModel::LockedMark, "lock"},
                  {StudyTableModel::ReadMark, "read"},
                  {StudyTableModel::StateMark, "presentation-state"}};
    const QRect cell = option.rect;
    const QString text = index.data().toString();  // "Local" at the left
    // The first x at which a mark may begin: 8 pixels behind the text, or the left edge when there
    // is none.
    const int free = cell.left() + (text.isEmpty() ? 0 : option.fontMetrics.horizontalAdvance(text) + 8);
    // Four places of 16 pixels end at the right edge. In a cell from 0 to 99 they begin at 35, 51,
    // 67 and 83. A text of 40 pixels makes `free` 48, so the first mark is left out and the others
    // are still drawn.
    int x = cell.right() - int(std::size(places)) * step;
    for (const auto& place : places) {
        if ((marks & place.mark) && x >= free)
            painter->drawPixmap(
                x, cell.center().y() - size / 2 + 1,
                NyIconPixmap(place.icon, size, color, painter->device()->devicePixelRatioF()));
        // Moves on for absent marks too, or the marks behind them would slide to the left.
        x += step;
    }
}

// ------------------------------------------------------------------------------------------------- table

StudyTable::StudyTable(StudyTableModel* model, QWidget* parent)
    : SteadyTree(parent), m_model(model), m_delegate(new StudyTableDelegate(this)) {
    setModel(model);
    setItemDelegate(m_delegate);
    // A double click opens the study through mouseDoubleClickEvent, so it must not unfold the row
    // as well.
    setExpandsOnDoubleClick(false);
    setAllColumnsShowFocus(true);
    setDragEnabled(true);
    setDragDropMode(QAbstractItemView::DragOnly);
    SetUpTree(this);
    header()->setStretchLastSection(false);
    header()->setSectionsMovable(true);
    header()->setFirstSectionMovable(false);  // it holds the tree and the ticks
    header()->setSortIndicatorShown(true);
    // Section -1 shows no arrow until RestoreColumns sets the saved sorting.
    header()->setSortIndicator(-1, Qt::AscendingOrder);

    // Without tracking, moves would be reported only while a button is held, and a moving pointer
    // would pass for a resting one.
    viewport()->setMouseTracking(true);
    // While changes wait, ChangeRows tries again every 100 ms.
    m_rest.setInterval(100);
    connect(&m_rest, &QTimer::timeout, this, &StudyTable::ChangeRows);
    connect(model, &QAbstractItemModel::modelAboutToBeReset, this, &StudyTable::KeepPlace);
    // The view connected itself to this signal in setModel, and slots run in the order of their
    // connection. So the view has finished its own reset when rows are opened here; the other way
    // round it would close them again.
    connect(model, &QAbstractItemModel::modelReset, this, &StudyTable::ReturnToPlace);
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex& row) { RowToggled(row, true); });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex& row) { RowToggled(row, false); });
    // Any change of the ticks ends the state "set by a click". Choose sets the flag again after
    // its own change.
    connect(model, &StudyTableModel::TicksChanged, this, [this] { m_hasChosen = false; });
    connect(this, &QTreeView::pressed, this, &StudyTable::RowPressed);
    connect(header(), &QHeaderView::sectionResized, this, [this](int column, int, int width) {
        // m_fitting marks widths that FitColumns sets itself; taken as dragged, they would be
        // fixed for good.
        if (m_fitting || width == 0) return;  // 0: the column is about to be hidden
        m_dragged[column] = width;
        FitColumns();
    });
}

void StudyTable::SetPage(BrowserPage page) {
    m_page = page;
    m_delegate->SetPage(page);
    viewport()->update();
}

void StudyTable::ApplySettings() {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    const TColorSettings* colors = info->GetColorSettings();
    const TLocalSettings* sizes = info->GetLocalSettings();
    if (!colors || !sizes) return;
    ApplyVirtualTreeLayout(this, colors);
    // Sections that are resized because of new fonts must not count as dragged. FitColumns ends
    // this state.
    m_fitting = true;
    SetListFonts(this, *sizes, colDescription);
    FitColumns();
}

void StudyTable::RestoreColumns(const TStudyTableSettings& settings) {
    m_fitting = true;
    m_dragged.clear();
    int position = 0;
    // An entry is a column's name, followed by a space and a width if the user has dragged it. "A
    // 180, B" puts A first with 180 pixels and B second with a computed width. Names therefore
    // must not contain spaces. Unknown names are skipped, and columns without an entry end up
    // behind the named ones.
    for (const QString& entry : settings.Columns.split(", ", Qt::SkipEmptyParts))
        for (int column = 0; column < StudyColumnCount; ++column) {
            if (entry.section(' ', 0, 0) != QLatin1String(ColumnInfo(column).name)) continue;
            header()->moveSection(header()->visualIndex(column), position++);
            // A missing or unreadable width gives 0, and the column stays a computed one.
            if (const int width = entry.section(' ', 1).toInt()) m_dragged[column] = width;
        }
    // Enabling already sorts by the column that the header indicates; the saved sorting replaces
    // that at once.
    setSortingEnabled(true);
    sortByColumn(settings.SortOrder, settings.SortDirection ? Qt::DescendingOrder : Qt::AscendingOrder);
    FitColumns();
}

void StudyTable::KeepColumns(TStudyTableSettings& settings) const {
    QStringList columns;
    // Goes by position rather than by column, because RestoreColumns takes the order of the
    // entries as the order on the screen.
    for (int position = 0; position < StudyColumnCount; ++position) {
        const int column = header()->logicalIndex(position);
        const int width = m_dragged.value(column);
        columns << QLatin1String(ColumnInfo(column).name) +
                       (width ? ' ' + QString::number(width) : QString());
    }
    settings.Columns = columns.join(", ");
    KeepSorting(header(), settings);
}

// The width that the user has dragged, else what the caption needs. Dates and times always fit, since a date
// that is cut off reads as another date.
int StudyTable::WidthOf(int column) const {
    constexpr int margins = 24;
    // Day and month have two digits in this date, so it is as long as dates get in a numeric
    // format.
    const QString date = FormatSettings().DateToStr(QDate(2000, 12, 28));
    const bool isDate = column == colBirthDate || column == colStudyDate || column == colRegistration;
    const QString whole = isDate ? date : column == colTime ? "00:00:00" : QString();
    const int text = whole.isEmpty() ? 0 : fontMetrics().horizontalAdvance(whole) + margins;
    const int usual = qMax(ColumnInfo(column).width, CaptionWidth(header(), column));
    // Even a dragged width cannot go below the date: if it needs 94 pixels, a column dragged to 60
    // gets 94.
    return qMax(text, m_dragged.value(column, usual));
}

// Gives the description the remaining width. When there is too little, columns before it become narrower,
// unless the user has dragged them.
void StudyTable::FitColumns() {
    constexpr int least = 70;
    // Only text columns left of the description can shrink. A width that the user has chosen is
    // left alone.
    const auto givesWay = [this](int column) {
        const bool isText = column == colPatientName || column == colPatientID || column == colPhysician ||
                            column == colModality || column == colStatus;
        return isText && !m_dragged.contains(column) &&
               header()->visualIndex(column) < header()->visualIndex(colDescription);
    };
    std::array<int, StudyColumnCount> widths;
    int before = 0, others = 0, spare = 0;
    for (int column = 0; column < StudyColumnCount; ++column) {
        // Hidden columns count as 0, so their room goes to the others.
        widths[size_t(column)] = header()->isSectionHidden(column) ? 0 : WidthOf(column);
        if (column == colDescription) continue;
        others += widths[size_t(column)];
        if (header()->visualIndex(column) < header()->visualIndex(colDescription))
            before += widths[size_t(column)];
        // `spare` is what the columns can give away before they reach 70 pixels. One that is
        // narrower already gives nothing.
        if (givesWay(column)) spare += qMax(0, widths[size_t(column)] - least);
    }
    int& description = widths[colDescription];
    // Suppose 400 pixels before the description, which needs 200, in a window of 540: 60 are
    // lacking. Columns of 170 and 130 can spare 100 and 60, so they lose 60 * 100 / 160 = 37 and
    // 60 * 60 / 160 = 22. The upper bound keeps them at 70 or more, and lacking > 0 implies spare
    // > 0, so the division never meets a zero.
    const int lacking = qBound(0, before + description - viewport()->width(), spare);
    for (int column = 0; lacking > 0 && column < StudyColumnCount; ++column) {
        if (!givesWay(column)) continue;
        const int cut = lacking * qMax(0, widths[size_t(column)] - least) / spare;
        widths[size_t(column)] -= cut;
        others -= cut;
    }
    // Takes what the other columns leave free. If they leave less than its own width, it keeps
    // that and the table becomes wider than the window.
    description = qMax(description, viewport()->width() - others);
    m_fitting = true;
    for (int column = 0; column < StudyColumnCount; ++column)
        header()->resizeSection(column, widths[size_t(column)]);
    m_fitting = false;
}

void StudyTable::resizeEvent(QResizeEvent* event) {
    QTreeView::resizeEvent(event);
    FitColumns();
}

void StudyTable::RowToggled(const QModelIndex& row, bool open) {
    const auto place = m_model->PlaceOf(row);
    if (!place.study) return;
    // Opening or closing a row keeps the two sets in step with the view, so that ReturnToPlace
    // knows what to open after a reset.
    const bool isStudy = place.series < 0;
    const QString key = isStudy ? StudyTableModel::RowKey(*place.study) : seriesKey(place);
    QSet<QString>& set = isStudy ? m_open : m_openSeries;
    if (open)
        set.insert(key);
    else
        set.remove(key);
}

void StudyTable::KeepPlace() {
    // Runs while the old indexes still hold. A focused series or image is remembered by its study
    // alone.
    const auto place = m_model->PlaceOf(currentIndex());
    m_focused = place.study ? StudyTableModel::RowKey(*place.study) : QString();
    m_isAtTop = verticalScrollBar()->value() == 0;
}

void StudyTable::ReturnToPlace() {
    // Empties both sets before the loop: each row that is opened enters its key again through
    // RowToggled. So keys of rows that have gone drop out, and no set changes while it is being
    // walked through.
    const QSet<QString> open = std::exchange(m_open, {}), series = std::exchange(m_openSeries, {});
    for (const QString& key : open) {
        const QModelIndex study = m_model->IndexOf(key);
        if (!study.isValid()) continue;
        expand(study);
        // Counts the rows after expand, since opening a study can load its series. Row 0 holds the
        // captions.
        for (int row = 1; !series.isEmpty() && row < m_model->rowCount(study); ++row) {
            const QModelIndex below = m_model->index(row, 0, study);
            if (series.contains(seriesKey(m_model->PlaceOf(below)))) expand(below);
        }
    }
    const QModelIndex focused = m_focused.isEmpty() ? QModelIndex() : m_model->IndexOf(m_focused);
    if (focused.isValid()) setCurrentIndex(focused);
    // A view at the very top stays there, so that new studies can be seen.
    if (m_isAtTop || !focused.isValid()) scrollToTop();
    // Sent even when the row is invalid, which tells that the focused study is no longer listed.
    emit RowFocused(focused);
}

bool StudyTable::viewportEvent(QEvent* event) {
    switch (event->type()) {
        case QEvent::MouseMove:
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonRelease:
        case QEvent::MouseButtonDblClick: {
            auto* mouse = static_cast<QMouseEvent*>(event);
            m_pointer = mouse->position().toPoint();
            m_pointerMoved.restart();
            if (event->type() == QEvent::MouseMove) break;
            // Taken at the press and kept for the release, the double click and the menu, so that
            // all parts of one click mean the same row even if the half second ends in between.
            if (event->type() == QEvent::MouseButtonPress) m_shift = ShiftAt(m_pointer.y());
            // The pressed row has gone. The event is swallowed, or it would hit whatever row has
            // taken its place.
            if (!m_shift) return true;
            if (*m_shift == 0) break;
            const QPointF meant = mouse->position() + QPointF(0, *m_shift);
            // A copy of the event at the row's new height. If a study came in above and moved the
            // row down by 20 pixels, a press at 50 is handed on as one at 70.
            QMouseEvent moved(mouse->type(), meant, mouse->globalPosition(), mouse->button(),
                              mouse->buttons(), mouse->modifiers(), mouse->pointingDevice());
            return QTreeView::viewportEvent(&moved);
        }
        case QEvent::Leave:
            // Outside the table the pointer holds nothing up, so waiting changes run at the next
            // tick of the timer.
            m_pointerMoved.invalidate();
            break;
        default:
            break;
    }
    return QTreeView::viewportEvent(event);
}

QList<StudyTable::Place> StudyTable::PlacesInView() const {
    QList<Place> places;
    for (QModelIndex row = indexAt({1, 0}); row.isValid(); row = indexBelow(row)) {
        const QRect area = visualRect(row);
        // Ends at the first row below the window, so the cost depends on the rows in view and not
        // on the length of the list.
        if (area.top() > viewport()->height()) break;
        const auto [study, series, image] = m_model->PlaceOf(row);
        if (study && image < 0)
            places << Place{area.top(), area.bottom(), StudyTableModel::RowKey(*study),
                            series < 0 ? -1 : row.row()};
    }
    return places;
}

// How far a row has moved; nothing when it has gone.
std::optional<int> StudyTable::ShiftOf(const Place& place) const {
    QModelIndex row = m_model->IndexOf(place.study);
    if (row.isValid() && place.below >= 0) row = m_model->index(place.below, 0, row);
    // Positive when the row has moved down: from 40 to 60 gives 20.
    return row.isValid() ? std::optional(visualRect(row).top() - place.top) : std::nullopt;
}

// Returns how far the row has moved that was at this height until a moment ago. Nothing when that row has
// gone.
std::optional<int> StudyTable::ShiftAt(int y) const {
    constexpr int reactionMs = 500;
    // Before the first change, and later than 500 ms after the last one, the user has seen the
    // present rows, so a press counts where it lands.
    if (!m_changed.isValid() || m_changed.hasExpired(reactionMs)) return 0;
    for (const Place& place : m_before)
        if (y >= place.top && y <= place.bottom) return ShiftOf(place);
    // Nothing remembered stood at this height, so the press is not moved.
    return 0;
}

// Scrolls back to the rows that were in view, whatever has come or gone above them.
void StudyTable::ScrollBackTo(const QList<Place>& places) {
    for (const Place& place : places) {
        const std::optional<int> shift = ShiftOf(place);
        if (!shift) continue;
        const int height = place.bottom - place.top + 1;
        // The first row that still exists decides. The scroll bar counts rows, so pixels are
        // divided by the height of a row: 40 pixels at 20 each move it by 2.
        return verticalScrollBar()->setValue(verticalScrollBar()->value() + *shift / height);
    }
}

bool StudyTable::IsPointerAtWork() const {
    // A pointer over the empty area below the rows does not hold changes up, since no row can slip
    // away under it.
    return m_pointerMoved.isValid() && m_pointerMoved.elapsed() < PointerRest && indexAt(m_pointer).isValid();
}

void StudyTable::WhenPointerRests(std::function<void()> change) {
    // Goes to the end of the queue even if it could run at once, so that it cannot overtake
    // changes that wait already.
    m_changes.push_back(std::move(change));
    ChangeRows();
}

void StudyTable::ChangeRows() {
    // Asked anew for each change, because one change can bring a row under a pointer that was over
    // the empty area.
    while (!m_changes.empty() && !IsPointerAtWork()) {
        const auto change = std::move(m_changes.front());
        // Taken out before it runs, so that it does not run twice if it calls WhenPointerRests
        // itself.
        m_changes.pop_front();
        const QList<Place> before = PlacesInView();
        const bool isAtTop = verticalScrollBar()->value() == 0;  // new studies are seen there
        change();
        if (!isAtTop) ScrollBackTo(before);
        // If nothing in view has moved, the positions and the time of the previous change stay in
        // force.
        if (before == PlacesInView()) continue;
        m_before = before;
        m_changed.start();
    }
    if (m_changes.empty())
        m_rest.stop();
    else if (!m_rest.isActive())
        m_rest.start();
}

void StudyTable::keyPressEvent(QKeyEvent* event) {
    const QModelIndex row = currentIndex();
    if (event->key() == Qt::Key_Space && row.isValid()) {
        m_model->ToggleTick(row);
    } else if ((event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter) && row.isValid()) {
        Choose(row);
        emit Opened(row);
    } else if (event->key() == Qt::Key_Delete) {
        emit DeleteWanted();
    } else if (event->matches(QKeySequence::SelectAll)) {
        // Ticks all rows, or unticks them when all are ticked already.
        m_model->TickAll(m_model->TickedCount() < m_model->Count());
    } else {
        QTreeView::keyPressEvent(event);
        // After a key that moves the highlight, a tick set by a click follows it. Ticks that the
        // user has set one by one stay.
        if (m_hasChosen && currentIndex() != row) Choose(currentIndex());
    }
}

void StudyTable::keyboardSearch(const QString& typed) {
    if (m_page == BrowserPage::Filesystem) return QTreeView::keyboardSearch(typed);
    if (typed.isEmpty() || !typed.front().isLetterOrNumber()) return;
    // With the tick of an earlier click "Viewer" would open that patient in place of the typed one.
    if (m_hasChosen) m_model->TickAll(false);
    emit NameTyped(typed);
}

// The press ticks the row that it highlights, so that commands mean the highlighted one, unless several are
// ticked. Qt does not report the press of an arrow, which highlights nothing.
void StudyTable::RowPressed(const QModelIndex& row) {
    const bool isLeft = QGuiApplication::mouseButtons() == Qt::LeftButton;
    const bool withCtrl = QGuiApplication::keyboardModifiers() & Qt::ControlModifier;
    const bool isImage = m_model->PlaceOf(row).image >= 0;  // it has no tick
    // An image goes on to Choose, which then removes the ticks and sets none.
    if (isLeft && !isImage && (withCtrl || IsOnTick(row, m_pointer)))
        m_model->ToggleTick(row);
    else if (m_model->TickedCount() <= 1)
        Choose(row);
    // In this state Qt takes further moves as the start of a drag and not as highlighting the rows
    // they pass.
    if (isLeft && row.flags() & Qt::ItemIsDragEnabled) setState(DraggingState);
}

void StudyTable::mouseDoubleClickEvent(QMouseEvent* event) {
    const QPoint place = event->position().toPoint();
    const QModelIndex row = indexAt(place);
    // The second of two quick clicks on a tick counts as a press, so the tick changes twice as
    // with slow clicks.
    if (IsOnTick(row, place)) return mousePressEvent(event);
    // The rectangle begins behind the indentation, so a double click on the arrow does not open
    // the study.
    const bool isMeant = visualRect(row).contains(place);
    QTreeView::mouseDoubleClickEvent(event);
    if (event->button() != Qt::LeftButton || !isMeant || m_model->IsHeading(row)) return;
    if (m_model->PlaceOf(row).image < 0) ChooseOnly(row);
    emit Opened(row);
}

bool StudyTable::IsOnTick(const QModelIndex& row, const QPoint& place) const {
    constexpr int width = 22;
    const int x = place.x() - visualRect(row).left();
    // Cells without a tick have no check state. The tick is taken to fill the first 22 pixels; the
    // height is not looked at, so the unshifted pointer will do.
    return row.data(Qt::CheckStateRole).isValid() && x >= 0 && x < width;
}

// A tick that an earlier click has set is replaced. So a click on a series and one on its study tick the
// whole study.
void StudyTable::Choose(const QModelIndex& row) {
    if (!row.isValid() || m_model->IsHeading(row)) return;
    const int state = row.siblingAtColumn(colModality).data(Qt::CheckStateRole).toInt();
    // A row that the user has ticked by hand, fully or in part, keeps its ticks.
    if (state != Qt::Unchecked && !m_hasChosen) return;
    m_model->TickOnlyRow(row);
    // Must follow TickOnlyRow, whose signal TicksChanged clears the flag.
    m_hasChosen = true;
}

void StudyTable::ChooseOnly(const QModelIndex& row) {
    // With all ticks gone, Choose cannot stop at a row that was ticked before.
    m_model->TickAll(false);
    setCurrentIndex(row);
    Choose(row);
}

void StudyTable::GoTo(const QModelIndex& row) {
    setCurrentIndex(row);
    if (m_hasChosen) Choose(row);
}

void StudyTable::contextMenuEvent(QContextMenuEvent* event) {
    const bool byMouse = event->reason() == QContextMenuEvent::Mouse;
    if (byMouse && !m_shift) return;
    // The position of the menu is moved like the press before it. From the keyboard the menu
    // belongs to the current row.
    const QModelIndex row = byMouse ? indexAt(event->pos() + QPoint(0, *m_shift)) : currentIndex();
    if (!row.isValid() || m_model->IsHeading(row)) return;
    // MenuWanted carries only a position, so the row has to be the current one before it is sent.
    setCurrentIndex(row);
    emit MenuWanted(byMouse ? event->globalPos()
                            : viewport()->mapToGlobal(visualRect(row).bottomLeft() + QPoint(40, 0)));
}

// Allows letters of two keys, such as "É", with which a typed name can begin. Qt forbids them here and in
// focusInEvent, since no cell can be edited.
void StudyTable::currentChanged(const QModelIndex& current, const QModelIndex& previous) {
    QTreeView::currentChanged(current, previous);
    setAttribute(Qt::WA_InputMethodEnabled);
    emit RowFocused(current);
}

void StudyTable::focusInEvent(QFocusEvent* event) {
    QTreeView::focusInEvent(event);
    setAttribute(Qt::WA_InputMethodEnabled);
}

void StudyTable::drawBranches(QPainter* painter, const QRect& rect, const QModelIndex& index) const {
    if (!selectionModel()->isSelected(index) && rect.height() > 0) {
        // The area of the arrows lies outside the cells that the delegate paints. With rows of 20
        // pixels and 40 scrolled away, a row at 20 is number (20 + 40) / 20 = 3, an alternate one.
        // This needs rows of equal height.
        const bool alternate = ((rect.y() + verticalOffset()) / rect.height()) % 2;
        painter->fillRect(rect, m_delegate->PageBrush(alternate));
    }
    QTreeView::drawBranches(painter, rect, index);
}

void StudyTable::startDrag(Qt::DropActions) {
    QMimeData* data = m_model->mimeData({currentIndex()});
    if (!data) return;
    auto* drag = new QDrag(this);
    // The drag now owns the data, and Qt deletes the drag when it is over.
    drag->setMimeData(data);
    drag->setPixmap(NyIconPixmap("patient", 24, StyleColors::Current().Text, devicePixelRatioF()));
    drag->exec(Qt::CopyAction);
}
