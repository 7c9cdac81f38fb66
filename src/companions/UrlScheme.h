#pragma once

#include <QString>

/// Makes Relay the program that this user's desktop starts for links of the scheme "tessarocall:". Does
/// nothing in a trial installation, or when the desktop knows Relay already. A failure is logged.
void RegisterUrlScheme();

/// The text of the desktop entry that starts the program `relay` for links of the scheme "tessarocall:".
QString UrlSchemeEntry(const QString& relay);
