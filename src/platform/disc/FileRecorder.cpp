/*
 * Recorders are made here from folders, whose state lives in medium.ini alone. Nothing is cached:
 * each question reads the file again, so edits by hand take effect at once. Moving the tray
 * rewrites the file.
 */
#include "platform/disc/FileRecorder.h"

#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace disc {

namespace {

constexpr char firstFolderLetter = 'R';

/// The value of a line "Key=value" of medium.ini.
std::string valueOf(const std::string& file, const std::string& key) {
    // The first matching line wins, and a missing file or key gives an empty text. The count cuts
    // off trailing blanks: in "Tray=open " the last other character is at 8, and 8 - 4 leaves the
    // 4 letters of "open".
    std::ifstream lines(file);
    for (std::string line; std::getline(lines, line);)
        if (line.starts_with(key + "="))
            return line.substr(key.size() + 1, line.find_last_not_of("\r \t") - key.size());
    return {};
}

}  // namespace

std::vector<std::shared_ptr<Recorder>> FileRecorder::all() {
    std::vector<std::shared_ptr<Recorder>> recorders;
    const char* folders = std::getenv("TESSARO_RECORDERS");
    std::istringstream rest(folders ? folders : "");
    char letter = firstFolderLetter;
    for (std::string folder; std::getline(rest, folder, ':');) {
        std::error_code error;
        // A skipped name uses up no letter. The folders get R to Z, and from the tenth on none.
        if (!std::filesystem::is_directory(folder, error)) continue;
        recorders.push_back(std::make_shared<FileRecorder>(folder, letter <= 'Z' ? letter : '\0'));
        ++letter;
    }
    return recorders;
}

FileRecorder::Disc FileRecorder::disc() const {
    if (!hasDisc()) return {};
    return {int(std::strtol(valueOf(mediumFile(), "Profile").c_str(), nullptr, 16)),
            std::uint32_t(std::strtoul(valueOf(mediumFile(), "Sectors").c_str(), nullptr, 10))};
}

bool FileRecorder::isAccessible() const {
    return ::access(path().c_str(), W_OK) == 0;
}

Code FileRecorder::canWrite(bool& answer) const {
    answer = true;
    return succeeded;
}

bool FileRecorder::hasDisc() const {
    // Without a Tray line the tray counts as closed.
    return !valueOf(mediumFile(), "Profile").empty() && valueOf(mediumFile(), "Tray") != "open";
}

Code FileRecorder::moveTray(const std::string& to) {
    std::string text;
    {
        std::ifstream lines(mediumFile());
        for (std::string line; std::getline(lines, line);)
            if (!line.starts_with("Tray=")) text += line + "\n";
    }
    if (text.empty()) text = "[Medium]\n";
    // The new text goes to a second file that then replaces the old one, so a reader finds either
    // the old state or the new one, never half a file.
    const std::string temporary = mediumFile() + ".new";
    std::ofstream file(temporary);
    file << text << "Tray=" << to << "\n";
    // Closing writes out what is buffered, so a full disk shows in `file` before the rename.
    file.close();
    if (file && std::rename(temporary.c_str(), mediumFile().c_str()) == 0) return succeeded;
    return codeOfErrno(errno);
}

}  // namespace disc
