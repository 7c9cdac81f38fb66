#pragma once

#include <QLocale>
#include <QString>

/// What a service writes into the system log, in the language of the system.
namespace ServiceEvents {

enum Event : quint32 {
    Started = 0x40000001,
    Installed = 0x40000002,
    Stopped = 0x40000003,
    Paused = 0x40000004,
    Continued = 0x40000005,
    ShutDown = 0x40000009,
    Notice = 0x40000010,
    CannotConnect = 0xC0000006,
    CannotOpen = 0xC0000007,
    CannotDelete = 0xC0000008,
    CannotStart = 0xC000000A,
    CannotStop = 0xC000000B,
    CannotContinue = 0xC000000C,
    CannotPause = 0xC000000D,
    CannotWait = 0xC000000E,
    CannotQuery = 0xC000000F
};

/// The event's text with the insertion in its place. English for languages without texts of their own.
QString text(quint32 event, const QString& insertion,
             QLocale::Language language = QLocale::system().language());

}  // namespace ServiceEvents
