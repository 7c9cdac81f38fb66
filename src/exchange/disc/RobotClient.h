#pragma once

#include <QString>

/// Hands projects to the disc-publishing robot through the module Perrin. Each call may wait for the robot
/// without limit: for a worker.
class RobotClient {
public:
    enum class Result { Done, NoModule, NotReached };
    struct Answer {
        Result result = Result::Done;
        QString reason{};  ///< why the call failed
    };

    static Answer CheckConnection(const QString& address);
    /// Orders the robot at `address` to burn a project. It must reach the folder under the same path.
    static Answer Burn(const QString& address, const QString& projectFolder);
};
