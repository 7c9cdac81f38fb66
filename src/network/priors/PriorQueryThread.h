#pragma once

#include <functional>
#include <memory>

#include "network/BackgroundRequest.h"
#include "network/priors/PriorConfig.h"

/// One search for the earlier studies of a patient, in the local database and in an archive. It finds them by
/// ID, and by birth date and similar name when that is wanted. The rules of a configuration divide them,
/// newest first. A study that is in both places is listed once.
///
/// The object works on a copy of the configuration. Deleting it ends the search without a call of
/// OnTerminate. UI thread.
class TPriorQueryThread : public TLoggableObject {
public:
    explicit TPriorQueryThread(const TPriorConfig& Configuration);
    ~TPriorQueryThread() override;

    /// Reads the local database at once and goes on beside the UI thread. `OnTerminate` is called later,
    /// once; it may delete this object.
    void Start(const std::function<void()>& OnTerminate);

    const TPriorConfig& Configuration() const;
    const TArrStudyInfo& GetRelevantStudies() const;
    const TArrStudyInfo& GetIrrelevantStudies() const;  ///< without the study on the screen
    /// Studies that are to be loaded without asking the reader, as the configuration says.
    const TArrStudyInfo& GetAutoDownloadStudies() const;
    /// Why studies are missing: "Night archive (NIGHTSTORE, 10.20.4.12:104): Connection refused". Empty when
    /// none is missing.
    QString Failure() const;

private:
    struct Search;

    std::shared_ptr<Search> m_search;  ///< used only by the worker while it runs
    BackgroundRequest m_request;
};
