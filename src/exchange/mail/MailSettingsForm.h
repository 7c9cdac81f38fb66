#pragma once

#include <array>

#include "ui/NyForm.h"

class QCheckBox;
class QLabel;
class QLineEdit;
class QRadioButton;

/// Edits how studies are mailed: pseudonyms, compression, scrambling, archive and passwords.
class TMailSettingsForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TMailSettingsForm(QWidget* AOwner = nullptr);

    void UpdateLanguage() override;
    void done(int result) override;

private:
    QLayout* MakeLeftColumn();
    QLayout* MakeRightColumn();
    void Connect();
    void LoadSettings();
    void StoreSettings();
    void btnApplyClick();
    void cbJPEGCompressionClick(bool checked);
    void cbEncryptionClick(bool checked);
    void cbZIPCompressionClick(bool checked);
    void UpdateZipPassword();

    QCheckBox *cbAnonymize, *cbJPEGCompression, *cbEncryption, *cbZIPCompression, *cbZIPPassword;
    std::array<QRadioButton*, 6> m_levels;  ///< RadioButton1 to 6, in the order of the stored numbers
    QLabel *lbPassword, *lbZIPPassword, *m_passwordMissing, *m_zipPasswordMissing;
    QLineEdit *edPassword, *edZIPPassword;
    QStringList Localize;
};
