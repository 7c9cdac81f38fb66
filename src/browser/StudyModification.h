#pragma once

#include <QPointer>

#include "browser/BrowserParts.h"
#include "database/StudyInfo.h"

class QWidget;
class TModifyDcmForm;
class TStudyBrowserForm;

/// Shows the window that corrects the ticked study or merges two, and updates the list afterwards. Lives as
/// long as the browser, since missing images may have to be fetched first.
class StudyModification {
public:
    explicit StudyModification(TStudyBrowserForm* browser) : m_browser(browser) {}

    void Modify();
    void Merge();
    /// Gives stored studies the patients whom `rows` of archives name. With rows of the local database only
    /// reports and other objects that were made here change. False when something stays as it is, since a
    /// study is in use for instance; the user has been told why. `clearsViewer`: closes all studies in the
    /// viewer first, since it is about to show others.
    bool RenameStored(const TArrStudyInfo& rows, bool clearsViewer);
    bool IsWorking() const;

private:
    void AskAndMerge(const TArrStudyInfo& studies);
    bool IsFree(const TArrStudyInfo& studies, QWidget* window, bool moves = false,
                const QString& ownUse = {}) const;
    bool HasFindingsSettled(const TArrStudyInfo& studies) const;
    void Show(TModifyDcmForm& form, const TArrStudyInfo& studies);
    void ShowResult(const QStringList& studies);

    TStudyBrowserForm* m_browser;
    QPointer<TModifyDcmForm> m_form;
};
