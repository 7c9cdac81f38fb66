#include "exchange/mail/MailSettingsForm.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QRadioButton>

#include "core/Config.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

enum Text { PasswordMissing, NeedsZip, Light, Medium, Strong };
const QStringList english{"Please enter a password!",
                          "Encryption only works with Zip compression. The encryption option will now be "
                          "disabled.",
                          "Light (lossless)", "Medium (lossy)", "Strong (lossy)"};

constexpr int indent = 20;

QCheckBox* makeBox(const char* name, const char* caption) {
    auto* box = new QCheckBox(caption);
    box->setObjectName(name);
    return box;
}

QVBoxLayout* makeColumn() {
    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    return column;
}

// Makes an indented column for the controls that belong to a check box.
QVBoxLayout* makeIndented(QVBoxLayout* column) {
    auto* below = makeColumn();
    below->setContentsMargins(indent, 0, 0, 0);
    column->addLayout(below);
    return below;
}

}  // namespace

TMailSettingsForm::TMailSettingsForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("DICOM email settings");
    auto* content = new QHBoxLayout;
    content->setSpacing(32);
    content->addLayout(MakeLeftColumn(), 1);
    content->addLayout(MakeRightColumn(), 1);
    auto* buttons = new TButtonRow;
    QPushButton* cancel = buttons->AddButton("btnCancel", "Cancel");
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(buttons->AddMainButton("btnApply", "Accept"), &QPushButton::clicked, this,
            &TMailSettingsForm::btnApplyClick);
    LayOutDialog(this, content, buttons);
    Connect();
    UpdateLanguage();
    LoadSettings();
    resize(600, sizeHint().height());
    cancel->setFocus();
}

QLayout* TMailSettingsForm::MakeLeftColumn() {
    cbAnonymize = makeBox("cbAnonymize", "Anonymize DICOM header information");
    cbJPEGCompression = makeBox("cbJPEGCompression", "Use JPEG compression");
    auto* levels = new QGridLayout;
    levels->setContentsMargins(indent, 0, 0, 0);
    levels->setHorizontalSpacing(16);
    levels->setVerticalSpacing(8);
    levels->addWidget(MakeLabel("note", "Standard JPEG", "lbStandardJpeg"), 0, 0);
    levels->addWidget(MakeLabel("note", "JPEG 2000", "lbJpeg2000"), 0, 1);
    auto* group = new QButtonGroup(this);
    for (int i = 0; i < int(m_levels.size()); ++i) {
        m_levels[i] = new QRadioButton;
        m_levels[i]->setObjectName(QString("RadioButton%1").arg(i + 1));
        m_levels[i]->setProperty("translated", false);
        m_levels[i]->setEnabled(false);
        group->addButton(m_levels[i]);
        levels->addWidget(m_levels[i], 1 + i % 3, i / 3);
    }
    auto* column = makeColumn();
    column->addWidget(MakeLabel("heading", "Anonymization", "lbAnonymization"));
    column->addWidget(cbAnonymize);
    column->addSpacing(16);
    column->addWidget(MakeLabel("heading", "Compression levels", "lbCompression"));
    column->addWidget(cbJPEGCompression);
    column->addLayout(levels);
    column->addStretch();
    return column;
}

QLayout* TMailSettingsForm::MakeRightColumn() {
    cbEncryption = makeBox("cbEncryption", "Encrypt DICOM objects");
    cbZIPCompression = makeBox("cbZIPCompression", "Additional ZIP Compression");
    cbZIPPassword = makeBox("cbZIPPassword", "ZIP password");
    const auto addPassword = [](QVBoxLayout* column, const char* name, const char* label, QLineEdit*& edit,
                                QLabel*& caption, QLabel*& missing) {
        edit = new QLineEdit;
        edit->setObjectName(name);
        edit->setEchoMode(QLineEdit::Password);
        QVBoxLayout* below = makeIndented(column);
        below->setSpacing(2);
        below->addLayout(MakeField(label, "Password", edit));
        caption = qobject_cast<QLabel*>(below->itemAt(0)->layout()->itemAt(0)->widget());
        missing = MakeLabel("danger");
        missing->hide();
        below->addWidget(missing);
    };
    auto* column = makeColumn();
    column->addWidget(MakeLabel("heading", "Encryption", "lbEncryption"));
    column->addWidget(cbEncryption);
    addPassword(column, "edPassword", "lbPassword", edPassword, lbPassword, m_passwordMissing);
    column->addSpacing(16);
    column->addWidget(MakeLabel("heading", "ZIP compression", "lbZipCompression"));
    column->addWidget(cbZIPCompression);
    column->addWidget(cbZIPPassword);
    addPassword(column, "edZIPPassword", "lbZIPPassword", edZIPPassword, lbZIPPassword, m_zipPasswordMissing);
    column->addStretch();
    return column;
}

void TMailSettingsForm::Connect() {
    connect(cbJPEGCompression, &QCheckBox::toggled, this, &TMailSettingsForm::cbJPEGCompressionClick);
    connect(cbEncryption, &QCheckBox::toggled, this, &TMailSettingsForm::cbEncryptionClick);
    connect(cbZIPCompression, &QCheckBox::toggled, this, &TMailSettingsForm::cbZIPCompressionClick);
    connect(cbZIPPassword, &QCheckBox::toggled, this, &TMailSettingsForm::UpdateZipPassword);
    for (const auto& [edit, missing] :
         {std::pair(edPassword, m_passwordMissing), std::pair(edZIPPassword, m_zipPasswordMissing)})
        connect(edit, &QLineEdit::textChanged, this, [edit, missing] {
            ShowFieldError(edit, missing, {});
            missing->hide();
        });
}

void TMailSettingsForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    Localize = LocalizeLines(objectName(), "Localize", english);
    for (int i = 0; i < int(m_levels.size()); ++i) m_levels[i]->setText(Localize[Light + i % 3]);
}

void TMailSettingsForm::done(int result) {
    if (result == Accepted) StoreSettings();
    TNyCustomForm::done(result);
}

void TMailSettingsForm::LoadSettings() {
    const TMailSettings& settings = *GetInfo()->GetMailSettings();
    cbAnonymize->setChecked(settings.UseAnonymization);
    const int level = settings.CompressionType.toInt();
    if (level >= 1 && level <= int(m_levels.size())) m_levels[level - 1]->setChecked(true);
    cbJPEGCompression->setChecked(settings.UseJpegCompression);
    cbZIPCompression->setChecked(settings.UseZIPCompression);
    cbEncryption->setChecked(settings.UseEncryption);
    edPassword->setText(settings.EncryptionPassword);
    cbZIPPassword->setChecked(settings.UseZIPPassword);
    edZIPPassword->setText(settings.ZIPPassword);
    cbEncryptionClick(cbEncryption->isChecked());
    UpdateZipPassword();
}

void TMailSettingsForm::StoreSettings() {
    TMailSettings& settings = *GetInfo()->GetMailSettings();
    settings.UseAnonymization = cbAnonymize->isChecked();
    settings.UseJpegCompression = cbJPEGCompression->isChecked();
    for (int i = 0; i < int(m_levels.size()); ++i)
        if (m_levels[i]->isChecked()) settings.CompressionType = QString::number(i + 1);
    settings.UseEncryption = cbEncryption->isChecked();
    settings.EncryptionPassword = edPassword->text();
    settings.UseZIPCompression = cbZIPCompression->isChecked();
    settings.UseZIPPassword = cbZIPPassword->isChecked();
    settings.ZIPPassword = edZIPPassword->text();
    TConfig::GetInstance()->WriteIni();
}

void TMailSettingsForm::btnApplyClick() {
    const auto isMissing = [this](QLineEdit* edit, QLabel* line) {
        if (!edit->isEnabled() || !edit->text().isEmpty()) return false;
        line->show();
        ShowFieldError(edit, line, Localize[PasswordMissing]);
        return true;
    };
    if (isMissing(edPassword, m_passwordMissing) || isMissing(edZIPPassword, m_zipPasswordMissing)) return;
    accept();
}

void TMailSettingsForm::cbJPEGCompressionClick(bool checked) {
    for (QRadioButton* level : m_levels) level->setEnabled(checked);
}

void TMailSettingsForm::cbEncryptionClick(bool checked) {
    lbPassword->setEnabled(checked);
    edPassword->setEnabled(checked);
    if (checked) cbZIPCompression->setChecked(true);
}

void TMailSettingsForm::cbZIPCompressionClick(bool checked) {
    if (!checked && cbEncryption->isChecked()) {
        ShowMessage(this, {.text = Localize[NeedsZip], .type = QMessageBox::Warning, .topMost = true});
        cbEncryption->setChecked(false);
    }
    UpdateZipPassword();
}

void TMailSettingsForm::UpdateZipPassword() {
    cbZIPPassword->setEnabled(cbZIPCompression->isChecked());
    const bool isUsed = cbZIPPassword->isEnabled() && cbZIPPassword->isChecked();
    lbZIPPassword->setEnabled(isUsed);
    edZIPPassword->setEnabled(isUsed);
}
