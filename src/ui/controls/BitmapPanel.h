#pragma once

#include <QObject>
#include <QPixmap>
#include <QPointer>
#include <QWidget>

/// A picture that several panels share; they repaint when it changes.
class TBitmapHolder : public QObject {
    Q_OBJECT
public:
    using QObject::QObject;
    const QPixmap& Bitmap() const { return FBitmap; }
    void SetBitmap(const QPixmap& Value);

signals:
    void OnChange();

private:
    QPixmap FBitmap;
};

/// A panel with a picture as its ground, repeated like tiles: its own one, else that of the holder. Without
/// either it looks like every panel.
class TPaneles : public QWidget {
    Q_OBJECT
public:
    using QWidget::QWidget;

    void SetBitmap(const QPixmap& Value);
    void SetBitmapHolder(TBitmapHolder* Value);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QPixmap FBitmap;
    QPointer<TBitmapHolder> FBitmapHolder;
};
