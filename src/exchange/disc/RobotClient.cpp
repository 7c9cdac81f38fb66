/*
 * Calls the robot's functions in Perrin.dll, which is loaded at run time. CheckConnection and Burn
 * each look up their function through find, call it and turn the outcome into an Answer, whose
 * default value means success.
 */
#include "exchange/disc/RobotClient.h"

#include "core/Logger.h"
#include "platform/Folders.h"
#include "platform/Module.h"
#include "robot/perrin_api.h"

namespace {

/// Finds an export of the robot's module, and sets the module's log folder. Null when either is missing.
template <class Function>
Function* find(Function*, const char* name) {
    Module module("Perrin.dll");
    if (!module.load()) {
        TLogger::getInstance()->LogError("Could not load " + module.errorString(), "Carrow");
        return nullptr;
    }
    const auto setLog = module.resolve<decltype(&::SetLogFileDirectory)>("SetLogFileDirectory");
    Function* function = module.resolve<Function*>(name);
    // The log function is required too: a module that lacks it is refused even when the wanted
    // function is there.
    if (!setLog || !function) {
        TLogger::getInstance()->LogError("Robot functions could not be found.", "Carrow");
        return nullptr;
    }
    setLog(Folders::logs().toStdU16String().c_str());
    return function;
}

// A code without a text of its own is given as its number, so it can still be told apart in the
// log.
QString reasonOf(int result) {
    switch (result) {
        case robotNoLogonServer:
            return "There are currently no logon servers available to service the logon request.";
        case robotNotReached:
            return "Could not open pipe.";
        case robotWriteFailed:
            return "Unable to send message";
        default:
            return QString::number(result);
    }
}

}  // namespace

RobotClient::Answer RobotClient::CheckConnection(const QString& address) {
    // The null pointer only carries the type from which the template deduces Function; it is not
    // called.
    const auto check = find(static_cast<decltype(&::CheckConnection)>(nullptr), "CheckConnection");
    if (!check) return {Result::NoModule};
    if (check(qUtf8Printable(address))) return {};
    // The check yields just yes or no, so each failure gets the text of robotNotReached.
    return {Result::NotReached, address + ": " + reasonOf(robotNotReached)};
}

RobotClient::Answer RobotClient::Burn(const QString& address, const QString& projectFolder) {
    const auto burn = find(static_cast<decltype(&::RobotBurn)>(nullptr), "RobotBurn");
    if (!burn) return {Result::NoModule};
    const int result = burn(qUtf8Printable(address), projectFolder.toStdU16String().c_str());
    if (result == robotSent) return {};
    TLogger::getInstance()->LogError("Starting Robot Client failed. Reason: " + reasonOf(result), "Carrow");
    return {Result::NotReached, address + ": " + reasonOf(result)};
}
