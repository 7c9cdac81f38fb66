/*
 * Ties the reporting of forgotten background failures and the typing watch to the application
 * object, and stops exceptions from event handlers.
 */
#include "ui/Application.h"

#include "core/Background.h"
#include "ui/Busy.h"
#include "ui/MessageDialog.h"

TApplication::TApplication(int& argc, char** argv) : QApplication(argc, argv) {
    TellForgottenFailures(ShowWorkFailure);
    WatchTyping();
}

TApplication::~TApplication() {
    TellForgottenFailures({});
}

bool TApplication::notify(QObject* receiver, QEvent* event) {
    // Read before, since the receiver may delete itself.
    const char* source = receiver->metaObject()->className();
    try {
        return QApplication::notify(receiver, event);
    } catch (...) {
        // An exception must not travel on through Qt's event loop, so it ends here.
        TellForgottenFailure(LogCaught(source));
        return false;
    }
}
