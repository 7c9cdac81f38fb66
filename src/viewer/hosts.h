#pragma once

#include <QStringList>
#include <functional>

struct TStudyInfo;

/// The interfaces through which the viewer's window uses the study browser and an information system. The
/// browser room implements both and sets them once, at start. Without them (tests, tools) the viewer works
/// alone.

/// The objects that the menu of targets sends.
enum class TransferKind { CheckedStudies = 0, CreatedObjects = 3, SelectedImages = 4 };

class IStudyBrowser {
public:
    virtual ~IStudyBrowser() = default;
    virtual bool DatabaseIsActive() const = 0;
    /// Updates in the list which studies are in the local database, and their other marks.
    virtual void UpdateLocalFlagOnStudyList() = 0;
    virtual void UncheckAllStudiesAndUpdateFlags() = 0;
    virtual void ClearFocusedStudy() = 0;
    /// Opens the next (+1) or previous (-1) study of the list in place of the open studies, unless the reader
    /// wants to keep these. False when the list has no such study.
    virtual bool OpenNeighbour(int step) = 0;
    /// Call before something of these studies is printed or reported. Calls `then`; but when reports or
    /// findings name another patient than their study does, the user is asked first, and can cancel.
    virtual void CompareNames(const QStringList& studyUids, const std::function<void()>& then) = 0;
    virtual void ShowTransferPopup(TransferKind kind) = 0;  ///< at the mouse position
    virtual void ShowJobs() = 0;
    virtual void ShowManual() = 0;
    virtual QString ManualFile() const = 0;  ///< empty when there is none
    virtual void ShowAboutForm() = 0;
    virtual void BringToFront() = 0;
};

class IRisNotifier {
public:
    virtual ~IRisNotifier() = default;
    virtual void CallWindowControl(int code) = 0;  ///< 4: the viewer has closed; 6: it is about to open
    virtual void CallStudyOpen(const TStudyInfo& study) = 0;
};
