#include "ui/Busy.h"

#include <QApplication>
#include <QThread>

namespace {

constexpr char working[] = "isWorking";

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
