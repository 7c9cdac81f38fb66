/*
 * Builds four message dialogs by passing MakeMessageDialog a description and no parent. Fields
 * left out of a description keep the defaults of its type, so each page names just what it wants
 * to show.
 */
#include "Gallery.h"
#include "ui/MessageDialog.h"

static const GalleryPage warning("message-warning", [] {
    return MakeMessageDialog(
        nullptr, {.text = "Do you really want to delete the selected data from the local database?",
                  .details = "Lindqvist, Maren\n2 studies\n1 of the selected studies are locked.",
                  .type = QMessageBox::Warning,
                  .buttons = QMessageBox::Yes | QMessageBox::No});
});

// Each failed study takes two lines, the study and then the archive with its reason, and an empty
// line parts the entries. No buttons are named, so the default ones apply.
static const GalleryPage error("message-error", [] {
    return MakeMessageDialog(
        nullptr, {.text = "Not everything could be retrieved:",
                  .details = "Horvat, Ivana: MR Right knee, 14/05/2025\n"
                             "Night archive (NIGHTSTORE, 10.20.4.12:104): Called AE title not recognized\n\n"
                             "Keller, Ruth: CT Pelvis, 14/05/2025\n"
                             "Harbour Clinic (HARBOUR, 10.31.0.20:11112): No answer within 300 s",
                  .type = QMessageBox::Critical});
});

static const GalleryPage list("message-list", [] {
    QStringList studies;
    // Forty numbered lines make the details long enough to show how the dialog copes with a long
    // list. The join adds no line break after the last one.
    for (int i = 1; i <= 40; ++i) studies << QStringLiteral("Keller, Ruth: CT Pelvis %1, 14/05/2025").arg(i);
    return MakeMessageDialog(nullptr, {.text = "These studies could not be deleted:",
                                       .details = studies.join('\n'),
                                       .type = QMessageBox::Warning});
});

// The three captions replace the standard texts of the three buttons and are listed in the same
// order: yes, no, cancel.
static const GalleryPage question("message-question", [] {
    return MakeMessageDialog(nullptr,
                             {.text = "The report has been changed.",
                              .type = QMessageBox::Question,
                              .buttons = QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel,
                              .defaultButton = QMessageBox::Yes,
                              .captions = {"Save the report", "Discard the changes", "Go on writing"}});
});
