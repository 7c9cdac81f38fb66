/*
 * Searches the folders for what a change would leave behind, and returns true without a question
 * when it finds nothing. For another image box there are two separate checks, first the waiting
 * copies and then the studies, and a "No" to either ends the matter. AcceptEmptyFolders also
 * changes something: after "Yes" the missing folders are forgotten.
 */
#include "serveradmin/steward/Consequences.h"

#include <QDirIterator>

#include "platform/OutsideNames.h"
#include "platform/StorageFolders.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Any answer but "Yes" counts as a refusal.
bool accept(QWidget* owner, const QString& text, const QString& details) {
    return ShowMessage(owner, {.text = text,
                               .details = details,
                               .type = QMessageBox::Warning,
                               .buttons = QMessageBox::Yes | QMessageBox::No}) == QMessageBox::Yes;
}

// Counts the folders directly in `former` that are named by a valid UID and have no folder of the
// same name in `now`. With 1.2.3, 1.2.4 and "temp" in the former one and 1.2.4 in the new one, the
// result is 1. Only names are compared, so a half-copied study counts as present. A former folder
// that does not exist gives 0.
int studiesLeftBehind(const QString& former, const QString& now) {
    int count = 0;
    for (QDirIterator entries(former, QDir::Dirs | QDir::NoDotAndDotDot); entries.hasNext();) {
        entries.next();
        const QString study = entries.fileName();
        count += OutsideNames::isValidUID(study.toStdString()) && !QFileInfo(now + '/' + study).isDir();
    }
    return count;
}

bool hasWaitingCopies(const QString& imageBox) {
    // One file at any depth is enough, and the search ends at the first.
    return QDirIterator(imageBox + "/.forwarding", QDir::Files, QDirIterator::Subdirectories).hasNext();
}

}  // namespace

bool Consequences::AcceptOtherImageBox(QWidget* owner, const QString& former, const QString& now) {
    if (former == now) return true;
    if (hasWaitingCopies(former) && !hasWaitingCopies(now) &&
        !accept(
            owner,
            TNyLocalize::Localize("StewardCopiesStay",
                                  "Images in the present imagebox are still waiting to be forwarded. They "
                                  "will not be sent while the server uses another one. Use the new folder?"),
            former + '\n' + now))
        return false;
    const int count = studiesLeftBehind(former, now);
    if (count == 0) return true;
    return accept(
        owner,
        FillPlaceholders(TNyLocalize::Localize(
                             "StewardStudiesStay",
                             "Studies in the present imagebox that the new one lacks: %s. They will open "
                             "again only when the content of the present folder has been copied into the "
                             "new one, while the server and every Tessaro are closed. Use the new folder?"),
                         {QString::number(count)}),
        former + '\n' + now);
}

bool Consequences::AcceptEmptyFolders(QWidget* owner, const QStringList& folders) {
    QStringList missing;
    // The image box and the database may lie in one folder, which is then listed only once.
    for (const QString& folder : folders)
        if (StorageFolders::isMissing(folder) && !missing.contains(folder)) missing << folder;
    if (missing.isEmpty()) return true;
    if (!accept(
            owner,
            TNyLocalize::Localize("StewardFolderMissing",
                                  "The folder is not the one that was used before. Its disc or share may not "
                                  "be connected. Begin with an empty folder?"),
            missing.join('\n')))
        return false;
    // Reached only after "Yes". A refusal leaves the record of the folders as it was.
    for (const QString& folder : std::as_const(missing)) StorageFolders::forget(folder);
    return true;
}
