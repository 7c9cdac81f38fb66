#pragma once

#include <QApplication>

/// The application object of the programs with windows. What a key, a click or a timer throws, and what
/// failed beside the windows and nobody has told, is logged and shown; the program goes on.
class TApplication : public QApplication {
public:
    TApplication(int& argc, char** argv);
    ~TApplication() override;

    bool notify(QObject* receiver, QEvent* event) override;
};
