#pragma once

#include <condition_variable>
#include <mutex>
#include <set>
#include <string>

/// The files that are being stored. Senders of the same object take turns: a sender that fails removes its
/// file, which must not be the one that another sender has just stored.
class FilesInWork {
public:
    /// Holds a file of this name for one sender. The constructor waits until nobody else works on it.
    class Claim {
    public:
        Claim(FilesInWork& files, const std::string& file) : m_files(files), m_file(file) {
            std::unique_lock lock(m_files.m_mutex);
            m_files.m_released.wait(lock, [this] { return m_files.m_names.insert(m_file).second; });
        }
        ~Claim() {
            {
                std::lock_guard lock(m_files.m_mutex);
                m_files.m_names.erase(m_file);
            }
            m_files.m_released.notify_all();
        }
        Claim(const Claim&) = delete;
        Claim& operator=(const Claim&) = delete;

    private:
        FilesInWork& m_files;
        const std::string m_file;
    };

private:
    std::mutex m_mutex;
    std::condition_variable m_released;
    std::set<std::string> m_names;
};
