#pragma once

class TNyInfo;

/// At the program's start: whether this workstation can show images and the installation is complete. Each
/// failure is shown to the user, who may go on with a small screen or few colours.
class TSystemCheck {
public:
    /// False: the program ends without a further message.
    static bool Complies(const TNyInfo& info);
};
