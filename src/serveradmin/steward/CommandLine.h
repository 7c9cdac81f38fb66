#pragma once

#include <QStringList>
#include <optional>

/// The actions of Steward that open no window. They need neither an application object nor a display.
class CommandLine {
public:
    /// Carries out the first action that the arguments ask for with all its values, and returns the exit
    /// code. Empty when they ask for none, so that the window opens. `arguments` is without the program's
    /// name.
    static std::optional<int> HandleCommandLine(const QStringList& arguments);

    static void ShowUsage();
};
