#include "browser/ScreenLoss.h"

#include <QCoreApplication>
#include <QThread>
#include <QtGlobal>
#include <utility>

namespace {

std::function<void()> atEnd;
QtMessageHandler usual = nullptr;

// Qt has no signal for it, but says so: "The X11 connection broke (error 1). Did the X11 server die?", and
// for Wayland likewise. Its next step is exit().
void look(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    if (usual) usual(type, context, text);
    if (!text.startsWith("The ") || !text.contains(" connection broke")) return;
    if (!qApp || QThread::currentThread() != qApp->thread()) return;
    if (const auto handler = std::exchange(atEnd, {})) handler();
}

}  // namespace

ScreenLoss::ScreenLoss(std::function<void()> handler) {
    atEnd = std::move(handler);
    usual = qInstallMessageHandler(look);
}

ScreenLoss::~ScreenLoss() {
    qInstallMessageHandler(usual);
    atEnd = {};
}
