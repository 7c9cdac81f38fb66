// The address book: its file, and its window.
#include <gtest/gtest.h>

#include <QDir>
#include <QLineEdit>
#include <QPushButton>
#include <QTableView>
#include <QTest>

#include "core/Config.h"
#include "core/Files.h"
#include "exchange/mail/AddrManagerForm.h"
#include "exchange/mail/AddressBook.h"
#include "platform/Installation.h"
#include "support/FileContent.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"

namespace {

// Gives each test an installation of its own with fresh singletons. The member "installation" is
// constructed before the constructor's body runs, so it is already in place when the singletons
// are freed and the configuration is read.
class AddressBookWindow : public testing::Test {
protected:
    AddressBookWindow() {
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        TConfig::GetInstance()->GetInfo()->InitializeObject();
    }
    ~AddressBookWindow() override { FreeAllSingletons(); }

    QString File() const {
        return TConfig::GetInstance()->GetInfo()->CommonAppDataDir() + "email_addresses.json";
    }
    // Each call replaces the window with a new one, so what it then lists comes from what was
    // saved and not from the state of the window before.
    void Open() {
        form = std::make_unique<TAddrManagerForm>();
        form->show();
    }
    QPushButton* Button(const char* name) const { return form->findChild<QPushButton*>(name); }
    void Type(const char* field, const QString& text) const {
        auto* edit = form->findChild<QLineEdit*>(field);
        edit->clear();
        edit->insert(text);
    }

    const TestInstallation installation;
    std::unique_ptr<TAddrManagerForm> form;
};

}  // namespace

TEST_F(AddressBookWindow, KeepsWhatWasEntered) {
    Open();
    EXPECT_FALSE(Button("Button4")->isEnabled()) << "nothing to apply";
    Type("Edit1", "Müller \"Ö\"");
    Type("Edit2", "nobody");
    {
        // The answers live only in this block, around the one click that is expected to raise a
        // message.
        PreparedAnswers answers;
        Button("Button1")->click();
        EXPECT_EQ(answers.Asked(), QStringList("No valid email address"));
    }
    // One entry may hold several addresses separated by semicolons, and they stay together as one
    // row.
    Type("Edit2", "m@b.example; n@b.example");
    Button("Button1")->click();
    // Button1 is not clicked for this address: Button4 takes in what still stands in the field,
    // then closes the window. The name is not typed again either, and the entry is listed without
    // one below.
    Type("Edit2", "solo@b.example");
    Button("Button4")->click();
    EXPECT_EQ(form->result(), QDialog::Accepted);
    EXPECT_EQ(form->FAddress, "solo@b.example");
    const QByteArray file = contentOf(File());
    // Where char is signed, each byte of a UTF-8 umlaut is negative. The check thus requires the
    // names to be written with JSON escapes.
    EXPECT_TRUE(std::all_of(file.begin(), file.end(), [](char c) { return c > 0; })) << "plain ASCII";

    Open();
    // A name is put in quotes and the quotes within it are doubled, so Müller "Ö" becomes "Müller
    // ""Ö""". An entry without a name is its bare address.
    EXPECT_EQ(form->GetEMailAddresses(),
              QStringList({"\"Müller \"\"Ö\"\"\" <m@b.example; n@b.example>", "solo@b.example"}));
    auto* grid = form->findChild<QTableView*>("MailAddrGrid");
    grid->selectRow(0);
    EXPECT_TRUE(Button("Button2")->isEnabled());
    EXPECT_FALSE(Button("Button1")->isEnabled()) << "it is there already";
    Button("Button2")->click();
    // The row is already deleted in the window here, but rejecting must leave the file as it was.
    form->reject();
    Open();
    EXPECT_EQ(form->GetEMailAddresses().size(), 2) << "Cancel deletes nothing";

    grid = form->findChild<QTableView*>("MailAddrGrid");
    grid->selectRow(0);
    Button("Button2")->setFocus();
    Button("Button2")->click();
    // The key goes to whichever widget has the focus after the deletion. It must save, and not
    // press the delete button a second time, which would cost the other entry.
    QTest::keyClick(form->focusWidget(), Qt::Key_Return);
    Open();
    EXPECT_EQ(form->GetEMailAddresses(), QStringList("solo@b.example")) << "Enter saves";
}

// Anna is selected in all three cases. A new address under her name changes her entry, and so does
// a new name for her address. When both differ, as for Berta, a second entry is added and Anna's
// stays.
TEST_F(AddressBookWindow, EnterChangesTheSelectedEntryUnlessItIsSomebodyElse) {
    struct Typed {
        const char *name, *address;
        QStringList left;
    };
    const QString anna = "\"Anna\" <a@old.example>";
    for (const Typed& typed : {Typed{"Anna", "a@new.example", {"\"Anna\" <a@new.example>"}},
                               {"Anna Berg", "a@old.example", {"\"Anna Berg\" <a@old.example>"}},
                               {"Berta", "b@old.example", {anna, "\"Berta\" <b@old.example>"}}}) {
        // Each case starts from a file with Anna alone, not from what the case before has left.
        QFile::remove(File());
        ASSERT_TRUE(AddressBook(File()).Save({{"Anna", "a@old.example"}}));
        Open();
        form->findChild<QTableView*>("MailAddrGrid")->selectRow(0);
        Type("Edit1", typed.name);
        Type("Edit2", typed.address);
        QTest::keyClick(form->findChild<QLineEdit*>("Edit2"), Qt::Key_Return);
        EXPECT_EQ(form->result(), QDialog::Accepted);
        EXPECT_EQ(form->FAddress, typed.left.last()) << "the recipient";
        Open();
        EXPECT_EQ(form->GetEMailAddresses(), typed.left);
    }
}

TEST_F(AddressBookWindow, ADamagedFileIsKept) {
    // The text breaks off inside the list. Its first entry would be readable, but the window is
    // expected to show none rather than a part.
    const QByteArray damaged = "{\"email addresses\": [{\"name\": \"A\", \"address\": \"a@b.example\"}, 5";
    WriteFile(File(), damaged);
    Open();
    EXPECT_TRUE(form->GetEMailAddresses().isEmpty());
    Type("Edit2", "new@b.example");
    Button("Button4")->click();
    EXPECT_TRUE(contentOf(File()).contains("new@b.example"));
    const QFileInfo file(File());
    // The old content moves to a name that begins with the file's own and ".damaged", while the
    // new address is saved under the usual name.
    const QStringList kept = file.dir().entryList({file.fileName() + ".damaged*"});
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(contentOf(file.path() + '/' + kept[0]), damaged);
}

TEST(AddressBook, TwoWhoChangeItLoseNothing) {
    const TestInstallation installation;
    const QString file = installation.path("addresses.json");
    AddressBook first(file), second(file);
    ASSERT_TRUE(first.Save({{"Berg", "berg@a.example"}, {"Lund", "lund@a.example"}}));
    // Both now know Berg and Lund. The first saves without Lund, then the second saves its older
    // list of Berg, Lund and Weiß. The result is Berg and Weiß: Save carries over only what its
    // owner has changed since loading, so Lund does not come back.
    QList<MailAddress> mine = first.Load(), others = second.Load();
    mine.removeLast();
    ASSERT_TRUE(first.Save(mine));
    others += MailAddress{"Weiß", "weiss@a.example"};
    ASSERT_TRUE(second.Save(others));
    EXPECT_EQ(first.Load(), (QList<MailAddress>{{"Berg", "berg@a.example"}, {"Weiß", "weiss@a.example"}}));
}
