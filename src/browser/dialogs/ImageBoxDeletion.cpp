#include "browser/dialogs/ImageBoxDeletion.h"

#include <QProgressBar>
#include <QShowEvent>
#include <QTimer>
#include <QVBoxLayout>

#include "database/Archive.h"
#include "dicom/PersonNames.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

ImageBoxDeletion::ImageBoxDeletion(QWidget* AOwner)
    : TNyCustomForm(AOwner), m_count(MakeLabel("note")), m_gauge(new QProgressBar) {
    setWindowTitle("Delete local imagebox");
    m_gauge->setTextVisible(false);
    m_gauge->setMinimumWidth(360);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(MakeLabel("", "Deleting...", "lbDeleting"));
    content->addWidget(m_gauge);
    content->addWidget(m_count);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
    for (const TStudyInfo& study : Archive::Instance().Find(TStudyInfo()))
        m_studies << study.StudyInstanceUID;
    m_gauge->setRange(0, int(m_studies.size()));
}

void ImageBoxDeletion::showEvent(QShowEvent* event) {
    TNyCustomForm::showEvent(event);
    if (!event->spontaneous()) QTimer::singleShot(0, this, &ImageBoxDeletion::DeleteNext);
}

void ImageBoxDeletion::DeleteNext() {
    if (!isVisible()) return;
    if (m_next == m_studies.size()) return accept();
    const QString study = m_studies[m_next++];
    const Archive& archive = Archive::Instance();
    const QStringList uses = archive.DeletionWaitsFor(study);
    if (!uses.isEmpty() || !Archive::Instance().Delete(study)) {
        const TStudyInfo row = archive.Row(study).value_or(TStudyInfo());
        const QString name = ShownName(row.PatientName) + ", " + ShownText(row.StudyDescription);
        uses.isEmpty() ? m_failed << name : m_inUse << name + " (" + UsesText(uses) + ')';
    }
    m_gauge->setValue(m_next);
    m_count->setText(FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                      {QString::number(m_next), QString::number(m_studies.size())}));
    QTimer::singleShot(0, this, &ImageBoxDeletion::DeleteNext);
}

void ImageBoxDeletion::done(int result) {
    TNyCustomForm::done(result);
    Report(BrowserMessage::InUse, m_inUse);
    Report(BrowserMessage::NotDeleted, m_failed);
}

void ImageBoxDeletion::Report(BrowserMessage message, const QStringList& studies) {
    constexpr int most = 10;
    if (studies.isEmpty()) return;
    const QString more = studies.size() > most ? "\n..." : "";
    ShowMessage(parentWidget(), {.text = BrowserText(message),
                                 .details = studies.mid(0, most).join('\n') + more,
                                 .type = QMessageBox::Warning});
}
