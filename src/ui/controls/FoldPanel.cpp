/*
 * Folds a panel to a narrow strip and back, keeping its unfolded size in FLastDim. Arrow and strip
 * clicks go through Click, where a handler can refuse, then to SetFoldStatus, which sends the
 * signals around ApplyStatus. ApplyStatus sets size limits, icon and splitter shares together.
 * resizeEvent records the size the user gives the open panel, and m_folding keeps it from
 * recording sizes that folding itself causes.
 */
#include "ui/controls/FoldPanel.h"

#include <QEvent>
#include <QHBoxLayout>
#include <QMouseEvent>
#include <QPainter>
#include <QSplitter>
#include <QToolButton>

#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {
constexpr int stripWidth = 24;
constexpr int unlimited = QWIDGETSIZE_MAX;
}  // namespace

TFoldPanel::TFoldPanel(TFoldOrientation orientation, QWidget* parent)
    : QWidget(parent),
      m_orientation(orientation),
      m_arrow(new QToolButton(this)),
      m_contents(new QWidget(this)) {
    m_arrow->setProperty("small", true);
    m_arrow->setIconSize({16, 16});
    m_arrow->setGeometry(2, 2, stripWidth - 4, stripWidth - 4);
    connect(m_arrow, &QToolButton::clicked, this, &TFoldPanel::Click);

    auto* layout = new QHBoxLayout(this);
    // The arrow is placed by hand, outside the layout; this margin keeps its strip free.
    layout->setContentsMargins(stripWidth, 0, 0, 0);
    layout->addWidget(m_contents);
    ApplyStatus();
}

void TFoldPanel::SetCaption(const QString& Caption) {
    FCaption = Caption;
    m_arrow->setAccessibleName(Caption);
    m_arrow->setToolTip(Caption);
    update();
}

void TFoldPanel::Collaps() {
    SetFoldStatus(TFoldStatus::fsCollapsed);
}

void TFoldPanel::Expand() {
    SetFoldStatus(TFoldStatus::fsExpanded);
}

void TFoldPanel::SetFoldStatus(TFoldStatus Value) {
    // An unchanged status sends no signals.
    if (Value == m_status) return;
    const bool folds = Value == TFoldStatus::fsCollapsed;
    if (folds)
        emit BeforeCollaps();
    else
        emit BeforeExpand();
    // Changes between the signals: handlers of the Before signals still see the old status, those
    // of the After signals the new size as well.
    m_status = Value;
    ApplyStatus();
    if (folds)
        emit AfterCollaps();
    else
        emit AfterExpand();
}

void TFoldPanel::SetLastDim(int Value) {
    FLastDim = Value;
    // A folded panel just keeps the value for its next unfolding.
    if (isExpanded()) ApplyStatus();
}

int TFoldPanel::CollapsedSize() const {
    // Folded height follows the font, so that the caption fits: a font 20 high gives 26, a small
    // one the 24 of the strip.
    return m_orientation == TFoldOrientation::foHorizontal ? stripWidth
                                                           : qMax(stripWidth, fontMetrics().height() + 6);
}

void TFoldPanel::ApplyStatus() {
    const bool sideways = m_orientation == TFoldOrientation::foHorizontal;
    const bool folded = isCollapsed();
    // Held until the splitter has its sizes, because setSizes can resize this panel at once.
    m_folding = true;
    m_contents->setVisible(!folded);
    if (sideways) {
        // Equal minimum and maximum hold the strip at its size; unfolding lifts both limits.
        setMinimumWidth(folded ? CollapsedSize() : 0);
        setMaximumWidth(folded ? CollapsedSize() : unlimited);
        m_arrow->setIcon(NyIcon(folded ? "chevron-right" : "chevron-left"));
    } else {
        setMinimumHeight(folded ? CollapsedSize() : 0);
        setMaximumHeight(folded ? CollapsedSize() : unlimited);
        m_arrow->setIcon(NyIcon(folded ? "chevron-up" : "chevron-down"));
    }
    updateGeometry();

    auto* splitter = qobject_cast<QSplitter*>(parentWidget());
    const int wanted = folded ? CollapsedSize() : FLastDim;
    // FLastDim is 0 until a size is known, and then the splitter's shares stay as they are.
    if (splitter && wanted > 0) {  // the neighbour in the splitter gives or takes the room
        QList<int> sizes = splitter->sizes();
        const int own = splitter->indexOf(this), neighbour = own == 0 ? 1 : own - 1;
        // With sizes 200 and 600, folding the first to 24 gives the neighbour 600 + 200 - 24 =
        // 776; unfolding to 200 brings back 776 + 24 - 200 = 600. The first panel trades with the
        // next one, any other with the one before it.
        if (neighbour < sizes.size()) sizes[neighbour] = qMax(0, sizes[neighbour] + sizes[own] - wanted);
        sizes[own] = wanted;
        splitter->setSizes(sizes);
    }
    m_folding = false;
    update();
}

QSize TFoldPanel::sizeHint() const {
    QSize size = QWidget::sizeHint();
    int& folding = m_orientation == TFoldOrientation::foHorizontal ? size.rwidth() : size.rheight();
    if (isCollapsed())
        folding = CollapsedSize();
    else if (FLastDim > 0)
        folding = FLastDim;
    return size;
}

void TFoldPanel::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    // Sizes of a hidden or folded panel must not replace the one to return to.
    if (isExpanded() && !m_folding && isVisible())
        FLastDim = m_orientation == TFoldOrientation::foHorizontal ? width() : height();
}

void TFoldPanel::changeEvent(QEvent* event) {
    QWidget::changeEvent(event);
    // The folded height depends on the font.
    if (event->type() == QEvent::FontChange && isCollapsed()) ApplyStatus();
}

void TFoldPanel::paintEvent(QPaintEvent*) {
    const StyleColors& colors = StyleColors::Current();
    QPainter painter(this);
    const bool sideways = m_orientation == TFoldOrientation::foHorizontal;
    // Folded in height, the strip is the whole panel; otherwise it is the column at the left.
    const QRect strip = isCollapsed() && !sideways ? rect() : QRect(0, 0, stripWidth, height());
    painter.fillRect(strip, colors.Window);
    painter.setPen(colors.BevelShadow);
    if (sideways || isExpanded()) painter.drawLine(strip.topRight(), strip.bottomRight());
    if (isExpanded() || FCaption.isEmpty()) return;

    painter.setPen(colors.Muted);
    if (sideways) {
        // The origin moves to the right edge, below the arrow. After the turn x runs down and y
        // runs left, so the caption reads from top to bottom and the rectangle's width is the
        // height left over.
        painter.translate(width(), stripWidth + 6);
        painter.rotate(90);
        painter.drawText(QRect(0, 0, height() - stripWidth - 6, width()), Qt::AlignLeft | Qt::AlignVCenter,
                         FCaption);
    } else {
        painter.drawText(rect().adjusted(stripWidth + 6, 0, 0, 0), Qt::AlignLeft | Qt::AlignVCenter,
                         FCaption);
    }
}

void TFoldPanel::mouseReleaseEvent(QMouseEvent* event) {
    // Releasing outside the strip cancels the click. An open panel folds by its arrow alone.
    if (isCollapsed() && event->button() == Qt::LeftButton && rect().contains(event->pos())) Click();
}

void TFoldPanel::Click() {
    bool fold = true;
    // The handler answers through the reference, so it has to run before emit returns. Collaps and
    // Expand do not ask.
    emit OnFoldClick(m_status, fold);
    if (fold) SetFoldStatus(isCollapsed() ? TFoldStatus::fsExpanded : TFoldStatus::fsCollapsed);
}
