/*
 * Builds question dialogs on a common base. Each constructor calls LayOut once, which arranges the
 * sign, the texts and a button for each answer. A pressed button calls done with its
 * StandardButton value, done passes that through ResultOf, and what comes back is the dialog's
 * result. ShowModal can also answer by itself, without any of these steps, when prepared answers
 * are present.
 */
#include "browser/dialogs/Questions.h"

#include <QApplication>
#include <QCheckBox>
#include <QHBoxLayout>

#include "ui/AnswerScript.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {

QLabel* makeText(const char* kind, const QString& text, const char* name) {
    QLabel* label = MakeLabel(kind, text, name);
    label->setWordWrap(true);
    return label;
}

}  // namespace

// `focused` must be the button of one of the `answers`, because the default button is found by
// comparing with it.
void QuestionForm::LayOut(const char* icon, bool warns, const QList<QWidget*>& texts,
                          const QList<Answer>& answers, QMessageBox::StandardButton focused) {
    const StyleColors& colors = StyleColors::Current();
    auto* sign = new QLabel;
    sign->setPixmap(NyIconPixmap(icon, 32, warns ? colors.Warning : colors.Link, devicePixelRatioF()));
    auto* column = new QVBoxLayout;
    column->setSpacing(8);
    for (QWidget* text : texts) column->addWidget(text);
    column->addStretch();
    auto* content = new QHBoxLayout;
    content->setSpacing(16);
    content->addWidget(sign, 0, Qt::AlignTop);
    content->addLayout(column, 1);
    auto* buttons = new TButtonRow;
    QPushButton* first = nullptr;
    for (const Answer& answer : answers) {
        QPushButton* button = buttons->AddButton(answer.name, answer.caption);
        // The value is copied into the function, since `answer` is gone when the button is
        // pressed.
        connect(button, &QPushButton::clicked, this, [this, choice = answer.button] { done(choice); });
        if (answer.button == focused) first = button;
    }
    LayOutDialog(this, content, buttons);
    m_focused = focused;
    setMinimumWidth(460);
    UpdateLanguage();
    first->setDefault(true);
    first->setFocus();
}

int QuestionForm::ShowModal() {
    auto* script = PreparedAnswers::Current();
    // The form is really shown when there is no script or when `people` still holds an entry.
    // Otherwise its name is noted and the focused answer returned. This way skips done and
    // ResultOf, so TMultipleConfirmationDlg gives No here and not NoToAll, even with its box
    // ticked.
    if (!script || !script->people.isEmpty()) return TNyCustomForm::ShowModal();
    script->asked << objectName();
    return m_focused;
}

void QuestionForm::done(int result) {
    // Rejected is 0, which is no answer's button, so it is turned into Cancel before ResultOf sees
    // it.
    TNyCustomForm::done(
        ResultOf(result == Rejected ? QMessageBox::Cancel : QMessageBox::StandardButton(result)));
}

TQueryAlertDialog::TQueryAlertDialog(QWidget* AOwner) : QuestionForm(AOwner) {
    setWindowTitle("Information");
    // Cancel has the focus, so that pressing Enter at once does not start the long query.
    LayOut("warning", true,
           {makeText("sentence", "Attention!", "lbAttention"),
            makeText("",
                     "Without additional search filters, the query from the archive can take extremely long!",
                     "lbNoFilters"),
            makeText("note", "Insufficient search filters may even temporarily block the entire archive.",
                     "lbConsequences")},
           {{"btnIgnore", "Ignore", QMessageBox::Ignore}, {"btnCancel", "Cancel", QMessageBox::Cancel}},
           QMessageBox::Cancel);
}

TDcmDirFoundDialog::TDcmDirFoundDialog(const QString& dicomDir, QWidget* AOwner) : QuestionForm(AOwner) {
    setWindowTitle("DICOMDIR");
    LayOut("disc", false,
           {makeText("sentence", "A DICOMDIR file was found.", "lbFound"),
            makeText("", "Shall it be used?", "lbUse"), makeText("note", dicomDir, "")},
           {{"btnNo", "No", QMessageBox::No}, {"btnYes", "Yes", QMessageBox::Yes}}, QMessageBox::Yes);
}

// The message is empty until SetMessage is called. Label and box are made before LayOut, which
// places them, and are kept as members for use between showings.
TMultipleConfirmationDlg::TMultipleConfirmationDlg(QWidget* AOwner)
    : QuestionForm(AOwner),
      lbMessage(makeText("sentence", {}, "")),
      chkForAll(new QCheckBox("Do this for all items")) {
    chkForAll->setObjectName("chkForAll");
    LayOut("question", false, {lbMessage, chkForAll},
           {{"btnNo", "No", QMessageBox::No}, {"btnYes", "Yes", QMessageBox::Yes}}, QMessageBox::No);
    setWindowTitle(QApplication::applicationDisplayName());
}

void TMultipleConfirmationDlg::SetMessage(const QString& text) {
    lbMessage->setText(text);
}

int TMultipleConfirmationDlg::ResultOf(QMessageBox::StandardButton button) const {
    // Cancel stays Cancel even with the box ticked, so Escape never decides for the remaining
    // items. With the box ticked, Yes becomes YesToAll and No becomes NoToAll.
    if (!chkForAll->isChecked() || button == QMessageBox::Cancel) return button;
    return button == QMessageBox::Yes ? QMessageBox::YesToAll : QMessageBox::NoToAll;
}
