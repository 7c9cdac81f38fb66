#pragma once

#include "ui/NyForm.h"

class QLabel;
class QLineEdit;

/// Asks for a password: that of the administrator, or that of a ZIP archive or an encrypted file.
///
///     dialog.SetZIPPasswordCaption();
///     if (dialog.ShowModal() == QDialog::Accepted) open(dialog.Password());
class TEnterPwdDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TEnterPwdDialog(QWidget* AOwner = nullptr);

    void SetAdminPasswordCaption();
    void SetEncryptionCaption();
    void SetZIPPasswordCaption();
    /// Shows "Wrong password!" at the next showing only.
    void SetShowPasswordIsWrong() { ShowPasswordIsWrong = true; }
    /// The password that was entered; empty after Cancel.
    QString Password() const;

    /// Whether settings may be changed: true without an administrator password, and once it was entered in
    /// this run of the program. Otherwise asks in the middle of `Sender` until the password is right or the
    /// user cancels.
    bool UserAccessIsGranted(const TNyCustomForm* Sender);

    int ShowModal() override;
    void UpdateLanguage() override;

private:
    enum Line { ZipCaption, EncryptionCaption, Prompt, Wrong, AdminCaption };
    void SetCaptions(Line caption);

    QLabel* m_prompt;
    QLabel* m_wrong;
    QLineEdit* edPassword;
    QStringList Localize;
    Line m_caption = AdminCaption;
    bool ShowPasswordIsWrong = false;
};
