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
    /// The text that is sent to the viewer. U+007F ends each parameter, and a blank comes first. Empty
    /// without parameters.
    static QString BuildForwardedParameters(const QStringList& parameters);

    /// Sends the parameters to the running viewer, which may still be starting. Brings its window to the
    /// front when it has opened what was asked for. With the parameter "i" this function does not wait for
    /// the viewer's work. False when no viewer took the parameters in time; `error` then says so.
    static bool HandleCommandLineParameters(const QStringList& parameters, QString* error,
                                            int waitForViewerMs = 30000);

    /// Brings this window of the running viewer to the front. False when the window does not exist or is
    /// hidden.
    static bool BringBrowserToForeground();
    static bool BringViewerToForeground();
    static bool BringImportToForeground();
    /// Brings the browser to the front unless the settings file says otherwise.
    static void ActivateRunningInstance(const QString& iniFilePath);

    /// The viewer's program file.
    static QString GetApplicationPath();

    /// Whether the only parameter is "--help" or the like. The answer is the text `Usage`, which has a line
    /// for each parameter.
    static bool AsksForHelp(const QStringList& parameters);
    static const char Usage[];

    /// Whether one of the parameters is this switch, with "/" or "-", in any case.
    static bool HasSwitch(const QStringList& parameters, const QString& name);
};
