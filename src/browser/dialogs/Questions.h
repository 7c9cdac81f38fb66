#pragma once

#include "ui/NyForm.h"

class QCheckBox;
class QLabel;

/// Questions that have a form of their own. ShowModal returns the pressed QMessageBox::StandardButton; Escape
/// and the window's close button count as Cancel.
class QuestionForm : public TNyCustomForm {
    Q_OBJECT
public:
    /// In tests, returns the focused answer without showing the form, unless a function was prepared that
    /// uses it.
    int ShowModal() override;

protected:
    using TNyCustomForm::TNyCustomForm;

    struct Answer {
        const char* name;
        const char* caption;
        QMessageBox::StandardButton button;
    };
    /// Fills the form with a sign, texts beside it, and the answers from left to right. `focused` has the
    /// focus.
    void LayOut(const char* icon, bool warns, const QList<QWidget*>& texts, const QList<Answer>& answers,
                QMessageBox::StandardButton focused);
    void done(int result) override;
    virtual int ResultOf(QMessageBox::StandardButton button) const { return button; }

private:
    QMessageBox::StandardButton m_focused = QMessageBox::Cancel;
};

/// Asks before an archive is searched without any filter. Cancel stops the search, Ignore lets it run.
class TQueryAlertDialog : public QuestionForm {
    Q_OBJECT
public:
    explicit TQueryAlertDialog(QWidget* AOwner = nullptr);
};

/// Asks whether a scanned folder is read by its DICOMDIR or file by file.
class TDcmDirFoundDialog : public QuestionForm {
    Q_OBJECT
public:
    explicit TDcmDirFoundDialog(const QString& dicomDir, QWidget* AOwner = nullptr);
};

/// Asks the same question for each of several things, and can be shown again for the next one. With the box
/// ticked the answer is YesToAll or NoToAll, and the caller asks no more.
class TMultipleConfirmationDlg : public QuestionForm {
    Q_OBJECT
public:
    explicit TMultipleConfirmationDlg(QWidget* AOwner = nullptr);

    void SetMessage(const QString& text);

protected:
    int ResultOf(QMessageBox::StandardButton button) const override;

private:
    QLabel* lbMessage;
    QCheckBox* chkForAll;
};
