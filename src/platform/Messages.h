#pragma once

#include <QChar>

/// Mailbox classes, message numbers, pipe and lock names by which the programs of the suite find each other.
namespace Messages {

// Mailbox classes, and who opens them.
inline constexpr char studyBrowser[] = "TStudyBrowserForm";    ///< viewer: new studies, bring to front
inline constexpr char viewerForm[] = "TViewerForm";            ///< viewer: bring to front
inline constexpr char risInterface[] = "TOrvHisRisInterface";  ///< viewer: command lines, calls of a RIS
inline constexpr char risNotification[] =
    "TOrvRISInterfaceDLL";                                  ///< outside RIS interface: notices of the viewer
inline constexpr char importForm[] = "Tessaro-Import2Dcm";  ///< viewer's import window: answers of Brisk
inline constexpr char scanner[] = "Tessaro-BriskWM";        ///< Brisk
inline constexpr char dictation[] = "Tessaro-MurmelWM";     ///< Murmel

// Message numbers. Texts travel as UTF-16 bytes, their length in units as first integer.
inline constexpr quint32 copyData = 74;  ///< a record of the RIS interface
/// A command line for the running viewer. The answer is callHasOpened when the viewer shows the studies now.
/// After any other answer the viewer comes to the front by itself.
inline constexpr quint32 commandLine = 1125;
inline constexpr int callHasOpened = 1;
inline constexpr quint32 imageReceived = 1126;    ///< calling AE title of a received image
inline constexpr quint32 startComplete = 1324;    ///< end of the viewer's start-up, to itself
inline constexpr quint32 studyRegistered = 1627;  ///< JSON list of images by their UIDs; empty: refresh
inline constexpr quint32 scan = 1725;
inline constexpr quint32 selectSource = 1726;
inline constexpr quint32 scanToFile = 1727;
inline constexpr quint32 scanError = 1734;
inline constexpr quint32 scanFileWritten = 1735;
inline constexpr quint32 scanDone = 1736;
inline constexpr quint32 dictate = 1825;
inline constexpr quint32 bringToFront = 1999;  ///< answered with 1 by a visible window, else 0

// Relay starts the viewer with a call in this environment variable; callSeparator divides its words.
inline constexpr char callVariable[] = "TESSARO_CALL";
inline constexpr QChar callSeparator{0x1F};

// Pipes, each served by the program named.
inline constexpr char scannerPipe[] = "ViewTwainScannerPipe";  ///< Brisk
inline constexpr char dictationPipe[] = "ViewVoicePipe";       ///< Murmel
inline constexpr char statusPipe[] = "Quorin";                 ///< Quorin: messages of statusPipeSize bytes
inline constexpr char robotPipe[] = "RobotPipe";               ///< the disc robot's service
inline constexpr int statusPipeSize = 520;

// Locks.
inline constexpr char viewerLock[] = "Tessaro";     ///< one for each user: the running viewer
inline constexpr char setupLock[] = "Setup";        ///< while an installation is prepared
inline constexpr char settingsLock[] = "Settings";  ///< while a settings file is changed
// Held by Steward. Meanwhile no other program starts the server.
inline constexpr char stewardLock[] = "ADMINTOOL-4E8065EF-4AF6-402d-8B1D-4C6F73A20A1D";

}  // namespace Messages
