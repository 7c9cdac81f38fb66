/*
 * Writes a block of lines to the logger: a title between two rules, the program and its system, a
 * line for each file whose version can be read, and the monitors last. The configuration and the
 * QGuiApplication must exist before the call, as both are read here.
 */
#include "browser/dialogs/SessionHeader.h"

#include <QFileInfo>
#include <QGuiApplication>
#include <QScreen>
#include <QSysInfo>

#include "core/Config.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "platform/Module.h"
#include "platform/Program.h"

namespace {

// Numbers the screens from 1 in Qt's order. A second screen of 1920x1080 to the right of an equal
// one reads "[2: 1920x1080 (1920,0)]".
QString monitors() {
    QString text = "Monitors ";
    int number = 0;
    for (const QScreen* screen : QGuiApplication::screens()) {
        const QRect area = screen->geometry();
        text += QString("[%1: %2x%3 (%4,%5)]")
                    .arg(++number)
                    .arg(area.width())
                    .arg(area.height())
                    .arg(area.x())
                    .arg(area.y());
    }
    return text;
}

}  // namespace

void LogSessionHeader() {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    const auto log = [](const QString& line) { TLogger::getInstance()->Log(LOG_BASIC, line); };
    const QString rule(52, '=');
    log(rule);
    log("Session started");
    log(rule);
    log(info.GetApplicationName() + " " + info.GetApplicationVersion() + ", " +
        QSysInfo::prettyProductName());
    QStringList files{Program::find("Quorin")};
    for (const char* module : {"tolvane.dll", "Wendrel.dll", "halvex.dll", "BrevanInterface.dll",
                               "Fennick.dll", "Perrin.dll", "capture.dll"})
        files << Module::find(module);
    for (const QString& file : std::as_const(files)) {
        // A file that was not found has an empty path and gets no line, just like one without a
        // version.
        const QString version = file.isEmpty() ? QString() : GetFileVersionString(file, 4);
        if (!version.isEmpty()) log(QFileInfo(file).fileName() + " version is " + version);
    }
    log(monitors());
}
