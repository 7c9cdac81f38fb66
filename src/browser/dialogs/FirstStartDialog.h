#pragma once

#include "ui/NyForm.h"

class QComboBox;
class QLabel;
class QLineEdit;

/// Asks for title and port of the local storage server and the language of the windows, before the first
/// image comes. "Accept" stores the three values in the settings.
class TFirstStartDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TFirstStartDialog(QWidget* AOwner = nullptr);

    /// Whether the server has another title or port now, and must be restarted.
    bool ServerHasChanged() const { return m_serverHasChanged; }

protected:
    void done(int result) override;

private:
    bool Check();
    void Store();

    QLineEdit *edAET, *edPort;
    QComboBox* cbLanguage;
    QLabel* m_error;
    bool m_serverHasChanged = false;
};
