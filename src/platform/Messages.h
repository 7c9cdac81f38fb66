#pragma once

#include <QChar>

/// Mailbox classes, message numbers, pipe and lock names by which the programs of the suite find each other.
namespace Messages {

// Mailbox classes, and who opens them.
/// The viewer's mailbox for studyRegistered, and for bringToFront of the study browser.
inline constexpr char studyBrowser[] = "TStudyBrowserForm";
inline constexpr char viewerForm[] = "TViewerForm";  ///< viewer's mailbox for bringToFront
/// The viewer's mailbox for commandLine, imageReceived and the calls of a RIS.
inline constexpr char risInterface[] = "TOrvHisRisInterface";
inline constexpr char risNotification[] = "TOrvRISInterfaceDLL";  ///< a RIS interface's mailbox for notices
inline constexpr char importForm[] = "Tessaro-Import2Dcm";        ///< import window's mailbox for Brisk
inline constexpr char scanner[] = "Tessaro-BriskWM";              ///< mailbox of the scan program Brisk
inline constexpr char dictation[] = "Tessaro-MurmelWM";           ///< mailbox of the dictation program Murmel

// Message numbers. Texts travel as UTF-16 bytes, their length in units as first integer.
inline constexpr quint32 copyData = 74;  ///< a record of the RIS interface
/// A command line for the running viewer. The answer is callHasOpened when the viewer shows the studies now.
/// After any other answer the viewer comes to the front by itself.
inline constexpr quint32 commandLine = 1125;
inline constexpr int callHasOpened = 1;
inline constexpr quint32 imageReceived = 1126;    ///< calling AE title of a received image
inline constexpr quint32 startComplete = 1324;    ///< the viewer tells itself that it has started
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
inline constexpr char scannerPipe[] = "ViewTwainScannerPipe";  ///< served by the scan program Brisk
inline constexpr char dictationPipe[] = "ViewVoicePipe";       ///< served by the dictation program Murmel
inline constexpr char statusPipe[] = "Quorin";                 ///< served by Quorin; see statusPipeSize
inline constexpr char robotPipe[] = "RobotPipe";               ///< served by the disc robot
inline constexpr int statusPipeSize = 520;

// Locks.
inline constexpr char viewerLock[] = "Tessaro";     ///< one for each user: the running viewer
inline constexpr char setupLock[] = "Setup";        ///< while an installation is prepared
inline constexpr char settingsLock[] = "Settings";  ///< while a settings file is changed
// Held by Steward. Meanwhile no other program starts the server.
inline constexpr char stewardLock[] = "ADMINTOOL-4E8065EF-4AF6-402d-8B1D-4C6F73A20A1D";

}  // namespace Messages
