#pragma once

#include <string>

#include "ui/NyForm.h"

class CCaptionTable;
class QLineEdit;

/// Asks for the administration password until it is right (Accepted) or the user gives up.
class CPasswordDlg : public TNyCustomForm {
    Q_OBJECT
public:
    /// `digest` is what the configuration keeps of the password.
    CPasswordDlg(const CCaptionTable& captions, const std::string& digest, QWidget* AOwner = nullptr);

    void UpdateLanguage() override {}
    void accept() override;

private:
    const CCaptionTable& m_captions;
    const std::string m_digest;
    QLineEdit* m_password;
};
