#pragma once

#include <QMessageBox>
#include <QString>
#include <QStringList>

/// What a message says and asks. All texts are shown as plain text.
struct Message {
    QString text{};     ///< one sentence: what happened or what is asked
    QString details{};  ///< quieter text below: the object, the node, the reason; a line each
    QString caption{};  ///< title of the window; empty: that of the type ("Warning")
    QMessageBox::Icon type = QMessageBox::Information;
    QMessageBox::StandardButtons buttons = QMessageBox::Ok;  ///< SaveAll stands for "All"
    /// The button that has the focus. Without one: OK, else No, else Cancel, else the first, so that Enter
    /// deletes nothing.
    QMessageBox::StandardButton defaultButton = QMessageBox::NoButton;
    /// Captions in place of the usual ones. They go to `buttons` in the order of `buttonTexts` in
    /// MessageDialog.cpp, whatever their places on the screen.
    QStringList captions{};
    /// No button has the focus, so that neither a blank nor Enter answers before Tab has led to one.
    bool needsChoice = false;
    bool topMost = false;
};

/// Shows the message in front of `owner` (null: in the middle of the screen) and waits for a button. Closing
/// the window or Escape counts as Cancel, else No, else the only button. Tests answer by PreparedAnswers.
QMessageBox::StandardButton ShowMessage(QWidget* owner, const Message& message);

/// The same message as a window that is not shown yet, for callers that must not wait. The caller owns it and
/// asks `result()` for the StandardButton when it has finished.
QDialog* MakeMessageDialog(QWidget* owner, const Message& message);

/// Returns `reason` or, when it is empty, a text that refers to the log. For the details of a message.
QString ReasonOrLog(const QString& reason);

/// Shows a failure that no window has reported, for TellForgottenFailures. The message takes no focus and
/// waits until no dialog is open. The same words are not shown again while they are on the screen, nor within
/// a minute.
void ShowWorkFailure(const QString& problem);

/// Shows a text with the button OK in the middle of `owner`.
QMessageBox::StandardButton MessageDlgCentered(QWidget* owner, const QString& Text);

/// Shows a message whose buttons have captions of their own. The default button is OK, else Yes, else Retry.
QMessageBox::StandardButton MessageDlgWithCaptions(const QString& Text, QMessageBox::Icon DlgType,
                                                   QMessageBox::StandardButtons Buttons,
                                                   const QStringList& Captions, const QString& Title);
