#pragma once

#include <QObject>
#include <functional>

#include "browser/BrowserParts.h"
#include "browser/OpeningQueue.h"
#include "browser/calls/MammographyProgram.h"
#include "database/StudyInfo.h"

/// Opens the ticked studies in the viewer's window or in the mammography program. Whatever waits for a
/// retrieve or a take-over opens only while nobody has opened something else.
class StudyOpening : public QObject {
    Q_OBJECT
public:
    explicit StudyOpening(const BrowserParts& parts, QObject* parent = nullptr);

    /// Opens what is ticked and unticks it. `append` adds to the studies in the viewer, when it shows any.
    void ViewerButtonClick(bool append);
    /// Opens what is ticked in the program that is not the default: the mammography program or the viewer.
    void OpenWithSecViewer();
    bool HasSecondViewer() const { return m_mammography.IsConnected(); }

    /// Call before anything is opened. Studies that an earlier call or click wanted are then not opened any
    /// more.
    void BeginOpening();
    /// Changes with each BeginOpening.
    int Number() const { return FOpeningNumber; }
    /// The calls of other programs that wait while the reader is busy.
    OpeningQueue& Queue() { return m_queue; }
    /// The study that was opened last. The commands for the next and the previous study start from it.
    QString LastOpened() const { return FFirstSelected; }
    void ForgetLastOpened() { FFirstSelected.clear(); }

private:
    struct Way {
        bool append, inMammography;
        int number;  ///< the opening is wanted as long as Number() is the same
        /// Whether the viewer's present studies are closed.
        bool Replaces() const { return !append && !inMammography; }
    };
    void Open(bool append, bool inMammography);
    void ConfirmTransferSyntaxes();
    void OpenLocal(const TArrStudyInfo& studies, const Way& way);
    void OpenFromFolder(const TArrStudyInfo& studies, const Way& way);
    void OpenFromNetwork(const TArrStudyInfo& studies, const Way& way);
    void FetchAndShow(const TArrStudyInfo& studies, const Way& way);
    void Show(TArrStudyInfo studies, const Way& way);
    void WhenStillWanted(const Way& way, const TArrStudyInfo& studies, const std::function<void()>& open);

    const BrowserParts& m_parts;
    OpeningQueue m_queue;
    MammographyProgram m_mammography;
    QString FFirstSelected;
    int FOpeningNumber = 0;
};
