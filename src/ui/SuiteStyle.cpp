/*
 * Adjusts Fusion where Qt asks a style for hints, sizes, drawing and icons. The overrides answer
 * the cases they know and pass the rest to QProxyStyle, so a case left out here keeps Fusion's
 * behaviour. Colours are looked up while drawing and not stored, which lets one object serve
 * through changes of style. Some sizes here must agree with the style sheet, or captions and cells
 * no longer line up.
 */
#include "ui/SuiteStyle.h"

#include <QAbstractButton>
#include <QCalendarWidget>
#include <QHeaderView>
#include <QPainter>
#include <QStyleOption>
#include <QTextCharFormat>

#include "ui/Colors.h"
#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {

// Maps Qt's standard icons to the names that NyIcon takes. The message icons are absent because
// standardIcon gives them their own colours.
constexpr std::pair<QStyle::StandardPixmap, const char*> icons[] = {
    {QStyle::SP_ArrowLeft, "chevron-left"},
    {QStyle::SP_ArrowRight, "chevron-right"},
    {QStyle::SP_ArrowBack, "arrow-left"},
    {QStyle::SP_ArrowForward, "arrow-right"},
    {QStyle::SP_FileDialogToParent, "arrow-up"},
    {QStyle::SP_FileDialogNewFolder, "folder-new"},
    {QStyle::SP_FileDialogListView, "layout"},
    {QStyle::SP_FileDialogDetailedView, "menu"},
    {QStyle::SP_DirIcon, "folder"},
    {QStyle::SP_DirLinkIcon, "folder"},
    {QStyle::SP_DirClosedIcon, "folder"},
    {QStyle::SP_DirOpenIcon, "folder-open"},
    {QStyle::SP_DirHomeIcon, "home"},
    {QStyle::SP_ComputerIcon, "viewer"},
    {QStyle::SP_DriveHDIcon, "server"},
    {QStyle::SP_DriveNetIcon, "server"},
    {QStyle::SP_DriveCDIcon, "disc"},
    {QStyle::SP_DriveDVDIcon, "disc"},
    {QStyle::SP_FileIcon, "document"},
    {QStyle::SP_FileLinkIcon, "document"},
};

// Draws the focus as one line, and only while the keyboard is used.
void drawFocus(const QStyleOption& option, QPainter& painter) {
    if (!(option.state & QStyle::State_KeyboardFocusChange)) return;
    painter.setPen(StyleColors::Current().Link);
    painter.setBrush(Qt::NoBrush);
    // A one-pixel pen draws the right and bottom lines just past the rectangle. For a width of 100
    // from 0 the right line would fall on 100; the -1 puts it on 99, inside the area that is
    // repainted.
    painter.drawRect(option.rect.adjusted(0, 0, -1, -1));
}

// Draws an arrow for a row that can be unfolded, but no lines.
void drawBranch(const QStyleOption& option, QPainter& painter) {
    // Rows without children get nothing at all, which also removes the connecting lines of the
    // tree.
    if (!(option.state & QStyle::State_Children)) return;
    constexpr int arrowSize = 12;
    QRect place(0, 0, arrowSize, arrowSize);
    place.moveCenter(option.rect.center());
    const QColor ground = option.palette.color(QPalette::Base), text = option.palette.color(QPalette::Text);
    // On a selected row the faded text colour could vanish in the highlight, so the arrow takes
    // the colour of the highlighted text.
    const QColor color = option.state & QStyle::State_Selected ? StyleColors::Current().HighlightText
                                                               : Blend(text, ground, 0.7);
    const char* icon = option.state & QStyle::State_Open ? "chevron-down" : "chevron-right";
    // The arrow's size is in logical pixels, so the device's ratio goes along for scaled screens.
    painter.drawPixmap(place.topLeft(),
                       NyIconPixmap(icon, arrowSize, color, painter.device()->devicePixelRatioF()));
}

}  // namespace

SuiteStyle::SuiteStyle() : QProxyStyle(QStringLiteral("Fusion")) {}

int SuiteStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                          QStyleHintReturn* data) const {
    switch (hint) {
        case SH_DialogButtonLayout:
            // The value of QDialogButtonBox::GnomeLayout.
            return 3;  // as on the GNOME desktop: Cancel, then OK at the right
        // Zero turns these off: disabled text gets no light shadow, a combo box drops its list
        // below the field instead of laying it over like a menu, and dialog buttons show no icons.
        case SH_EtchDisabledText:
        case SH_ComboBox_Popup:
        case SH_DialogButtonBox_ButtonsHaveIcons:
            return 0;
        case SH_Header_ArrowAlignment:
            return int(Qt::AlignRight | Qt::AlignVCenter);
        case SH_ItemView_ShowDecorationSelected:
            // The selection then covers the whole row, including the indentation and the arrow
            // that drawBranch paints.
            return 1;
        default:
            return QProxyStyle::styleHint(hint, option, widget, data);
    }
}

int SuiteStyle::pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const {
    // The padding of cells in the style sheet, so that captions begin where the texts below them begin.
    constexpr int cellPadding = 6;
    // Qt adds one pixel to this margin when it lays out the text of a cell, so 5 gives the 6 of
    // the padding.
    if (metric == PM_FocusFrameHMargin) return cellPadding - 1;
    if (metric == PM_SplitterWidth) return 1;  // Qt widens the grip
    if (metric != PM_HeaderMargin) return QProxyStyle::pixelMetric(metric, option, widget);
    // The cast gives null for another widget or none, and the usual padding then applies; a
    // vertical header gets 2.
    const auto* header = qobject_cast<const QHeaderView*>(widget);
    return header && header->orientation() == Qt::Vertical ? 2 : cellPadding;
}

void SuiteStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                               const QWidget* widget) const {
    // Without a widget the button test fails, so a focus rectangle of unknown origin is drawn by
    // drawFocus.
    if (element == PE_IndicatorBranch)
        drawBranch(*option, *painter);
    else if (element == PE_FrameFocusRect && qobject_cast<const QAbstractButton*>(widget))
        return;  // the style sheet colours the outline of buttons
    else if (element == PE_FrameFocusRect)
        drawFocus(*option, *painter);
    else
        QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void SuiteStyle::drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                             const QWidget* widget) const {
    const auto* header = qstyleoption_cast<const QStyleOptionHeader*>(option);
    if (element != CE_HeaderLabel || !header)
        return QProxyStyle::drawControl(element, option, painter, widget);
    // Qt measures captions in the usual font, but they are bold.
    QStyleOptionHeader shortened(*header);
    // The painter carries the font that is really used, so the width is measured with that. A
    // caption that fits comes back unchanged; a longer one ends in an ellipsis. The option is
    // const, hence the copy.
    shortened.text =
        QFontMetrics(painter->font()).elidedText(header->text, Qt::ElideRight, header->rect.width());
    QProxyStyle::drawControl(element, &shortened, painter, widget);
}

QIcon SuiteStyle::standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const {
    const StyleColors& colors = StyleColors::Current();
    // Message icons are tested before the table because their colour carries the meaning: Warning,
    // Danger, or Link for information and questions.
    if (icon == SP_MessageBoxWarning) return NyIcon("warning", colors.Warning);
    if (icon == SP_MessageBoxCritical) return NyIcon("error", colors.Danger);
    if (icon == SP_MessageBoxInformation) return NyIcon("information", colors.Link);
    if (icon == SP_MessageBoxQuestion) return NyIcon("question", colors.Link);
    for (const auto& [standard, name] : icons)
        if (standard == icon) return NyIcon(name);
    return QProxyStyle::standardIcon(icon, option, widget);
}

void SuiteStyle::polish(QWidget* widget) {
    // The base class goes first, so that the calendar's settings below are made on a widget that
    // is already prepared.
    QProxyStyle::polish(widget);
    auto* calendar = qobject_cast<QCalendarWidget*>(widget);
    if (!calendar) return;
    calendar->setVerticalHeaderFormat(QCalendarWidget::NoVerticalHeader);
    // An empty format sets no colour, so the two days look like the others.
    for (const Qt::DayOfWeek day : {Qt::Saturday, Qt::Sunday})
        calendar->setWeekdayTextFormat(day, {});  // weekends are not red
}
