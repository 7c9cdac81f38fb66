/*
 * Builds the windows in which the user describes pixels that have no header, watches an import and
 * chooses what follows it. The form for raw pixels starts with the settings, answers from its
 * fields while it lives, and writes them back when it is destroyed. The progress window turns each
 * wish to close it into a signal, so that only its owner ends it through Finish(). The result
 * window is filled from a Result in its constructor; its owner then sets the callback for sending
 * and calls ShowChoice(), which waits for the answer.
 */
#include "import/ImportDialogs.h"

#include <QCheckBox>
#include <QComboBox>
#include <QCursor>
#include <QFileInfo>
#include <QHBoxLayout>
#include <QProgressBar>
#include <QPushButton>
#include <QSpinBox>

#include "core/Config.h"
#include "ui/Busy.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

// --------------------------------------------------------------------------------------------- raw pixels

namespace {

constexpr int dialogWidth = 400;

QSpinBox* makeNumber(const char* name, int value) {
    auto* number = new QSpinBox;
    number->setObjectName(name);
    // The range must come before the value: a new QSpinBox ends at 99 and would cut 2048 down to
    // that. A setting of 0 shows as 1.
    number->setRange(1, 10000);
    number->setValue(value);
    return number;
}

QHBoxLayout* makeRow() {
    auto* row = new QHBoxLayout;
    row->setSpacing(16);
    return row;
}

}  // namespace

TRawImageForm::TRawImageForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    const TAdditionalSettings& settings = *GetInfo()->GetAdditionalSettings();
    setWindowTitle("Image Properties");
    setFixedWidth(dialogWidth);
    seY = makeNumber("seY", settings.RawImportRows);  // the columns, whatever the setting's name says
    seX = makeNumber("seX", settings.RawImportColumns);
    cbPixPres = new QComboBox;
    cbPixPres->setObjectName("cbPixPres");
    // The index of an entry is what the settings keep and what Layout() casts to TSCType, so the
    // order here must follow that enumeration.
    cbPixPres->addItems({"8bit grayscale", "12bit grayscale", "16bit grayscale", "24bit color"});
    // An index outside the list would leave the box without a choice, and Layout() would cast -1.
    // A setting of 7 becomes 3.
    cbPixPres->setCurrentIndex(qBound(0, settings.RawImportType, 3));
    cbInverse = new QCheckBox("Inverse");
    cbInverse->setObjectName("cbInverse");
    cbInverse->setChecked(settings.RawInverse);
    chRememberOptions = new QCheckBox("Do this for all items");
    chRememberOptions->setObjectName("chRememberOptions");

    auto* size = makeRow();
    size->addLayout(MakeField("lbColumns", "Columns", seY), 1);
    size->addLayout(MakeField("lbRows", "Rows", seX), 1);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(size);
    content->addLayout(MakeField("lbPixPres", "Pixel Representation", cbPixPres));
    content->addWidget(cbInverse);
    content->addWidget(chRememberOptions);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("TntButton2", "Abort"), &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("TntButton1", "Accept"), &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    seY->setFocus();
    UpdateLanguage();
}

// Saves the fields however the window was closed, also after "Abort". Each field goes back to the
// setting that it was filled from, so the crosswise names do no harm to the values.
TRawImageForm::~TRawImageForm() {
    TAdditionalSettings& settings = *GetInfo()->GetAdditionalSettings();
    settings.RawImportRows = seY->value();
    settings.RawImportColumns = seX->value();
    settings.RawImportType = cbPixPres->currentIndex();
    settings.RawInverse = cbInverse->isChecked();
}

void TRawImageForm::SetFile(const QString& fileName) {
    setWindowTitle(QFileInfo(fileName).fileName());
}

RawLayout TRawImageForm::Layout() const {
    return {seX->value(), seY->value(), TSCType(cbPixPres->currentIndex()), cbInverse->isChecked()};
}

bool TRawImageForm::IsForAllItems() const {
    return chRememberOptions->isChecked();
}

void TRawImageForm::ForgetAllItems() {
    chRememberOptions->setChecked(false);
}

bool TRawImageForm::ValidImageSettings(const QString& Filename) const {
    const RawLayout layout = Layout();
    const QFileInfo file(Filename);
    // A file that is longer than needed passes too, for instance one with a header before the
    // pixels. With 512 rows, 512 columns and 2 bytes per pixel, it needs at least 524288 bytes.
    return file.isReadable() &&
           file.size() >= qint64(layout.rows) * layout.columns * BytesPerPixel(layout.type);
}

// ----------------------------------------------------------------------------------------------- progress

TProgressForm::TProgressForm(const QString& patient, QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint) {
    setWindowTitle("Converting");
    SetWorking(this, true);
    setFixedWidth(dialogWidth);
    m_progress = new QProgressBar;
    m_progress->setTextVisible(false);
    m_count = MakeLabel("note");
    auto* texts = makeRow();
    texts->addWidget(MakeLabel("", "Progress", "Label1"), 1);
    texts->addWidget(m_count);
    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(MakeLabel("heading", patient));
    content->addLayout(texts);
    content->addWidget(m_progress);
    auto* buttons = new TButtonRow;
    m_cancel = buttons->AddButton("TntButton1", "Cancel");
    // reject() ends in the done() below, as Escape does, so the window stays open.
    connect(m_cancel, &QPushButton::clicked, this, &QDialog::reject);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
    setFocus();  // a second Enter must not press "Cancel"
}

void TProgressForm::SetProgress(int done, int all) {
    // The range is set first because QProgressBar ignores a value outside its range.
    m_progress->setRange(0, all);
    m_progress->setValue(done);
    m_count->setText(TNyLocalize::Localize("ProgressCount", "%1 of %2").arg(done).arg(all));
}

// Overrides the way by which QDialog closes, and does not call the base. The disabled button also
// serves as the mark that the wish was passed on, so Cancelled() is emitted once at most. Finish()
// calls the base class directly and so gets past this.
void TProgressForm::done(int) {
    if (!m_cancel->isEnabled()) return;
    m_cancel->setEnabled(false);
    emit Cancelled();
}

// ---------------------------------------------------------------------------------------------- afterwards

namespace {

QString sentenceOf(const TImportInfoDialog::Result& result) {
    const auto count = [](const char* key, const char* text, int first, int second) {
        return TNyLocalize::Localize(key, text).arg(first).arg(second);
    };
    // Cancelling is told before failures. If 4 of 10 images were stored, the text says that 6 of
    // 10 are left, and those that failed are among the 6.
    if (result.isCancelled)
        return count("ImportCancelled", "The import was cancelled. %1 of %2 images are still in the list.",
                     result.all - result.stored, result.all);
    if (result.failed > 0)
        return count("ImportFailed", "%1 of %2 images could not be stored. They are still in the list.",
                     result.failed, result.all);
    return TNyLocalize::Localize("ImportSucceeded",
                                 "DICOM images were successfully created and registered in local database.");
}

}  // namespace

TImportInfoDialog::TImportInfoDialog(const Result& result, QWidget* AOwner)
    : TNyCustomForm(AOwner, Qt::Dialog | Qt::CustomizeWindowHint | Qt::WindowTitleHint) {
    setWindowTitle("Import");
    // Compares with all images rather than looking at failures, since a cancelled run can leave
    // images that were never tried.
    const bool isComplete = result.stored == result.all;
    const StyleColors& colors = StyleColors::Current();
    constexpr int signSize = 32;
    QLabel* sign = MakeLabel("");
    sign->setPixmap(NyIconPixmap(isComplete ? "success" : "warning", signSize,
                                 isComplete ? colors.Success : colors.Warning, devicePixelRatioF()));
    QLabel* sentence = MakeLabel("sentence", sentenceOf(result));
    QLabel* details = MakeLabel("note", result.details.join('\n'));
    for (QLabel* label : {sentence, details}) {
        label->setWordWrap(true);
        label->setMinimumWidth(dialogWidth);
    }
    details->setVisible(!result.details.isEmpty());
    auto* texts = new QVBoxLayout;
    texts->setSpacing(8);
    texts->addWidget(sentence);
    texts->addWidget(details);
    texts->addStretch();
    auto* content = makeRow();
    content->addWidget(sign, 0, Qt::AlignTop);
    content->addLayout(texts, 1);

    auto* buttons = new TButtonRow;
    auto* send = new QPushButton(NyIcon("send"), "Send");
    send->setObjectName("BitBtn2");
    send->setToolTip("Send to remote destination");
    // Otherwise Enter would press this button while it has the focus.
    send->setAutoDefault(false);
    connect(send, &QPushButton::clicked, this, [this] {
        // Looked up at the click, because the owner can set the callback only after this
        // constructor.
        if (OnTransferPopup) OnTransferPopup(QCursor::pos());
    });
    send->setVisible(result.canSend);
    if (result.canSend) buttons->AddAtLeft(send);
    QPushButton* series = buttons->AddButton("Button3", "Next series");
    m_nextStudy = buttons->AddButton("Button2", "Next study");
    QPushButton* close = buttons->AddMainButton("Button1", "Close");
    // While images are left, neither way on is open at first. AllowNextStudy() can change this
    // later, but for the study only.
    for (QPushButton* next : {series, m_nextStudy}) next->setEnabled(isComplete);
    connect(series, &QPushButton::clicked, this, [this] { done(NextSeries); });
    connect(m_nextStudy, &QPushButton::clicked, this, [this] { done(NextStudy); });
    connect(close, &QPushButton::clicked, this, [this] { done(Close); });
    LayOutDialog(this, content, buttons);
    close->setFocus();
    UpdateLanguage();
}

void TImportInfoDialog::AllowNextStudy(bool isAllowed) {
    m_nextStudy->setEnabled(isAllowed);
}

// Each button ends the window with its own number. Escape gives QDialog::Rejected, which is 0 and
// no Choice, so anything but the two ways on counts as Close.
TImportInfoDialog::Choice TImportInfoDialog::ShowChoice() {
    const int choice = ShowModal();
    return choice == NextStudy || choice == NextSeries ? Choice(choice) : Close;
}
