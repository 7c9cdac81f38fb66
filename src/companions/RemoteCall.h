#pragma once

#include <QString>
#include <QStringList>

/// Hands a command line to the running viewer. Used by Relay, and by a viewer that is started while another
/// one runs. Parameters come without the program's name.
class TRemoteCall {
public:
    /// The parameters as the viewer is to read them: without Relay's own switches ("/background", "/debug",
    /// with "/" or "-", in any case), "%20" as a blank, and file names complete, since the viewer has another
    /// current folder.
    static QStringList ForwardedParameters(const QStringList& parameters);
    /// The text that travels: U+007F ends each parameter, and a blank stands in front. Empty without
    /// parameters.
    static QString BuildForwardedParameters(const QStringList& parameters);

    /// Sends the parameters to the running viewer, which may still be starting, and brings its window to the
    /// front when it has opened what was asked for. With the switch "i" among them nobody waits for the
    /// viewer's work. False when no viewer took them within the time; `error` then says so.
    static bool HandleCommandLineParameters(const QStringList& parameters, QString* error,
                                            int waitForViewerMs = 30000);

    /// False when there is no such window, or it is hidden.
    static bool BringBrowserToForeground();
    static bool BringViewerToForeground();
    static bool BringImportToForeground();
    /// Brings the browser to the front unless the settings file says otherwise.
    static void ActivateRunningInstance(const QString& iniFilePath);

    /// The viewer's program file.
    static QString GetApplicationPath();

    /// Whether the only parameter is "--help" or the like. Usage is the answer, with a line for each
    /// parameter.
    static bool AsksForHelp(const QStringList& parameters);
    static const char Usage[];

    /// Whether one of the parameters is this switch, with "/" or "-", in any case.
    static bool HasSwitch(const QStringList& parameters, const QString& name);
};
