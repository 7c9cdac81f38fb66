#include "browser/dialogs/ImageBoxDeletion.h"

#include <QProgressBar>
#include <QShowEvent>
#include <QTimer>
#include <QVBoxLayout>

#include "browser/LocalStudies.h"
#include "core/Logger.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

ImageBoxDeletion::ImageBoxDeletion(LocalStudies* database, const std::function<bool(const QString&)>& isInUse,
                                   QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_database(database),
      m_isInUse(isInUse),
      m_count(MakeLabel("note")),
      m_gauge(new QProgressBar) {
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
    if (m_database->IsOpen()) m_database->Database()->getAllSUIDsInDB(m_studies);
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
    const bool isInUse = m_isInUse && m_isInUse(study);
    if (isInUse || !Delete(study)) {
        TStudyInfo row;
        (isInUse ? m_inUse : m_failed)
            << (m_database->Row(study, row) ? row.PatientName + ", " + row.StudyDescription : study);
    }
    m_gauge->setValue(m_next);
    m_count->setText(FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                      {QString::number(m_next), QString::number(m_studies.size())}));
    QTimer::singleShot(0, this, &ImageBoxDeletion::DeleteNext);
}

bool ImageBoxDeletion::Delete(const QString& studyUid) {
    try {
        return m_database->Database()->DeleteStudy(studyUid);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("ImageBoxDeletion", e);
        return false;
    }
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
