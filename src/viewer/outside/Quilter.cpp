/*
 * Runs a separate program on the ticked files and takes its result into the local database. Export
 * clears the way for the output file and starts the program; Ended receives the outcome, moves the
 * picture into the store and refreshes the study. Both sides find the picture under one fixed
 * path, so only one export may run at a time, which m_isRunning tells the menu.
 */
#include "viewer/outside/Quilter.h"

#include <QFile>

#include "core/Config.h"
#include "core/Error.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "database/NewObjects.h"
#include "platform/MachineSettings.h"
#include "platform/Program.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/StudyModel.h"
#include "viewer/outside/ChosenFiles.h"

namespace {

QString program() {
    return Program::find(MachineSettings::outsideProgram(
        "Quilter", TConfig::GetInstance()->GetInfo()->GetCustomSettings()->QuilterPath));
}

QString joinedPicture() {
    return TConfig::GetInstance()->GetInfo()->SpoolerDir() + "quilter.dcm";
}

void log(const QString& text) {
    TLogger::getInstance()->Log(LOG_DEBUG, "Plugin Manager", text);
}

}  // namespace

bool Quilter::IsInstalled() {
    return !program().isEmpty();
}

void Quilter::Export() {
    log("Starting Quilter.");
    const ChosenFiles chosen = TickedFiles(m_parts);
    if (chosen.files.isEmpty()) {
        log("No images selected. Aborting Quilter export.");
        ShowMessage(&m_parts.window, {.text = TNyLocalize::Localize(
                                          "QuilterNoImages",
                                          "There are no images selected. Quilter execution is terminated.")});
        return;
    }
    const QString folder = TConfig::GetInstance()->GetInfo()->SpoolerDir(), picture = joinedPicture();
    if (!CreateDirectoryLogged(folder)) return Fail("Could not create " + folder);
    // An old picture is deleted first. Otherwise the last patient's picture would be stored again when the
    // program makes none.
    if (QFile::exists(picture) && !QFile::remove(picture)) return Fail("Could not delete " + picture);
    // Set only after all checks have passed, so that an early return does not leave the menu entry
    // disabled.
    m_isRunning = true;
    // The study is captured now, because the ticked images may have changed by the time the
    // program ends.
    RunProgram(this, program(), QStringList("-out=" + picture) + chosen.files,
               [this, study = chosen.studyUid](const QString& problem) { Ended(study, problem); });
}

void Quilter::Ended(const QString& studyUid, const QString& problem) {
    // Comes before every return, so that a failed run can be repeated.
    m_isRunning = false;
    if (!problem.isEmpty()) return Fail(problem);
    const QString picture = joinedPicture();
    if (!QFile::exists(picture)) return log("Quilter finished, but no output file found.");
    // QFile::rename does not overwrite an existing file but returns false, which becomes an
    // exception here.
    const auto take = [picture](const QString& file) {
        if (!QFile::rename(picture, file)) throw Error(picture + " cannot be moved to " + file);
    };
    StoreNewObject(this, take, [this, studyUid](const StoredObject& stored) {
        if (!stored) return Fail(ReasonOrLog(stored.problem));
        log("Quilter finished. Output file imported into local database.");
        // The index is looked up only now, since the list of studies may have changed during the
        // run.
        m_parts.studies.Refresh(m_parts.studies.IndexOf(studyUid));
    });
}

void Quilter::Fail(const QString& reason) const {
    TLogger::getInstance()->LogError(reason, "Plugin Manager");
    ShowMessage(&m_parts.window,
                {.text = TNyLocalize::Localize("QuilterFailed", "Quilter could not join the images."),
                 .details = reason,
                 .type = QMessageBox::Critical});
}
