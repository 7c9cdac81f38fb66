#pragma once

#include "ui/NyForm.h"

class QLineEdit;

/// Asks for the name of a project folder that the user keeps.
class TCDProcNameDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TCDProcNameDialog(QWidget* AOwner = nullptr);

    /// The name that was accepted. It is valid for a single folder.
    QString Name() const;

private:
    void Edit1Change();

    QLineEdit* m_name;
    QPushButton* m_accept;
};
