#include "browser/dialogs/DBRegeneratorForm.h"

#include <QProgressBar>
#include <QRadioButton>
#include <QVBoxLayout>

#include "browser/BrowserTexts.h"
#include "browser/dialogs/StudyResending.h"
#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

TDBRegeneratorForm::TDBRegeneratorForm(QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_resending(new StudyResending(this)),
      m_count(MakeLabel("note")),
      Gauge1(new QProgressBar),
      m_rebuild(new QRadioButton("Direct Rebuild")),
      m_resend(new QRadioButton("Resend via StoreSCU")) {
    m_rebuild->setObjectName("RadioButton1");
    m_rebuild->setToolTip("Fast Rebuild without data integrity check ");
    m_rebuild->setChecked(true);
    m_resend->setObjectName("RadioButton2");
    m_resend->setToolTip("Resend every file to the server via DICOM network.");
    setWindowTitle("Database Regeneration");
    Gauge1->setTextVisible(false);
    Gauge1->setMinimumWidth(420);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(
        MakeLabel("", "The list of studies is made anew from the files of the imagebox.", "lbExplanation"));
    content->addSpacing(8);
    content->addWidget(m_rebuild);
    content->addWidget(m_resend);
    content->addSpacing(8);
    content->addWidget(Gauge1);
    content->addWidget(m_count);
    auto* buttons = new TButtonRow;
    m_cancel = buttons->AddButton("Button1", "Cancel");
    m_start = buttons->AddMainButton("Button2", "Start");
    connect(m_cancel, &QPushButton::clicked, this, &TDBRegeneratorForm::CancelClick);
    connect(m_start, &QPushButton::clicked, this, &TDBRegeneratorForm::StartClick);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
    m_count->setText(" ");
    m_start->setFocus();
}

void TDBRegeneratorForm::StartClick() {
    m_start->setEnabled(false);
    if (!m_resend->isChecked()) return Begin(false);
    m_resending->Prepare([this](bool ready, const QString& reason) {
        if (ready) return Begin(true);
        m_start->setEnabled(true);
        ShowMessage(this, {.text = BrowserText(BrowserMessage::ServerNotRunning),
                           .details = reason,
                           .type = QMessageBox::Warning});
    });
}

void TDBRegeneratorForm::Begin(bool resend) {
    for (QRadioButton* choice : {m_rebuild, m_resend}) choice->setEnabled(false);
    m_work = new Regeneration(this);
    if (resend)
        m_work->BeforeStudy = [this](const QString& study, const std::function<void()>& then) {
            m_resending->Send(study, then);
        };
    connect(m_work, &Regeneration::Progress, this, &TDBRegeneratorForm::ShowProgress);
    connect(m_work, &Regeneration::Finished, this, &TDBRegeneratorForm::Ended);
    Gauge1->setRange(0, 0);
    m_work->Start();
}

void TDBRegeneratorForm::ShowProgress(int files, int allFiles) {
    Gauge1->setRange(0, allFiles);
    Gauge1->setValue(files);
    m_count->setText(FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                      {QString::number(files), QString::number(allFiles)}));
}

void TDBRegeneratorForm::CancelClick() {
    if (!m_work) return reject();
    m_cancel->setEnabled(false);
    m_work->Cancel();
    m_resending->Cancel();
}

// While the database is made anew, Escape and the window's close button only stop the work. The window stays.
void TDBRegeneratorForm::done(int result) {
    if (m_work)
        CancelClick();
    else
        TNyCustomForm::done(result);
}

void TDBRegeneratorForm::Ended(Regeneration::Outcome outcome) {
    const QStringList failed = m_work->Failed(), cutOff = m_work->CutOff();
    std::exchange(m_work, nullptr)->deleteLater();
    m_cancel->setEnabled(true);
    Gauge1->setRange(0, 1);
    if (outcome == Regeneration::NoFiles) {
        Gauge1->reset();
        m_start->setEnabled(true);
        ShowMessage(
            this, {.text = TNyLocalize::Localize("24", "The regeneration could not be carried out."),
                   .details = TNyLocalize::Localize("NoFilesToRegenerate", "The imagebox holds no images:") +
                              "\n" + GetInfo()->GetServerSettings()->ImageBoxDir,
                   .type = QMessageBox::Warning});
        return;
    }
    if (outcome == Regeneration::Cancelled) {
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("23",
                                                   "The regeneration was cancelled. It can be repeated at "
                                                   "any time.")});
        return reject();
    }
    const auto tell = [this](const QString& text, const QStringList& files) {
        constexpr int most = 10;
        if (!files.isEmpty())
            ShowMessage(this,
                        {.text = text,
                         .details = files.mid(0, most).join('\n') + (files.size() > most ? "\n..." : ""),
                         .type = QMessageBox::Critical});
    };
    tell(TNyLocalize::Localize("NotAllReimported",
                               "Not all files could be reimported. See Process Logs for more information."),
         failed);
    tell(TNyLocalize::Localize("RegeneratedCutOff",
                               "Some files are cut off. Parts of these images are missing:"),
         cutOff);
    if (failed.isEmpty() && cutOff.isEmpty())
        ShowMessage(this, {.text = TNyLocalize::Localize("22", "The database has been regenerated.")});
    accept();
}
