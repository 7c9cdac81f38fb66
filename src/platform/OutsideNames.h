#pragma once

#include <QString>
#include <string>
#include <string_view>

/// The one check of names that come from outside (objects, archives, mails, discs) before they become part of
/// a path. What passes here names an entry of the folder that it is put behind, and nothing else.
class OutsideNames {
public:
    /// Whether the text is 5 to 64 digits and dots, with a dot that is neither first nor last.
    static bool isValidUID(std::string_view uid);
    static bool isValidUID(const QString& uid);
    static bool isValidUID(const char* uid) { return isValidUID(std::string_view(uid)); }

    /// The text as root of new UIDs, without a final dot. Empty when it is no valid root, or leaves no room
    /// for the numbers behind it.
    static std::string uidRoot(std::string_view text);

    /// Whether the name is one plain component: not empty, no separator, no control character, not dots
    /// alone, at most 255 bytes.
    static bool isPlainName(const QString& name);
    static bool isPlainName(std::string_view name);
    static bool isPlainName(const char* name) { return isPlainName(std::string_view(name)); }

    /// The name changed as little as needed to be plain: refused characters become "_".
    static QString plainName(const QString& name);

    /// True when `path`, links and ".." resolved as far as it exists, lies below `folder`.
    static bool isBelow(const QString& path, const QString& folder);
};
