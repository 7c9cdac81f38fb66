/*
 * Shows messages with buttons and reports which button was chosen. A Message goes from ShowMessage
 * into a MessageDialog, which runs modally and ends with a StandardButton as its result;
 * MakeMessageDialog hands out the same dialog unshown, and ShowWorkFailure shows such a dialog
 * without waiting for an answer. While prepared answers are set, ShowMessage records the texts and
 * answers from the script, and no window appears. Two tables steer the buttons: `buttonTexts`
 * matches captions to buttons, `places` sets their order on the screen, and a button has to stand
 * in both to be shown.
 */
#include "ui/MessageDialog.h"

#include <QApplication>
#include <QClipboard>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QPointer>
#include <QScrollArea>
#include <QScrollBar>
#include <QSet>
#include <QTimer>

#include "ui/AnswerScript.h"
#include "ui/Busy.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/NyForm.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

namespace {

using Button = QMessageBox::StandardButton;

constexpr int narrowestText = 320;
constexpr int maxLines = 15;  // lines of the details; more of them scroll

struct ButtonText {
    Button button;
    const char* key;  // key in section "MessageDialogButtons"
    const char* english;
};

// The usual captions of the buttons, in the order in which callers list captions of their own.
constexpr ButtonText buttonTexts[] = {
    {QMessageBox::Yes, "mrYes", "&Yes"},
    {QMessageBox::No, "mrNo", "&No"},
    {QMessageBox::Ok, "mrOk", "&Ok"},
    {QMessageBox::Cancel, "mrCancel", "&Cancel"},
    {QMessageBox::Abort, "mrAbort", "Abort"},
    {QMessageBox::Retry, "mrRetry", "&Retry"},
    {QMessageBox::Ignore, "mrIgnore", "&Ignore"},
    {QMessageBox::SaveAll, "mrAll", "&All"},
    {QMessageBox::NoToAll, "mrNoToAll", "No to All"},
    {QMessageBox::YesToAll, "mrYesToAll", "Yes to All"},
    {QMessageBox::Help, "mrNone", "&Help"},
    {QMessageBox::Close, "mrClose", "&Close"},
};

// The buttons of a message from left to right.
constexpr Button places[] = {QMessageBox::Help,  QMessageBox::Abort,   QMessageBox::Ignore,
                             QMessageBox::Close, QMessageBox::Cancel,  QMessageBox::NoToAll,
                             QMessageBox::No,    QMessageBox::SaveAll, QMessageBox::YesToAll,
                             QMessageBox::Retry, QMessageBox::Yes,     QMessageBox::Ok};

// Takes the first wish that is offered, else the leftmost offered button by `places`. With Abort
// and Retry offered and Cancel and No wished for, the answer is Abort, which comes before Retry
// there.
Button firstOf(QMessageBox::StandardButtons offered, std::initializer_list<Button> wishes) {
    for (const Button wish : wishes)
        if (offered & wish) return wish;
    for (const Button place : places)
        if (offered & place) return place;
    // Reached when nothing is offered, or nothing that `places` knows.
    return QMessageBox::Ok;
}

// NoButton is 0, so an unset default fails the first test just as one that is not offered does. A
// message with Yes and No and no default thus gets No.
Button defaultOf(const Message& message) {
    if (message.buttons & message.defaultButton) return message.defaultButton;
    return firstOf(message.buttons, {QMessageBox::Ok, QMessageBox::No, QMessageBox::Cancel});
}

// A null `icon` means that the message has no picture. The caption serves as the title of the
// window and as the accessible name of the picture.
struct Sign {
    const char* icon;
    QColor color;
    QString caption;
};

Sign signOf(QMessageBox::Icon type) {
    const StyleColors& colors = StyleColors::Current();
    switch (type) {
        case QMessageBox::Warning:
            return {"warning", colors.Warning, TNyLocalize::Localize("MessageWarning", "Warning")};
        case QMessageBox::Critical:
            return {"error", colors.Danger, TNyLocalize::Localize("MessageError", "Error")};
        case QMessageBox::Question:
            return {"question", colors.Link, TNyLocalize::Localize("MessageQuestion", "Question")};
        case QMessageBox::Information:
            return {"information", colors.Link, TNyLocalize::Localize("MessageInformation", "Information")};
        case QMessageBox::NoIcon:
            break;
    }
    return {nullptr, {}, QApplication::applicationDisplayName()};
}

class MessageDialog : public TNyCustomForm {
public:
    MessageDialog(QWidget* owner, const Message& message)
        : TNyCustomForm(owner), m_escape(firstOf(message.buttons, {QMessageBox::Cancel, QMessageBox::No})) {
        setObjectName("MessageDialog");
        // What Copy puts on the clipboard: the text, a blank line and the details.
        m_plain = message.details.isEmpty() ? message.text : message.text + "\n\n" + message.details;
        const Sign sign = signOf(message.type);
        setWindowTitle(message.caption.isEmpty() ? sign.caption : message.caption);
        if (message.topMost) setWindowFlag(Qt::WindowStaysOnTopHint);

        auto* content = new QHBoxLayout;
        content->setSpacing(16);
        if (sign.icon) {
            auto* picture = new QLabel;
            picture->setPixmap(NyIconPixmap(sign.icon, 32, sign.color, devicePixelRatioF()));
            picture->setAccessibleName(sign.caption);
            content->addWidget(picture, 0, Qt::AlignTop);
        }
        auto* texts = new QVBoxLayout;
        texts->setSpacing(8);
        texts->addWidget(TextLabel("sentence", message.text));
        if (!message.details.isEmpty()) texts->addWidget(Details(message.details));
        texts->addStretch();
        content->addLayout(texts, 1);

        // MakeButtons sets m_default, so default and focus can be given out only after it. With
        // needsChoice the dialog itself takes the focus.
        LayOutDialog(this, content, MakeButtons(message));
        m_default->setDefault(!message.needsChoice);
        message.needsChoice ? setFocus() : m_default->setFocus();
    }

protected:
    // Escape and the close button of the window arrive here as Rejected. That is 0, the value of
    // no real button, so it can be replaced by m_escape without hiding an answer.
    void done(int button) override { TNyCustomForm::done(button == Rejected ? int(m_escape) : button); }
    void keyPressEvent(QKeyEvent* event) override {
        if (event->matches(QKeySequence::Copy)) return QApplication::clipboard()->setText(m_plain);
        // A blank is left out, as it may press the focused button, and Enter is not printable. In
        // "no " the letter n takes the focus away, so the blank after it presses nothing.
        if (const QString text = event->text(); !text.isEmpty() && text[0].isPrint() && !text[0].isSpace())
            LeaveButtons();
        TNyCustomForm::keyPressEvent(event);
    }

private:
    // Takes focus and default from the buttons. Whoever types words has not seen the message, and the next
    // blank or Enter would answer it.
    void LeaveButtons() {
        setFocus();
        // Enter goes to the default button when no button has the focus, so taking the focus alone
        // would not be enough.
        m_default->setDefault(false);
    }

    static QLabel* TextLabel(const char* kind, const QString& text) {
        QLabel* label = MakeLabel(kind, text);
        label->setWordWrap(true);
        label->setTextInteractionFlags(Qt::TextSelectableByMouse);
        // A wrapping label asks for a square; a message reads better in lines.
        label->ensurePolished();
        int widest = 0;
        for (const QString& line : text.split('\n'))
            widest = qMax(widest, label->fontMetrics().horizontalAdvance(line));
        // The widest line sets the width, within limits. At an average character width of 7 the
        // upper limit is 525: a line of 200 pixels gives 320, one of 400 gives 402, and one of 900
        // gives 525 and wraps.
        label->setMinimumWidth(
            qBound(narrowestText, widest + 2, label->fontMetrics().averageCharWidth() * 75));
        return label;
    }

    // Makes the widget for the details. A long list scrolls, so that the buttons stay on the screen.
    static QWidget* Details(const QString& text) {
        QLabel* label = TextLabel("note", text);
        // Counts line breaks, not lines: 14 breaks make 15 lines and still fit, 15 breaks make 16
        // lines and scroll. Lines that come from wrapping are not counted.
        if (text.count('\n') < maxLines) return label;
        auto* area = new QScrollArea;
        area->setFrameShape(QFrame::NoFrame);
        area->setWidgetResizable(true);
        area->setWidget(label);
        // Without room for the scroll bar, the bar would take its width from the text.
        area->setMinimumWidth(label->minimumWidth() + area->verticalScrollBar()->sizeHint().width());
        area->setFixedHeight(maxLines * label->fontMetrics().lineSpacing());
        return area;
    }

    // Works in two passes, since captions are given in the order of `buttonTexts` but buttons are
    // added in that of `places`. For Yes, No and Cancel with the captions "Save", "Discard" and
    // "Back", the row reads Back, Discard, Save.
    TButtonRow* MakeButtons(const Message& message) {
        auto* row = new TButtonRow;
        QHash<Button, QString> captions;
        int given = 0;
        for (const ButtonText& text : buttonTexts) {
            if (!(message.buttons & text.button)) continue;
            const QString english = QString::fromLatin1(text.english);
            // When fewer captions are given than buttons, the remaining buttons get their usual
            // ones.
            captions[text.button] = given < message.captions.size()
                                        ? message.captions[given]
                                        : TNyLocalize::Localize("MessageDialogButtons", text.key, english);
            // Counts offered buttons only, so the caller's list needs no gaps for the others.
            ++given;
        }
        for (const Button place : places) {
            if (!captions.contains(place)) continue;
            QPushButton* button = row->AddButton(QString(), captions[place]);
            connect(button, &QPushButton::clicked, this, [this, place] { done(place); });
            if (place == defaultOf(message)) m_default = button;
        }
        return row;
    }

    Button m_escape;
    QPushButton* m_default = nullptr;
    QString m_plain;
};

}  // namespace

QMessageBox::StandardButton ShowMessage(QWidget* owner, const Message& message) {
    // The script's next answer is used up; once none is left, the default button answers.
    if (auto* script = PreparedAnswers::Current()) {
        script->asked << message.text;
        script->details << message.details;
        return script->buttons.isEmpty() ? defaultOf(message) : script->buttons.takeFirst();
    }
    const QPointer<QWidget> window = owner ? owner->window() : nullptr;
    WaitForTyping();
    // The owner can be deleted, and this message with it, before it is answered.
    const QPointer<MessageDialog> dialog = new MessageDialog(window, message);
    // If the dialog is deleted while it waits, the result is Rejected, which as a button is
    // NoButton. `dialog` is null by then, and deleting it does nothing.
    const auto answer = Button(dialog->ShowModal());
    delete dialog;
    return answer;
}

// `done` has replaced Rejected by the time the dialog finishes, so `result()` holds a button after
// Escape too.
QDialog* MakeMessageDialog(QWidget* owner, const Message& message) {
    return new MessageDialog(owner, message);
}

QString ReasonOrLog(const QString& reason) {
    return reason.isEmpty() ? TNyLocalize::Localize("SeeLog", "The log tells why.") : reason;
}

void ShowWorkFailure(const QString& problem) {
    constexpr int quiet = 60'000, pause = 300;  // ms
    static QHash<QString, QElapsedTimer> told;
    static QSet<QString> onScreen;
    // The first failure with these words creates an invalid timer here, which does not count as a
    // repetition.
    QElapsedTimer& last = told[problem];
    const bool isRepeated = last.isValid() && !last.hasExpired(quiet);
    // Must follow the test above, which needs the old time. As it also restarts for a suppressed
    // failure, one that recurs every 50 seconds is shown once and stays quiet until it has paused
    // for more than a minute.
    last.start();
    if (isRepeated || onScreen.contains(problem)) return;
    const Message message{.text = TNyLocalize::Localize("WorkFailed", "Something could not be done."),
                          .details = problem,
                          .type = QMessageBox::Warning};
    if (PreparedAnswers::Current()) {
        ShowMessage(nullptr, message);
        return;
    }
    // Entered before the dialog exists, so that a message still waiting for its turn also holds
    // back its repetitions.
    onScreen.insert(problem);
    auto* wait = new QTimer(qApp);
    QObject::connect(wait, &QTimer::timeout, wait, [wait, message] {
        // The timer fires once per start, so it is started anew until no modal dialog is open.
        if (QApplication::activeModalWidget()) return wait->start(pause);
        QDialog* dialog = MakeMessageDialog(QApplication::activeWindow(), message);
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        dialog->setAttribute(Qt::WA_ShowWithoutActivating);
        // Tied to the end of the dialog and not to a button, so the words are released as well
        // when the dialog goes down with its parent.
        QObject::connect(dialog, &QObject::destroyed, qApp, [message] { onScreen.remove(message.details); });
        dialog->show();
        // The timer is still inside its own timeout here, so it must not be deleted at once.
        wait->deleteLater();
    });
    wait->setSingleShot(true);
    wait->start(pause);  // a window that comes up just now would cover the message
}

QMessageBox::StandardButton MessageDlgCentered(QWidget* owner, const QString& Text) {
    return ShowMessage(owner, {.text = Text, .type = QMessageBox::NoIcon});
}

// The default is chosen here because ShowMessage would prefer a refusal: for Yes and No it takes
// No, while this gives Yes.
QMessageBox::StandardButton MessageDlgWithCaptions(const QString& Text, QMessageBox::Icon DlgType,
                                                   QMessageBox::StandardButtons Buttons,
                                                   const QStringList& Captions, const QString& Title) {
    return ShowMessage(
        QApplication::activeWindow(),
        {.text = Text,
         .caption = Title,
         .type = DlgType,
         .buttons = Buttons,
         .defaultButton = firstOf(Buttons, {QMessageBox::Ok, QMessageBox::Yes, QMessageBox::Retry}),
         .captions = Captions});
}
