#pragma once

#include <QApplication>

/// The application object of the programs with windows. When the handler of a key, click or timer throws, the
/// failure is logged and shown, and the program goes on. So are failures of background work that no caller
/// has reported.
class TApplication : public QApplication {
public:
    TApplication(int& argc, char** argv);
    ~TApplication() override;

    bool notify(QObject* receiver, QEvent* event) override;
};
