/*
 * Draws a folder's path like a link and opens the folder on a click. SetPath stores the path and
 * decides whether the button is enabled, the size hints are worked out from the text and the font,
 * and paintEvent shortens the text to whatever width the layout has left.
 */
#include "browser/dialogs/PathButton.h"

#include <QFileInfo>
#include <QPainter>

#include "ui/Desktop.h"
#include "ui/Styles.h"
#include "ui/language/Texts.h"

PathButton::PathButton(const QString& name, QWidget* parent) : QToolButton(parent) {
    setObjectName(name);
    setProperty("translated", false);
    setProperty("small", true);
    setCursor(Qt::PointingHandCursor);
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    connect(this, &QToolButton::clicked, this, [this] { ShellOpenFile(m_path); });
}

void PathButton::SetPath(const QString& path) {
    m_path = path;
    setAccessibleName(path);
    setToolTip(ToolTipText(path));
    // Looked up only here, so a folder that is created or deleted later changes nothing until the
    // next SetPath.
    setEnabled(QFileInfo(path).isDir());
    updateGeometry();
    update();
}

QSize PathButton::sizeHint() const {
    return {fontMetrics().horizontalAdvance(m_path) + 4, fontMetrics().height() + 6};
}

QSize PathButton::minimumSizeHint() const {
    // The width does not depend on the path, so a layout can make the button narrower than its
    // text.
    return {fontMetrics().averageCharWidth() * 24, sizeHint().height()};
}

void PathButton::paintEvent(QPaintEvent*) {
    const StyleColors& colors = StyleColors::Current();
    QPainter painter(this);
    QFont shown = font();
    shown.setUnderline(isEnabled() && (underMouse() || hasFocus()));
    painter.setFont(shown);
    painter.setPen(isEnabled() ? colors.Link : colors.Muted);
    painter.drawText(rect(), Qt::AlignLeft | Qt::AlignVCenter,
                     fontMetrics().elidedText(m_path, Qt::ElideMiddle, width()));
}
