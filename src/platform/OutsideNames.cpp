/*
 * Checks or repairs names before they become part of a path, and tells whether one path lies below
 * another. isPlainName() and plainName() share isRefused(), so both agree on separators and
 * control characters. uidRoot() adds stricter rules to isValidUID(). Only isBelow() looks at the
 * disk, through resolved().
 */
#include "platform/OutsideNames.h"

#include <QDir>
#include <QFileInfo>
#include <algorithm>

namespace {

constexpr size_t longestName = 255;
constexpr size_t longestRoot = 40;
constexpr QStringView refused = u"/\\:*?\"<>|";

bool isRefused(char32_t unit) {
    return unit < 0x20 || unit == 0x7F || unit == '/' || unit == '\\';
}

// The path with links and ".." resolved as far as it exists; the rest is added as it stands.
QString resolved(const QString& path) {
    QFileInfo existing(QDir::cleanPath(QFileInfo(path).absoluteFilePath()));
    QString rest;
    // canonicalFilePath() is empty for a missing entry, so this climbs to the first one that
    // exists. With only /a present, /a/b/c collects "/c", then "/b/c", behind the resolved /a.
    while (!existing.exists() && !existing.isRoot()) {
        rest = '/' + existing.fileName() + rest;
        existing.setFile(existing.path());
    }
    return existing.canonicalFilePath() + rest;
}

}  // namespace

bool OutsideNames::isValidUID(std::string_view uid) {
    if (uid.size() < 5 || uid.size() > 64) return false;
    const size_t dot = uid.find('.');
    if (dot == std::string_view::npos || dot == 0 || uid.back() == '.') return false;
    return std::all_of(uid.begin(), uid.end(), [](char c) { return (c >= '0' && c <= '9') || c == '.'; });
}

bool OutsideNames::isValidUID(const QString& uid) {
    return isValidUID(std::string_view(uid.toStdString()));
}

std::string OutsideNames::uidRoot(std::string_view text) {
    while (text.ends_with('.')) text.remove_suffix(1);
    // A root of at most 40 characters leaves 24 of the 64 for the numbers behind it. Doubled dots
    // are refused here, though isValidUID() lets them pass.
    const bool isRoot =
        isValidUID(text) && text.size() <= longestRoot && text.find("..") == std::string_view::npos;
    return std::string(isRoot ? text : std::string_view());
}

bool OutsideNames::isPlainName(std::string_view name) {
    if (name.empty() || name.size() > longestName) return false;
    if (name.find_first_not_of('.') == std::string_view::npos) return false;
    return std::none_of(name.begin(), name.end(),
                        [](char c) { return isRefused(static_cast<unsigned char>(c)); });
}

bool OutsideNames::isPlainName(const QString& name) {
    return isPlainName(std::string_view(name.toStdString()));
}

// Replaces more than isPlainName() refuses, such as ":" and "*". The limit counts UTF-8 bytes, but
// whole units are cut: 200 times "ä" is 400 bytes and shrinks to 127 letters.
QString OutsideNames::plainName(const QString& name) {
    QString plain = name;
    for (QChar& c : plain)
        if (isRefused(c.unicode()) || refused.contains(c)) c = '_';
    while (plain.toUtf8().size() > qsizetype(longestName)) plain.chop(1);
    const bool onlyDots = std::all_of(plain.begin(), plain.end(), [](QChar c) { return c == '.'; });
    // An empty name becomes "_" and ".." becomes "__".
    return onlyDots ? QString(std::max<qsizetype>(plain.size(), 1), '_') : plain;
}

bool OutsideNames::isBelow(const QString& path, const QString& folder) {
    const QString parent = resolved(folder);
    // The added slash keeps /data/ab from counting as below /data/a.
    return resolved(path).startsWith(parent.endsWith('/') ? parent : parent + '/');
}
