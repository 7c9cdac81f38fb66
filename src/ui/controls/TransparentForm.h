#pragma once

#include <QLabel>
#include <QPointer>
#include <QRect>
#include <QWidget>

/// Half-transparent cover over a control or a part of a window, with a message in its middle, while something
/// runs there. It lies inside the window, takes the clicks, never the focus, and follows the covered control.
class TTransparentForm : public QWidget {
    Q_OBJECT
public:
    /// Hidden at first. `AOwner` is any widget of the window that is to be covered.
    explicit TTransparentForm(QWidget* AOwner);

    void SetCaption(const QString& Caption) { FCaptionLabel->setText(Caption); }
    QString Caption() const { return FCaptionLabel->text(); }
    /// Covers the control but for 9 pixels at its left, right and lower edge.
    void SetCoveredControl(QWidget* Control);
    /// Covers a rectangle of the window instead; a visible cover moves at once.
    void SetCoveredRegion(const QRect& Region);

protected:
    void showEvent(QShowEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void mousePressEvent(QMouseEvent*) override {}
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void Cover();

    QLabel* FCaptionLabel;
    QPointer<QWidget> FCoveredControl;
    QRect FCoveredRegion;
};
