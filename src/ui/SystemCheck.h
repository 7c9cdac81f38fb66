#pragma once

class TNyInfo;

/// Checks at the program's start whether this workstation can show images and the installation is complete.
/// Each failure is shown to the user, who may go on with a small screen or few colours.
class TSystemCheck {
public:
    /// False when the program has to end. The user has then been told why.
    static bool Complies(const TNyInfo& info);
};
