// Gallery pages: sending and receiving studies by e-mail.
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QTimer>
#include <QTreeView>

#include "Gallery.h"
#include "core/Config.h"
#include "exchange/mail/AddrManagerForm.h"
#include "exchange/mail/EMailInterface.h"
#include "exchange/mail/MailList.h"
#include "exchange/mail/MailServerDialog.h"
#include "exchange/mail/MailSettingsForm.h"
#include "exchange/mail/SendMailForm.h"

namespace {

// The settings belong to the configuration that the whole program shares. What one page sets is
// still there for the next, so pages that depend on certain values set them anew.
TMailSettings& settings() {
    return *TConfig::GetInstance()->GetInfo()->GetMailSettings();
}

// Replaces both server accounts as a whole: a field not named here falls back to its default and
// keeps nothing from an earlier page.
void fillSettings() {
    settings().POP3 = {.Account = "reading2",
                       .EMail = "reading2@northgate.example",
                       .Password = "0123456789",
                       .ServerName = "pop.northgate.example",
                       .ServerPort = "995",
                       .UseSSLTLS = true};
    settings().SMTP = {.Account = "reading2",
                       .LoginType = "Simple Login",
                       .Password = "0123456789",
                       .ServerName = "mail.northgate.example",
                       .ServerPort = "587",
                       .UseSSLTLS = true};
    settings().UseInternalMailClient = true;
    settings().UseJpegCompression = true;
    settings().CompressionType = "4";
    settings().UseAnonymization = settings().UseEncryption = true;
    settings().EncryptionPassword = "01234567";
}

// Saves the address book to a file, so it has to run before the form that is to show it. The last
// entry has two addresses, divided by a semicolon.
void fillAddressBook() {
    AddressBook(TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "email_addresses.json")
        .Save({{"Berg, Thomas", "t.berg@harbour-clinic.example"},
               {"Ferrante, Lucia", "l.ferrante@northgate.example"},
               {"Haugen, Signe", "signe.haugen@northgate.example"},
               {"Marchetti, Paola", "paola.marchetti@lakeside.example"},
               {"Orthopaedics Lakeside", "images@lakeside.example"},
               {"Tumour board", "board@northgate.example; board@harbour-clinic.example"}});
}

// Calls `act` when the window is shown, to do what a person would do in it.
template <class Form>
Form* then(Form* form, std::function<void(Form&)> act) {
    // A delay of 0 means the next turn of the event loop, after the caller has had the chance to
    // show the form. With `form` as context the call is dropped if the form is deleted first, as
    // happens when `--texts` makes and deletes each page at once.
    QTimer::singleShot(0, form, [form, act = std::move(act)] { act(*form); });
    return form;
}

QWidget* makeLetter(bool isProtected) {
    fillSettings();
    fillAddressBook();
    // Must follow fillSettings, which switches anonymization on. Encryption stays on for both
    // letters.
    settings().UseAnonymization = isProtected;
    auto* letter = new TSendMailForm;
    TStudyInfo study;
    study.PatientName = "Marek, Anna";
    study.StudyDate = "20250514";
    study.StudyDescription = "Lumbar spine";
    letter->SetStudies({study});
    // The children are found by object name and type. findChild returns null when nothing matches
    // and the result is used at once, so a child renamed in the form must be renamed here too. The
    // form type is spelled out because it cannot be deduced through std::function from a lambda.
    return then<TSendMailForm>(letter, [](TSendMailForm& form) {
        form.findChild<QComboBox*>("ComboBox1")
            ->setEditText("\"Berg, Thomas\" <t.berg@harbour-clinic.example>");
        form.findChild<QLineEdit*>("Edit1")->setText("Lumbar spine, 14/05/2025");
        form.findChild<QPlainTextEdit*>("Memo1")->setPlainText(
            "Dear colleague,\n\nplease find the examination that we spoke about.\nYou will get the password "
            "by telephone.\n\nKind regards");
    });
}

// The subject serves as key as well, so mails in one list need different subjects. The size is cut
// to whole bytes: 0.004 megabytes become 4194.
MailboxEntry mail(const QString& subject, const QString& from, const QDateTime& date, double megabytes) {
    return {.key = subject,
            .size = qint64(megabytes * (1 << 20)),
            .head = {.subject = subject, .from = from, .to = {}, .cc = {}, .date = date},
            .part = ReadMailPart(subject)};
}

QWidget* makeMailbox() {
    fillSettings();
    return then<TEMailInterface>(new TEMailInterface, [](TEMailInterface& form) {
        // arg() puts the number in place of %1, giving "<PART1:3>" to "<PART3:3>" with the same
        // MsgID: three mails that carry one sending, dated 08:31:02, 08:31:40 and 08:32:12.
        const QString part = "DICOM-MAIL <PART%1:3> MsgID k7Qz2 :Thorax and abdomen";
        const QString lucia = "\"Ferrante, Lucia\" <l.ferrante@northgate.example>";
        const QDateTime day(QDate(2025, 5, 14), QTime(8, 31, 2));
        auto* list = form.findChild<QTreeView*>("lvHeaders");
        // The cast is unchecked: the view must have the MailList itself as its model, not a proxy
        // in front of it.
        static_cast<MailList*>(list->model())
            ->Append({mail("Appointment on Friday", "\"Haugen, Signe\" <s@northgate.example>",
                           day.addDays(-2), 0.004),
                      mail("Right knee for a second opinion", "\"Marchetti, Paola\" <p@lakeside.example>",
                           day.addDays(-1), 8.7),
                      mail(part.arg(1), lucia, day, 9.9), mail(part.arg(2), lucia, day.addSecs(38), 9.9),
                      mail(part.arg(3), lucia, day.addSecs(70), 3.2)});
        // Row 1 exists only after the mails have been appended.
        list->setCurrentIndex(list->model()->index(1, 0));
    });
}

}  // namespace

static const GalleryPage letter("mail-send", [] { return makeLetter(true); });
static const GalleryPage unprotected("mail-send-unprotected", [] { return makeLetter(false); });
static const GalleryPage mailbox("mail-mailbox", makeMailbox);
static const GalleryPage emptyMailbox("mail-mailbox-empty", [] { return new TEMailInterface; });
static const GalleryPage incoming("mail-server-pop3", [] {
    fillSettings();
    return new TMailServerDialog;
});
// Uses the same dialog as the page before; SelectSMTPSettings turns it to the outgoing server once
// it is built.
static const GalleryPage outgoing("mail-server-smtp", [] {
    fillSettings();
    auto* dialog = new TMailServerDialog;
    dialog->SelectSMTPSettings();
    return dialog;
});
static const GalleryPage options("mail-settings", [] {
    fillSettings();
    return then<TMailSettingsForm>(new TMailSettingsForm, [](TMailSettingsForm& form) {
        // The box is ticked before the click, so that applying already sees the change.
        form.findChild<QCheckBox*>("cbZIPPassword")->setChecked(true);
        form.findChild<QPushButton*>("btnApply")->click();
    });
});
static const GalleryPage book("mail-addresses", [] {
    fillAddressBook();
    return new TAddrManagerForm;
});
