/*
 * Maps each file path to its study and target node until the object is sent or forgotten. Add
 * settles the node at once; Send groups the files by node and removes those that were taken.
 * CheckAddedFiles filters the map, asks, and leaves it empty whichever way it returns.
 */
#include "viewer/CreatedObjects.h"

#include "core/Config.h"
#include "core/DicomSettings.h"
#include "database/Archive.h"
#include "database/CorrectionNotes.h"
#include "database/ReportedStudy.h"
#include "network/SendFiles.h"
#include "picture/StudyCaption.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/StudyModel.h"

CreatedObjects::CreatedObjects(TNyForm& window, StudyModel& studies) : m_window(window), m_studies(studies) {}

void CreatedObjects::Add(const QString& file, const QString& studyUid) {
    TStudyInfo study = m_studies.Study(m_studies.IndexOf(studyUid));
    study.StudyInstanceUID = studyUid;  // a closed study has no record there
    Add(file, study);
}

void CreatedObjects::Add(const QString& file, const TStudyInfo& study) {
    // A receiver that equals the study's server is kept without a look at the settings; another
    // one must be able to receive. With an empty node the object stays listed, but Send passes
    // over it and CheckAddedFiles forgets it.
    QString node = ReportedStudy::Receiver(study);
    // The node that the study was fetched from may have been removed from the settings since.
    if (node != study.Server && !TConfig::GetInstance()->GetInfo()->GetDicomSettings()->NodeCanReceive(node))
        node.clear();
    // Adding the same path again replaces its origin instead of listing the file twice.
    m_files.insert(file, {study.StudyInstanceUID, node});
}

void CreatedObjects::Send() {
    QMap<QString, QStringList> byNode;
    for (auto it = m_files.cbegin(); it != m_files.cend(); ++it)
        if (!it->node.isEmpty()) byNode[it->node].append(it.key());
    // One SendFiles call for each node. With two files for node A and one for B, a failure at B
    // leaves only B's file in the list.
    for (auto it = byNode.cbegin(); it != byNode.cend(); ++it) {
        if (!SendFiles(it.value(), it.key())) continue;
        // The loop runs over the copy in `byNode`, so removing from `m_files` does not disturb it.
        for (const QString& file : it.value()) m_files.remove(file);
    }
}

void CreatedObjects::CheckAddedFiles() {
    // With the alert switched off, the objects are forgotten without a question and without being
    // sent.
    if (TConfig::GetInstance()->GetInfo()->GetCustomSettings()->NoUserCreatedObjectsAlert)
        return m_files.clear();
    // Comes before the question, which would otherwise be asked about objects that have no
    // destination.
    m_files.removeIf([](const auto& file) { return file.value().node.isEmpty(); });
    keepForOthers();
    if (m_files.isEmpty()) return;
    const QString question = TNyLocalize::Localize(
        "SendCreatedObjects",
        "There are user-created DICOM objects. Do you want to send them to a remote destination?");
    const auto answer = ShowMessage(
        &m_window,
        {.text = question, .type = QMessageBox::Question, .buttons = QMessageBox::Yes | QMessageBox::No});
    if (answer == QMessageBox::Yes) Send();
    // Whatever Send has left in the map was not taken. This must precede the clearing, because
    // tellUnsent reads the nodes from the map.
    if (answer == QMessageBox::Yes && !m_files.isEmpty()) tellUnsent();
    m_files.clear();
}

// Keeps the objects of studies whose patient the device has corrected since, and tells the reader.
void CreatedObjects::keepForOthers() {
    QMap<QString, QString> others;  // captions by the study's UID
    // A study already found is not checked again for its further files, and gets one caption. A
    // study without an archive row is not held back.
    for (const Origin& origin : std::as_const(m_files))
        if (const auto row = Archive::Instance().Row(origin.studyUid);
            row && !others.contains(origin.studyUid) &&
            CorrectionNotes::Here().StoredAsOther(*row, origin.studyUid, true))
            others[origin.studyUid] = GetStudyTabCaption(*row);
    if (others.isEmpty()) return;
    // Removal waits until the loop over `m_files` has ended, and happens before CheckAddedFiles
    // can call Send.
    m_files.removeIf([&](const auto& file) { return others.contains(file.value().studyUid); });
    ShowMessage(&m_window,
                {.text = TNyLocalize::Localize("CreatedForOther",
                                               "These studies have reports or findings that name another "
                                               "patient. They were not sent. Send the study from the study "
                                               "list to rename them first."),
                 .details = others.values().join('\n'),
                 .type = QMessageBox::Warning});
}

// Names the nodes that are no longer in the settings, so that their objects were not sent. The objects stay
// in the database.
void CreatedObjects::tellUnsent() {
    QStringList nodes;
    for (const Origin& origin : std::as_const(m_files))
        if (!nodes.contains(origin.node)) nodes << origin.node;
    ShowMessage(&m_window, {.text = TNyLocalize::Localize("NodeIsGone",
                                                          "Objects were not sent: their node is not set up."),
                            .details = nodes.join('\n'),
                            .type = QMessageBox::Warning});
}
