/*
 * Tells whether the user is in the middle of something. A filter on the application object
 * restarts or invalidates one shared clock on key presses and clicks; isTyping() reads that clock,
 * and WaitForTyping() polls it. WatchTyping() has to run first: without the filter the clock stays
 * invalid and nobody counts as typing.
 */
#include "ui/Busy.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QKeyEvent>
#include <QThread>
#include <QTimer>

namespace {

constexpr char working[] = "isWorking";
constexpr int restMs = 1500;

QElapsedTimer lastTyped;  // time since the last typed key; invalid after Enter, a shortcut or a click

class TypingWatch : public QObject {
public:
    using QObject::QObject;
    // Returns false on every path, so the event still reaches its receiver.
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::MouseButtonPress) lastTyped.invalidate();
        if (event->type() != QEvent::KeyPress) return false;
        const auto* key = static_cast<QKeyEvent*>(event);
        const bool isCommand = key->modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
        const bool ends = key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter ||
                          key->key() == Qt::Key_Escape || key->key() == Qt::Key_Tab;
        if (isCommand || ends || !TakesText(QApplication::focusWidget()))
            lastTyped.invalidate();
        else
            lastTyped.start();
        return false;
    }
};

bool isTyping() {
    // The focus is checked again because it may have left the text field since the last key.
    return lastTyped.isValid() && !lastTyped.hasExpired(restMs) && TakesText(QApplication::focusWidget());
}

}  // namespace

bool UserIsBusy() {
    // Each window that waits for an answer has an event loop within that of the program.
    return QApplication::activePopupWidget() || QApplication::activeModalWidget() ||
           QGuiApplication::mouseButtons() != Qt::NoButton || QThread::currentThread()->loopLevel() > 1;
}

bool TakesText(const QWidget* widget) {
    return widget && widget->testAttribute(Qt::WA_InputMethodEnabled);
}

void SetWorking(QWidget* window, bool isWorking) {
    window->setProperty(working, isWorking);
}

bool IsWorking(const QWidget* window) {
    return window->property(working).toBool();
}

void WatchTyping() {
    qApp->installEventFilter(new TypingWatch(qApp));
}

void WaitForTyping() {
    if (!isTyping()) return;
    // A nested loop keeps events flowing, without which the filter would see no further keys.
    QEventLoop wait;
    QTimer look;
    QObject::connect(&look, &QTimer::timeout, &wait, [&wait] {
        if (!isTyping()) wait.quit();
    });
    // Looks every 150 ms, so the wait ends shortly after 1500 ms without a key, or sooner when the
    // clock is invalidated.
    look.start(restMs / 10);
    wait.exec();
}
