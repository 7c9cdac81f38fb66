#pragma once

#include <QMessageBox>
#include <QStringList>
#include <functional>

class QDialog;

/// For tests: while one of these lives, messages, file dialogs and modal forms do not open. They take the
/// next answer prepared here; without one a message gives its default button, a file dialog and a form are
/// cancelled.
///
///     PreparedAnswers answers;
///     answers.Press(QMessageBox::Yes).Choose({"/tmp/a.dcm"});
///     form.DeleteClick();
///     EXPECT_EQ(answers.Asked().value(0), "Do you really want to delete the study?");
class PreparedAnswers {
public:
    PreparedAnswers();
    ~PreparedAnswers();
    PreparedAnswers(const PreparedAnswers&) = delete;
    PreparedAnswers& operator=(const PreparedAnswers&) = delete;

    /// Prepares the answer to the next message.
    PreparedAnswers& Press(QMessageBox::StandardButton button);
    /// Prepares the answer to the next file dialog; an empty list cancels it.
    PreparedAnswers& Choose(const QStringList& files);
    /// Prepares a function for the next modal form, which uses it as a person would and returns its result.
    PreparedAnswers& Use(std::function<int(QDialog&)> person);

    /// What was asked so far: texts of messages, captions of file dialogs, objectNames of forms.
    QStringList Asked() const;
    QStringList Details() const;  ///< details of the messages

    struct Script;
    /// The answers in force; null when dialogs really open.
    static Script* Current();

private:
    Script* m_before;
};
