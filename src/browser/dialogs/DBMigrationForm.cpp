#include "browser/dialogs/DBMigrationForm.h"

#include <QFontMetrics>
#include <QHBoxLayout>
#include <QProgressBar>
#include <QVBoxLayout>

#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

constexpr int contentWidth = 460;
constexpr int maxFilesTold = 10;

// A folder on a line of its own, shortened in the middle when it is long.
QLabel* pathLabel(const char* name, const QString& path) {
    auto* label = new QLabel;
    label->setObjectName(name);
    label->setProperty("translated", false);
    label->setText(label->fontMetrics().elidedText(path, Qt::ElideMiddle, contentWidth));
    label->setToolTip(path);
    return label;
}

QString remaining(qint64 milliseconds) {
    const qint64 seconds = milliseconds / 1000, minutes = seconds / 60, hours = minutes / 60;
    const QString rest = QStringLiteral("%1 min %2 s").arg(minutes % 60).arg(seconds % 60);
    return hours > 0 ? QStringLiteral("%1 h ").arg(hours) + rest : rest;
}

}  // namespace

TDBMigrationForm::TDBMigrationForm(const QString& databaseDir, QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_databaseDir(databaseDir),
      Gauge1(new QProgressBar),
      TimeIconLabel(new QLabel),
      TimeLabel(MakeLabel("note")) {
    setWindowTitle("Database migration");
    Gauge1->setTextVisible(false);
    Gauge1->setMinimumWidth(contentWidth);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(MakeLabel(
        "", "An older installation has left studies here. They can be taken over now.", "lbExplanation"));
    content->addSpacing(8);
    content->addWidget(MakeLabel("field", "Path of local imagebox", "lbImageBoxDir"));
    content->addWidget(pathLabel("lbImageBoxDirData", GetInfo()->GetServerSettings()->ImageBoxDir));
    content->addWidget(MakeLabel("field", "Path of local database", "lbDatabaseDir"));
    content->addWidget(pathLabel("lbDatabaseDirData", Migration::TableIn(databaseDir)));
    content->addSpacing(8);
    content->addWidget(Gauge1);
    auto* time = new QHBoxLayout;
    time->addStretch();
    time->addWidget(TimeIconLabel);
    time->addWidget(TimeLabel);
    time->addStretch();
    content->addLayout(time);
    auto* buttons = new TButtonRow;
    CancelButton = buttons->AddButton("CancelButton", "Cancel");
    StartButton = buttons->AddMainButton("StartButton", "Start");
    connect(CancelButton, &QPushButton::clicked, this, &TDBMigrationForm::Cancel);
    connect(StartButton, &QPushButton::clicked, this, &TDBMigrationForm::Start);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
    TimeLabel->setText(" ");
    StartButton->setFocus();
}

void TDBMigrationForm::Start() {
    StartButton->setEnabled(false);
    m_work = new Migration(m_databaseDir, this);
    connect(m_work, &Migration::Progress, this, &TDBMigrationForm::ShowProgress);
    connect(m_work, &Migration::Finished, this, &TDBMigrationForm::Finish);
    Gauge1->setRange(0, 0);
    m_elapsed.start();
    m_work->Start();
}

void TDBMigrationForm::Cancel() {
    if (!m_work) return reject();
    CancelButton->setEnabled(false);
    m_work->Cancel();
}

void TDBMigrationForm::ShowProgress(int images, int skipped, int all) {
    Gauge1->setRange(0, qMax(1, all));
    Gauge1->setValue(images);
    const int taken = images - skipped;
    if (taken <= 0) return;
    if (TimeIconLabel->pixmap().isNull())
        TimeIconLabel->setPixmap(NyIcon("clock").pixmap(TimeLabel->fontMetrics().height()));
    TimeLabel->setText(remaining(m_elapsed.elapsed() * (all - images) / taken));
}

// While studies are taken over, Escape and the window's close button only stop the work. The window stays.
void TDBMigrationForm::done(int result) {
    if (m_work)
        Cancel();
    else
        TNyCustomForm::done(result);
}

void TDBMigrationForm::Finish(Migration::Outcome outcome) {
    const QStringList failed = m_work->Failed();
    std::exchange(m_work, nullptr)->deleteLater();
    QStringList details = failed.mid(0, maxFilesTold);
    if (failed.size() > maxFilesTold) details << "...";
    if (outcome == Migration::Done && failed.isEmpty())
        ShowMessage(this, {.text = TNyLocalize::Localize("26", "The migration is complete.")});
    else if (outcome == Migration::Done)
        ShowMessage(this, {.text = FillPlaceholders(
                               TNyLocalize::Localize("MigratedWithout",
                                                     "The migration is complete, but for %d images that are "
                                                     "missing or cannot be read."),
                               {QString::number(failed.size())}),
                           .details = details.join('\n'),
                           .type = QMessageBox::Warning});
    else if (outcome == Migration::Cancelled)
        ShowMessage(this, {.text = TNyLocalize::Localize(
                               "25", "The migration was cancelled. It can be continued at the next start.")});
    else
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("NothingToMigrate", "No studies could be taken over."),
                     .details = outcome == Migration::NoFiles
                                    ? TNyLocalize::Localize("NoFilesToMigrate",
                                                            "The imagebox holds none of their images:") +
                                          "\n" + GetInfo()->GetServerSettings()->ImageBoxDir
                                    : m_databaseDir,
                     .type = QMessageBox::Warning});
    emit Ended();
    accept();
}
