#pragma once

#include <chrono>
#include <condition_variable>
#include <future>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <thread>
#include <vector>

#include "platform/Module.h"
#include "registration/wendrel_api.h"

class DcmItem;

namespace Server {

/// The viewer's study database, through the registration module. A thread of its own enters all waiting
/// objects in one transaction, and settles what an earlier run has left.
class DcmDatabase {
public:
    /// Throws std::runtime_error when the module or its export is missing.
    DcmDatabase(const std::string& databaseFolder, const std::string& imageBox);
    /// Enters the objects that still wait.
    ~DcmDatabase();

    /// Waits until all files of an earlier run have their rows, but no longer than `time`.
    void WaitUntilSettled(std::chrono::milliseconds time);
    /// Why nothing can be entered now; empty when it can.
    std::string GetProblem() const;

    /// Call before a file is moved to its place, and hold the result until the file's rows are entered.
    /// Throws std::runtime_error when the database or the image box cannot be used.
    using OnItsWay = std::shared_lock<std::shared_mutex>;
    OnItsWay Expect(const std::string& fileName, bool isReplacement);
    /// Gives a file without rows the corrections that were made to its study here. `isRefused`: another study
    /// has its series. Throws std::runtime_error when the database cannot be used.
    DcmCorrection Correct(const std::string& studyUid, const std::string& seriesUid,
                          const std::string& fileName, bool isRefused) const;
    /// Whether a stored file was changed on this computer, so that no received object may replace it.
    bool Keeps(const std::string& fileName) const;

    /// Enters a file that has been moved to its place.
    std::future<DcmEntry> RegisterFile(DcmItem* dataset, const std::string& fileName,
                                       const std::string& transferSyntaxUID,
                                       const std::string& callingAETitle, bool isReplacement);

private:
    struct Object;
    using Objects = std::vector<std::unique_ptr<Object>>;

    void checkIsOpen() const;
    void run();
    /// Reads from the settings the character set of objects that name none. Call under the lock.
    void followSettings();
    bool open(std::unique_lock<std::mutex>& lock);
    bool enter(std::unique_lock<std::mutex>& lock);
    bool secure();

    const std::u16string m_databaseFolder, m_imageBox;
    Module m_module;
    StudyRegistry* m_registry = nullptr;
    std::shared_mutex m_onTheirWay;  ///< held for each file from Expect until its rows are entered

    mutable std::mutex m_mutex;  ///< guards what follows
    std::condition_variable m_changed;
    Objects m_waiting;
    std::string m_problem = "The study database is not open yet.";
    bool m_hasFailed = false, m_isSettled = false, m_isEnding = false;
    std::thread m_thread;
};

}  // namespace Server
