#include "browser/dialogs/AdminTool.h"

#include "core/Logger.h"
#include "platform/InstanceLock.h"
#include "platform/Messages.h"
#include "platform/Program.h"

AdminTool::AdminTool(QObject* parent) : QObject(parent) {
    tmServerAdminTool.setInterval(500);
    connect(&tmServerAdminTool, &QTimer::timeout, this, &AdminTool::tmServerAdminToolTimer);
}

bool AdminTool::IsInstalled() {
    return !Program::find("Steward").isEmpty();
}

bool AdminTool::Start() {
    QString error;
    if (Program::start("Steward", {}, &error) == 0) {
        TLogger::getInstance()->LogError(error, "Steward");
        return false;
    }
    m_wasSeen = false;
    m_sinceStart.start();
    tmServerAdminTool.start();
    return true;
}

// Its lock tells whether it runs, whoever has started it. It needs a moment to take it.
void AdminTool::tmServerAdminToolTimer() {
    constexpr int longestStart = 10000;
    const bool runs = InstanceLock::isTaken(Messages::stewardLock);
    m_wasSeen = m_wasSeen || runs;
    if (runs || (!m_wasSeen && m_sinceStart.elapsed() < longestStart)) return;
    tmServerAdminTool.stop();
    emit Ended();
}
