#include "browser/dialogs/AdminTool.h"

#include "core/Logger.h"
#include "platform/InstanceLock.h"
#include "platform/Messages.h"
#include "platform/Program.h"

AdminTool::AdminTool(QObject* parent) : QObject(parent) {
    m_tmServerAdminTool.setInterval(500);
    connect(&m_tmServerAdminTool, &QTimer::timeout, this, &AdminTool::tmServerAdminToolTimer);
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
    m_tmServerAdminTool.start();
    return true;
}

// Notices the end of Steward. Its lock tells whether it runs, whoever has started it. When it has just begun,
// it does not hold the lock yet, so its process counts, too.
void AdminTool::tmServerAdminToolTimer() {
    if (InstanceLock::isTaken(Messages::stewardLock) || Program::running("Steward") != 0) return;
    m_tmServerAdminTool.stop();
    emit Ended();
}
