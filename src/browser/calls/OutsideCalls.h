#pragma once

#include <QObject>

#include "browser/calls/RisInterface.h"
#include "database/SharedStudy.h"

class TStudyBrowserForm;

/// Carries out what other programs ask: command lines, practice systems, information systems.
class OutsideCalls : public QObject, public IRisTarget {
public:
    explicit OutsideCalls(TStudyBrowserForm* browser);

    CallEnd RemoteOpenStudy(const TCommandLineParser& parameters, bool append) override;
    CallEnd ImagesAsParameter(const QStringList& paths, bool append) override;
    CallEnd RefuseCall(const QString& reason, bool append) override;
    void OpenRisStudy(const TRisStudyRecord& record) override;
    void CloseSecondaryWindows() override;
    void CloseTopmostWindow() override;
    void BringBrowserToFront() override;
    void CloseProgram() override;
    void ExportSelectedImages(const QString& prefix) override;
    void ImageReceived(const QString& callingTitle) override;

private:
    /// The second half of RemoteOpenStudy. `patient` was read from the GDT file, which the next call may
    /// overwrite.
    CallEnd OpenStudyOf(const std::optional<TStudyInfo>& patient, const TCommandLineParser& parameters,
                        bool append);
    /// True when `call` comes later, as soon as the progress panel is free.
    bool Waits(const std::function<void()>& call);
    /// True when `call` comes later, as the reader is busy. `asked` names whose images are wanted.
    bool WaitsForReader(bool append, const std::function<QString()>& asked,
                        const std::function<void()>& call);
    void ShowKeys(const QString& patientID, const QString& accessionNumber, const QString& studyUID);
    /// Lists only the studies with these keys, also those that arrive later.
    void ListFound(const TStudyKeys& keys);
    /// Ticks only the studies `found` by `keys`, and lists them if needed. Returns their UIDs.
    QStringList TickFound(const TStudyKeys& keys, const SharedStudies& found);
    /// Opens what is ticked in the list.
    CallEnd OpenTicked(bool append);
    /// Ends a call that opens nothing. The list says why; without `append` the viewer is closed.
    CallEnd ShowList(CallEnd end, const QString& message, bool append);
    void TakeLayout(const TRisStudyRecord& record, const QStringList& studies);
    void OpenLocal(const TRisStudyRecord& record);
    void OpenFound(const TRisStudyRecord& record);  ///< opens what a search of archives has found

    TStudyBrowserForm* m_browser;
};
