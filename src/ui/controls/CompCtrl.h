#pragma once

#include <QObject>
#include <QPointer>
#include <QWidget>

/// Lets the user arrange the controls of a container without layout: Shift and the mouse move the control
/// under it, Ctrl and the mouse size it, F12 brings it to the front. Off until SetEnabled.
///
/// CurrentControl is useful without that, too: it is the control under the mouse, whoever has the focus.
class TCompCtrl : public QObject {
    Q_OBJECT
public:
    explicit TCompCtrl(QWidget* container);

    static QWidget* CurrentControl();

    void SetEnabled(bool Value);
    bool EnableMove = true;
    bool EnableSize = true;
    bool EnableFront = true;

signals:
    void OnChange(QWidget* Ctrl);  ///< moved, sized or brought to the front

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QWidget* ControlAt(const QPoint& globalPosition) const;
    bool DragTo(const QPoint& position, Qt::KeyboardModifiers keys);

    QWidget* m_container;
    QPointer<QWidget> m_dragged;
    QPoint m_lastPosition;
    bool m_enabled = false;
};
