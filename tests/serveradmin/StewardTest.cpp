// Steward's windows, used as a person would.
#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDir>
#include <QFile>
#include <QLineEdit>
#include <QProcess>
#include <QPushButton>
#include <QRadioButton>
#include <QSpinBox>
#include <QTableView>
#include <QTcpServer>
#include <QTest>
#include <QTreeWidget>

#include "ServerLib/DcmStatusServer.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "platform/InstanceLock.h"
#include "platform/Mailbox.h"
#include "platform/MessagePipe.h"
#include "platform/Messages.h"
#include "platform/StorageFolders.h"
#include "serveradmin/model/ServerFolders.h"
#include "serveradmin/model/StatusPipeClient.h"
#include "serveradmin/steward/AdminSheet.h"
#include "serveradmin/steward/CommandLine.h"
#include "support/FileContent.h"
#include "support/FreePort.h"
#include "support/SharedInstallation.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"
#include "ui/language/Language.h"

namespace {

// ASSERT_TRUE needs a function without a result and leaves only this one, so a test goes on after
// a failure here.
void write(const QString& path, const QByteArray& content) {
    QFile file(path);
    ASSERT_TRUE(file.open(QIODevice::WriteOnly));
    file.write(content);
}

// An installation with its language file. Messages get prepared answers.
class Steward : public testing::Test {
protected:
    // Change() with nothing to do writes a server.xml of defaults, so each test begins with a file
    // that can be loaded and compared.
    Steward() {
        EXPECT_TRUE(Installation::prepare());
        EXPECT_TRUE(ReadLanguageIni(Folders::languages() + "English.ini"));
        Change([](DcmConfiguration&) {});
    }
    // ReadLanguageIni() fills a state of the whole process, which would otherwise reach into the
    // next test.
    ~Steward() override { ForgetLanguage(); }

    // Writes server.xml with what `change` does to it.
    void Change(const std::function<void(DcmConfiguration&)>& change) {
        // Begins with what is stored, so several changes in one test add up.
        DcmConfiguration configuration = Stored();
        change(configuration);
        ASSERT_TRUE(configuration.Save(m_path));
    }
    // The result of Load() is not looked at. Without a file the caller gets the defaults, and that
    // is how the constructor comes to its first server.xml.
    DcmConfiguration Stored() const {
        DcmConfiguration configuration;
        configuration.Load(m_path);
        return configuration;
    }
    // The raw bytes, so that a comparison also notices a file that was written again with equal
    // settings in another form.
    QByteArray File() const { return contentOf(QString::fromStdString(m_path)); }
    // Dialogs are listed by name among the texts of the messages, so this finds the dialog for the
    // server and no message.
    bool ServerWasAsked() const { return m_answers.Asked().contains("ServerControlDlg"); }

    // Has to stay before m_path: members are initialised in the order of their declaration, and
    // the path is to be asked for when the test installation is in place.
    TestInstallation m_installation;
    PreparedAnswers m_answers;
    const std::string m_path = GetConfigurationFile();
};

// Steward's window, which is opened at once.
struct Sheet : CAdminSheet {
    // Page() depends on this, since isVisible() is false for a child of a window that is not
    // shown.
    Sheet() { show(); }

    // Chooses the page in the tree.
    QWidget* Page(const QString& name) {
        // Selects one entry after another until the page with this object name is visible, so the
        // pages before it are opened as well. Events are processed before each look because a page
        // may appear only then. If there is none, the sheet itself is returned: the caller gets no
        // null pointer, and control() can report what it misses.
        auto* tree = findChild<QTreeWidget*>();
        for (QTreeWidgetItemIterator entry(tree); *entry; ++entry) {
            tree->setCurrentItem(*entry);
            QCoreApplication::processEvents();
            QWidget* page = findChild<QWidget*>(name);
            if (page && page->isVisible()) return page;
        }
        ADD_FAILURE() << "no page " << name.toStdString();
        return this;
    }
    // click() does nothing on a disabled button, so a test that sees its effect also knows that
    // the button was enabled.
    void Press(const char* button) { findChild<QPushButton*>(button)->click(); }
};

// Throws instead of returning null, so a wrong name fails the test with that name in the message
// and not with a crash.
template <class Widget>
Widget* control(QWidget* page, const char* name) {
    auto* found = page->findChild<Widget*>(name);
    if (!found) throw std::runtime_error(std::string("no control ") + name);
    return found;
}

// Types over the selected old text key by key, so the checks for typed input apply, which
// setText() would pass by. An empty text types nothing and leaves the field as it was, which is
// why tests empty a field with clear().
void enter(QLineEdit* edit, const QString& text) {
    edit->selectAll();
    QTest::keyClicks(edit, text);
}

void enter(QSpinBox* number, const QString& text) {
    number->selectAll();
    QTest::keyClicks(number, text);
}

// A text that is not in the list gives -1 and takes the selection away. The test of the rules uses
// that to leave the syntax open.
void choose(QComboBox* list, const QString& text) {
    list->setCurrentIndex(list->findText(text));
}

}  // namespace

TEST_F(Steward, EveryTextIsInBothLanguageFiles) {
    for (const char* language : {"English.ini", "Deutsch.ini"}) {
        ASSERT_TRUE(ReadLanguageIni(Folders::languages() + language));
        const CCaptionTable captions;
        // GetCaption() puts (*) behind a built-in text that stands in for a missing one, so this
        // finds each id that the language file lacks.
        for (const auto& [id, english] : BuiltInCaptions())
            EXPECT_FALSE(captions.GetCaption(id).endsWith("(*)")) << language << ' ' << id;
    }
    EXPECT_TRUE(m_answers.Asked().isEmpty());
}

TEST_F(Steward, CaptionsAreReadAsTheyStand) {
    const QString path = m_installation.path("own.ini");
    write(path,
          "[General]\nSteward.1=no\n[Steward]\nSteward.2101= two  words \nOther.2=no\nSteward.3=a\\nb\n"
          "Steward.4=old\nSteward.4=new\nSteward.=zero\nSteward.5=end [\nSteward.2=behind\n");
    CCaptionTable captions;
    captions.SetDefaults();
    captions.Load(path);
    const std::pair<int, const char*> expected[] = {{1, "OK (*)"}, {2101, "two  words"}, {3, "a\nb"},
                                                    {4, "new"},    {0, "zero"},          {2, "Cancel (*)"},
                                                    {5, "???"}};
    for (const auto& [id, text] : expected) EXPECT_EQ(captions.GetCaption(id), text) << id;

    // A file without the section is reported and leaves the captions loaded before as they are.
    // The message is the first one, so the odd lines above were read without complaint.
    write(path, "[General]\nLanguage=English\n");
    captions.Load(path);
    EXPECT_TRUE(m_answers.Asked().value(0).contains("Can not find the section '[Steward]'"));
    EXPECT_EQ(captions.GetCaption(4), "new");
}

TEST_F(Steward, LookingAtEveryPageChangesNothing) {
    // The file has values that the pages cannot show, or that nobody could enter there.
    Change([](DcmConfiguration& c) {
        c.server.advanced.sendtimeout = -1;
        c.server.advanced.maxassociations = 700;
        c.server.advanced.grouplengthencoding = 0;
        c.server.advanced.charset = "ISO_IR 999";
        c.server.logging.loglevel = 25000;
        c.server.logging.enabled = false;
        c.server.general.aetitle = "back\\slash";
        c.routing.AddRule("CT", "PACS", "pacs_1", 104, EXS_JPEG2000);
        c.SetPassword({});
    });
    const QByteArray before = File();
    Sheet sheet;
    // Selects each entry down to this page on the way, and every page opened has the chance to
    // alter a value it cannot show.
    sheet.Page("routingRules");
    sheet.Press("btnOK");
    EXPECT_FALSE(sheet.isVisible());
    EXPECT_EQ(File(), before);
    // Neither a message nor the dialog for the server may come up when there is nothing to save.
    EXPECT_TRUE(m_answers.Asked().isEmpty()) << m_answers.Asked().join('\n').toStdString();
}

TEST_F(Steward, OnlyWhatWasChangedIsWritten) {
    using Configuration = DcmConfiguration;
    // What a person does on the page, and the same change made directly in the configuration.
    struct Case {
        const char* page;
        std::function<void(QWidget*)> person;
        std::function<void(Configuration&)> change;
    };
    // The sheet tries whether a port can be used before it saves, so the number entered must
    // belong to a port that is free.
    const FreePort free;
    // The field for the title takes no backslash: typing A\B_1 leaves AB_1. Ticking
    // connectiontimeoutOn without a number gives 30 seconds' worth of no further entry, the value
    // 30.
    const Case cases[] = {
        {"server", [](QWidget* p) { enter(control<QLineEdit>(p, "aetitle"), "A\\B_1"); },
         [](Configuration& c) { c.server.general.aetitle = "AB_1"; }},
        {"server", [&](QWidget* p) { enter(control<QSpinBox>(p, "port"), QString::number(free)); },
         [&](Configuration& c) { c.server.general.port = uint16_t(free); }},
        {"server", [](QWidget* p) { choose(control<QComboBox>(p, "storagexfer"), "RLE (lossless)"); },
         [](Configuration& c) { c.server.general.storagexfer = 5; }},
        {"server", [](QWidget* p) { control<QRadioButton>(p, "storageformat1")->click(); },
         [](Configuration& c) { c.server.general.storageformat = 1; }},
        {"serverLogging", [](QWidget* p) { enter(control<QSpinBox>(p, "maxsize"), "2097152"); },
         [](Configuration& c) { c.server.logging.maxsize = 2097152; }},
        {"associations", [](QWidget* p) { control<QRadioButton>(p, "mode0")->click(); },
         [](Configuration& c) { c.server.assoccontrol.mode = 0; }},
        {"advanced", [](QWidget* p) { choose(control<QComboBox>(p, "grouplengthencoding"), "Remove"); },
         [](Configuration& c) { c.server.advanced.grouplengthencoding = 1; }},
        {"advanced",
         [](QWidget* p) {
             // Both steps are needed, since the box without a character set is refused, see
             // WrongEntriesAreRefusedInWords.
             control<QCheckBox>(p, "addcharset")->click();
             choose(control<QComboBox>(p, "charset"), "Japanese (ISO_IR 13)");
         },
         [](Configuration& c) {
             c.server.advanced.addcharset = true;
             c.server.advanced.charset = "ISO_IR 13";
         }},
        {"overflow",
         [](QWidget* p) {
             // The mode alone is refused as well, because the number of days must be from 1 to
             // 10000.
             control<QRadioButton>(p, "mode1")->click();
             enter(control<QSpinBox>(p, "maxdayslocal"), "30");
         },
         [](Configuration& c) { c.overflow.general = {.mode = 1, .maxdayslocal = 30}; }},
        {"routing", [](QWidget* p) { control<QCheckBox>(p, "connectiontimeoutOn")->click(); },
         [](Configuration& c) { c.autorouting.general.connectiontimeout = 30; }},
        {"routing", [](QWidget* p) { enter(control<QSpinBox>(p, "retries"), "7"); },
         [](Configuration& c) { c.routing.retries = 7; }},
        {"routingLogging", [](QWidget* p) { choose(control<QComboBox>(p, "loglevel"), "DEBUG"); },
         [](Configuration& c) { c.autorouting.logging.loglevel = 10000; }},
    };
    // The cases share one server.xml, and each starts from what the one before has saved. The
    // whole configuration is compared, so a page that also alters some other setting fails here.
    for (const Case& each : cases) {
        Configuration expected = Stored();
        each.change(expected);
        Sheet sheet;
        each.person(sheet.Page(each.page));
        sheet.Press("btnOK");
        EXPECT_FALSE(sheet.isVisible()) << each.page;
        EXPECT_TRUE(Stored() == expected) << each.page << '\n' << File().toStdString();
    }
    // Each save leads to the server exactly once.
    EXPECT_EQ(m_answers.Asked().count("ServerControlDlg"), std::size(cases));
}

TEST_F(Steward, WhatAnotherProgramChangesMeanwhileStays) {
    // Has to be open before the file changes, so that it holds the older title and port. On
    // saving, only the size of the log may go from the sheet into the file.
    Sheet sheet;
    Change([](DcmConfiguration& other) {
        other.server.general.aetitle = "OTHER";
        other.server.general.port = 11112;
    });
    enter(control<QSpinBox>(sheet.Page("serverLogging"), "maxsize"), "2097152");
    sheet.Press("btnOK");
    EXPECT_EQ(Stored().server.general.aetitle, "OTHER");
    EXPECT_EQ(Stored().server.general.port, 11112);
    EXPECT_EQ(Stored().server.logging.maxsize, 2097152);
}

TEST_F(Steward, TheDatabaseStaysWhereItIsShownWhenTheImageboxMoves) {
    const QString former = m_installation.path("former"), next = m_installation.path("next");
    // An empty database means that it lies in the imagebox, and the page shows that folder.
    Change([&](DcmConfiguration& file) {
        file.server.general.imagebox = former.toStdString();
        file.server.general.database.clear();
    });
    // First only the title changes, and the database stays empty in the file. Then the imagebox
    // moves from former to next. An empty entry would now lead to next, so the folder shown so far
    // has to be written out. The round that moves must come last because the next sheet would find
    // its result.
    for (const bool moves : {false, true}) {
        Sheet sheet;
        QWidget* page = sheet.Page("server");
        EXPECT_EQ(control<QLineEdit>(page, "database")->text(), former);
        enter(control<QLineEdit>(page, moves ? "imagebox" : "aetitle"), moves ? next : "TITLE");
        sheet.Press("btnOK");
        EXPECT_EQ(Stored().server.general.database, moves ? former.toStdString() : std::string());
    }
    EXPECT_EQ(Stored().server.general.imagebox, next.toStdString());
}

TEST_F(Steward, WrongEntriesAreRefusedInWords) {
    struct Case {
        const char* page;
        std::function<void(QWidget*)> person;
        const char* message;
    };
    // Occupies a port until the test ends, for the case with a port in use.
    QTcpServer other;
    ASSERT_TRUE(other.listen(QHostAddress::AnyIPv4));
    // Each case goes to a sheet of its own and leaves exactly one entry wrong, so the last message
    // belongs to it. For the overflow it is enough to choose the mode, as the number of days in
    // the default file is out of range.
    const Case cases[] = {
        {"server", [](QWidget* p) { control<QLineEdit>(p, "aetitle")->clear(); }, "Enter an AE title!"},
        {"server", [](QWidget* p) { control<QLineEdit>(p, "imagebox")->clear(); },
         "Enter a path for the imagebox!"},
        {"server", [](QWidget* p) { enter(control<QLineEdit>(p, "database"), "images"); },
         "Enter a path for the database!"},
        {"server", [](QWidget* p) { enter(control<QSpinBox>(p, "port"), "0"); },
         "Enter a number from 1 to 65535!"},
        {"server",
         [&](QWidget* p) { enter(control<QSpinBox>(p, "port"), QString::number(other.serverPort())); },
         "This port cannot be used: The bound address is already in use"},
        {"serverLogging", [](QWidget* p) { enter(control<QSpinBox>(p, "maxsize"), "12"); },
         "Enter a number from 1048576 to 1048576000!"},
        {"overflow", [](QWidget* p) { control<QRadioButton>(p, "mode1")->click(); },
         "Enter a number from 1 to 10000!"},
        {"advanced", [](QWidget* p) { control<QCheckBox>(p, "addcharset")->click(); },
         "Select a character set!"},
        {"routing",
         [](QWidget* p) {
             control<QRadioButton>(p, "mode1")->click();
             control<QLineEdit>(p, "aetitle")->clear();
         },
         "Enter an AE title!"},
        {"associations", [](QWidget* p) { control<QLineEdit>(p, "profile")->clear(); },
         "Enter a profile name!"},
        {"password",
         [](QWidget* p) {
             control<QCheckBox>(p, "enabled")->click();
             enter(control<QLineEdit>(p, "password"), "secret");
             enter(control<QLineEdit>(p, "repetition"), "Secret");
         },
         "The two passwords differ."},
    };
    const QByteArray before = File();
    for (const Case& each : cases) {
        Sheet sheet;
        QWidget* page = sheet.Page(each.page);
        each.person(page);
        sheet.Press("btnOK");
        EXPECT_TRUE(sheet.isVisible()) << each.message;
        EXPECT_EQ(m_answers.Asked().last(), each.message);
        auto* tree = sheet.findChild<QTreeWidget*>();
        // Tries to leave for the first page in the tree. The sheet has to stay on the page with
        // the wrong entry, or come back to it once the events are processed. For serverLogging
        // either outcome is accepted.
        tree->setCurrentItem(tree->topLevelItem(0)->child(0));
        QCoreApplication::processEvents();
        QCoreApplication::processEvents();
        EXPECT_TRUE(page->isVisible() || each.page == std::string("serverLogging")) << each.message;
    }
    // Compared after all cases, so not one of the refused entries has reached the file.
    EXPECT_EQ(File(), before);
    EXPECT_FALSE(ServerWasAsked());
}

TEST_F(Steward, ANumberAboveItsLimitCannotBeTyped) {
    Sheet sheet;
    auto* port = control<QSpinBox>(sheet.Page("server"), "port");
    // The first four keys make 6553. The last would make 65536, more than 65535, and is not taken.
    enter(port, "65536");
    EXPECT_EQ(port->value(), 6553);
}

TEST_F(Steward, CancelChangesNothing) {
    const QByteArray before = File();
    Sheet sheet;
    enter(control<QLineEdit>(sheet.Page("server"), "aetitle"), "OTHER");
    sheet.Press("btnCancel");
    EXPECT_FALSE(sheet.isVisible());
    EXPECT_EQ(File(), before);
    // With a readable file the entry is dropped without a question, unlike in the next test.
    EXPECT_TRUE(m_answers.Asked().isEmpty());
}

TEST_F(Steward, AnUnreadableFileIsReportedAndKept) {
    // Cut off within a tag, so the XML cannot be loaded. The title MINE later tells this file from
    // one with defaults.
    const QByteArray damaged = "<Quorin><server><general aetitle=\"MINE\"";
    const QString path = QString::fromStdString(m_path);
    write(path, damaged);
    {
        Sheet sheet;
        EXPECT_EQ(m_answers.Asked().value(0), "Failed to load configuration file.");
        // Answers are prepared before the click that leads to the question. With No the sheet
        // stays open, with Yes it closes, and neither touches the file.
        m_answers.Press(QMessageBox::No);
        sheet.Press("btnCancel");
        EXPECT_TRUE(sheet.isVisible());
        m_answers.Press(QMessageBox::Yes);
        sheet.Press("btnCancel");
        EXPECT_FALSE(sheet.isVisible());
    }
    EXPECT_EQ(File(), damaged);

    // The second sheet begins with defaults. A refused entry comes first, to show that the damaged
    // file is left alone until the check of the entries has succeeded.
    Sheet sheet;
    QWidget* page = sheet.Page("password");
    control<QCheckBox>(page, "enabled")->click();
    enter(control<QLineEdit>(page, "password"), "secret");
    sheet.Press("btnOK");
    EXPECT_EQ(m_answers.Asked().last(), "The two passwords differ.");
    EXPECT_EQ(File(), damaged);
    // Takes the password back, so nothing is wrong any more and the defaults are saved: the title
    // is SERVER, not MINE.
    control<QCheckBox>(page, "enabled")->click();
    sheet.Press("btnOK");
    EXPECT_EQ(Stored().server.general.aetitle, "SERVER");
    const QDir folder = QFileInfo(path).dir();
    const QStringList kept = folder.entryList({"server.xml.damaged*"});
    // Exactly one copy, so the refused attempt before has not set the file aside.
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(contentOf(folder.filePath(kept[0])), damaged);
}

TEST_F(Steward, AFailedSaveKeepsTheEntries) {
    Sheet sheet;
    enter(control<QLineEdit>(sheet.Page("server"), "aetitle"), "OTHER");
    const QString path = QString::fromStdString(m_path);
    // The sheet has loaded the file by now. A folder that is not empty takes its place, and a file
    // cannot replace that, whatever rights the user of the test has.
    ASSERT_TRUE(QFile::remove(path) && QDir().mkpath(path + "/in the way"));
    sheet.Press("btnOK");
    EXPECT_TRUE(sheet.isVisible());
    // Behind the bracket comes the reason, whose wording the test leaves open.
    EXPECT_TRUE(m_answers.Asked().last().startsWith("Failed to save configuration to: '" + path + "' ("));
    // The server must not be turned to for settings that were not saved.
    EXPECT_FALSE(ServerWasAsked());
}

TEST_F(Steward, PasswordGuardsThePages) {
    const auto set = [](const QString& password) {
        Sheet sheet;
        QWidget* page = sheet.Page("password");
        // click() switches over, so a box that is ticked already has to be left alone.
        if (!control<QCheckBox>(page, "enabled")->isChecked()) control<QCheckBox>(page, "enabled")->click();
        for (const char* field : {"password", "repetition"}) enter(control<QLineEdit>(page, field), password);
        sheet.Press("btnOK");
    };
    const auto person = [](const QString& password) {
        // Stands in for the person at the dialog. A wrong password leaves it open after OK, and
        // reject() then ends it like Cancel, so result() tells the sheet which of the two it was.
        return [password](QDialog& dialog) {
            dialog.show();
            enter(control<QLineEdit>(&dialog, "password"), password);
            control<QPushButton>(&dialog, "btnOK")->click();
            if (dialog.isVisible()) dialog.reject();
            return dialog.result();
        };
    };
    set("geheim");
    const std::string digest = Stored().GetPassword();
    ASSERT_FALSE(digest.empty());

    // Prepared before the sheet exists, because the question comes while it opens.
    m_answers.Use(person("falsch"));
    {
        Sheet locked;
        EXPECT_EQ(m_answers.Asked().last(), "The entered password is wrong.");
        // Without the password the pages are not even created, so there is nothing to read or
        // change. OK then only closes the window.
        EXPECT_FALSE(locked.findChild<QWidget*>("server"));
        EXPECT_FALSE(control<QPushButton>(&locked, "start")->isEnabled());
        locked.Press("btnOK");
        EXPECT_FALSE(locked.isVisible());
    }
    m_answers.Use(person("geheim"));
    {
        Sheet open;
        enter(control<QLineEdit>(open.Page("server"), "aetitle"), "CHANGED");
        open.Press("btnOK");
    }
    EXPECT_EQ(Stored().server.general.aetitle, "CHANGED");
    // Another page was changed, and the stored password has to stay exactly as it was.
    EXPECT_EQ(Stored().GetPassword(), digest);

    m_answers.Use(person("geheim"));
    {
        Sheet open;
        // Clearing the box is enough to remove the password. It takes no second entry, as the
        // sheet was opened with it.
        control<QCheckBox>(open.Page("password"), "enabled")->click();
        open.Press("btnOK");
    }
    EXPECT_FALSE(Stored().HasPassword());
}

TEST_F(Steward, RulesAreAddedChangedAndDeleted) {
    const auto person = [](const QString& filter, const QString& host, const QString& syntax) {
        // Fills in the dialog for a rule. The port is not touched, so the 104 in the rules
        // expected below is what the dialog offers. If OK is refused, the dialog has not been
        // accepted, and result() adds no rule.
        return [=](QDialog& dialog) {
            dialog.show();
            enter(control<QLineEdit>(&dialog, "filteraet"), filter);
            enter(control<QLineEdit>(&dialog, "aetitle"), "PACS");
            enter(control<QLineEdit>(&dialog, "host"), host);
            choose(control<QComboBox>(&dialog, "syntax"), syntax);
            control<QPushButton>(&dialog, "btnOK")->click();
            return dialog.result();
        };
    };
    Sheet sheet;
    QWidget* page = sheet.Page("routingRules");
    auto* list = control<QTableView>(page, "rules");
    const auto press = [page](const char* name) { control<QPushButton>(page, name)->click(); };

    // Wildcards are refused as senders, alone or within a title.
    for (const char* filter : {"*", "CT?"}) {
        m_answers.Use(person(filter, "pacs-ct_1", "RLE Lossless"));
        press("add");
        EXPECT_EQ(m_answers.Asked().last(),
                  "Enter the AE title of a sender! Each sender needs a rule of its own.");
    }
    m_answers.Use(person("CT", "pacs-ct_1", {}));
    press("add");
    EXPECT_EQ(m_answers.Asked().last(), "Select a transfer syntax!");
    // The second CT has the same sender and destination as the first and is refused, which leaves
    // two rows.
    for (const char* filter : {"CT", "MR", "CT"}) {
        m_answers.Use(person(filter, "pacs-ct_1", "RLE Lossless"));
        press("add");
    }
    EXPECT_EQ(m_answers.Asked().last(),
              "There is a rule for this sender and this destination AE title already!");
    ASSERT_EQ(list->model()->rowCount(), 2);
    // The row of MR, which the edit turns into the rule for US in the same place.
    list->selectRow(1);
    m_answers.Use(person("US", "10.0.0.7", "JPEG Baseline"));
    press("edit");
    press("delete");  // without a prepared answer it is "No"
    ASSERT_EQ(list->model()->rowCount(), 2);
    // Deleting is not offered while both rows are selected.
    list->selectAll();
    EXPECT_FALSE(control<QPushButton>(page, "delete")->isEnabled());

    sheet.Press("btnOK");
    const std::vector<DcmRoutingRule> expected{{"CT", "PACS", "pacs-ct_1", 104, EXS_RLELossless},
                                               {"US", "PACS", "10.0.0.7", 104, EXS_JPEGProcess1}};
    EXPECT_TRUE(Stored().routing.rules == expected);
    // Nothing here has ticked the box for it, yet forwarding is on once the rules are saved.
    EXPECT_TRUE(Stored().autorouting.general.enabled);

    // Who has switched it off keeps it so with one more rule.
    Change([](DcmConfiguration& c) { c.autorouting.general.enabled = false; });
    // Opened after the change, so it starts with forwarding switched off.
    Sheet later;
    m_answers.Use(person("MR", "pacs-ct_1", "RLE Lossless"));
    control<QPushButton>(later.Page("routingRules"), "add")->click();
    later.Press("btnOK");
    EXPECT_EQ(Stored().routing.rules.size(), 3u);
    EXPECT_FALSE(Stored().autorouting.general.enabled);
}

TEST_F(Steward, StudiesLeftBehindAreToldBeforeAnotherFolderIsUsed) {
    // Four folders follow: 1.2.3 is only in old, 1.2.4 is in both, and .received is no study. That
    // makes the 1 in the message below.
    Change(
        [&](DcmConfiguration& c) { c.server.general.imagebox = m_installation.path("old").toStdString(); });
    for (const char* study : {"old/1.2.3", "old/1.2.4", "old/.received", "new/1.2.4"})
        ASSERT_TRUE(QDir().mkpath(m_installation.path(study)));
    const QByteArray before = File();
    Sheet sheet;
    enter(control<QLineEdit>(sheet.Page("server"), "imagebox"), m_installation.path("new"));
    // No answer is prepared, which counts as No: the sheet stays open and the file as it was.
    sheet.Press("btnOK");
    EXPECT_TRUE(m_answers.Asked().last().contains("that the new one lacks: 1."));
    EXPECT_TRUE(sheet.isVisible());
    EXPECT_EQ(File(), before);
    // An image that still waits in the old folder. The question about it comes before the one
    // about studies, since it is the last one asked when the answer is No.
    const QString waiting = m_installation.path("old/.forwarding/1/");
    ASSERT_TRUE(QDir().mkpath(waiting) && QFile(waiting + "image").open(QFile::WriteOnly));
    sheet.Press("btnOK");
    EXPECT_TRUE(m_answers.Asked().last().contains("waiting to be forwarded"));
    EXPECT_EQ(File(), before);
    // One Yes for each of the two questions.
    m_answers.Press(QMessageBox::Yes).Press(QMessageBox::Yes);
    sheet.Press("btnOK");
    EXPECT_FALSE(sheet.isVisible());
    EXPECT_NE(File(), before);
}

TEST_F(Steward, AMissingFolderIsBegunAnewOnlyWhenThePersonWantsIt) {
    const QString box = m_installation.path("box");
    // Made, marked and deleted again, so the folder counts as one that was in use and is gone, not
    // as one that is new.
    ASSERT_TRUE(QDir().mkdir(box) && StorageFolders::mark(box) && QDir(box).removeRecursively());
    Change([&](DcmConfiguration& c) { c.server.general.imagebox = box.toStdString(); });
    Sheet sheet;
    // Without a prepared answer the question ends with No: the server is not started, and the
    // folder is still missing.
    sheet.Press("start");
    EXPECT_EQ(m_answers.Details().last(), box + '/');
    EXPECT_FALSE(ServerWasAsked());
    EXPECT_TRUE(StorageFolders::isMissing(box));
    m_answers.Press(QMessageBox::Yes);
    sheet.Press("start");
    EXPECT_TRUE(ServerWasAsked());
    // Yes has also settled the state of the folder, so the question does not come back.
    EXPECT_FALSE(StorageFolders::isMissing(box));
}

TEST_F(Steward, HowTheServerStartsIsWhatIsInstalled) {
    const FreePort port;
    Change([&](DcmConfiguration& c) {
        c.server.control.mode = 1;  // as in settings from another computer
        c.server.general.port = uint16_t(port);
    });
    {
        Sheet sheet;
        // The page shows what is installed on this computer and not the 1 from the file. This
        // difference must not count as a change, or OK would save it.
        EXPECT_TRUE(control<QRadioButton>(sheet.Page("serverControl"), "mode0")->isChecked());
        EXPECT_FALSE(sheet.IsModified());
    }
    // Hides the template control() from here on, so pages have to be looked at before this line.
    ServerControl control;
    // No service is installed, and removing it succeeds all the same.
    EXPECT_TRUE(control.UninstallService().succeeded()) << "it is as wanted";
    // Really starts the server, which is why the settings above name a free port.
    EXPECT_TRUE(control.StartServer(ServerControl::InstalledMode()).succeeded());
    EXPECT_TRUE(control.StopServer().succeeded());
}

TEST_F(Steward, AServerThatRefusesToStopKeepsItsSettings) {
    const QByteArray before = File();
    // Stands in for a running server that answers but does not agree to stop. Then -n with a title
    // and a port gives 1 and saves nothing.
    DcmStatusServer server(nullptr, true);
    ASSERT_TRUE(server.Start(Messages::statusPipe));
    EXPECT_EQ(CommandLine::HandleCommandLine({"-n", "OTHER", "11113"}), 1);
    EXPECT_EQ(File(), before);
    // Gives the name of the pipe free for the next one.
    server.Stop(-1);
    {
        // Accepts a connection but never answers, so the request has to end by itself. The block
        // closes it before the last call.
        MessagePipeServer hangs(Messages::statusPipe);
        ASSERT_TRUE(hangs.listen());
        EXPECT_EQ(CommandLine::HandleCommandLine({"-n", "OTHER", "11113"}), 1);
        EXPECT_EQ(File(), before);
    }
    // Nobody holds the pipe any more, so there is nothing to stop, and the same command saves its
    // values.
    EXPECT_EQ(CommandLine::HandleCommandLine({"-n", "OTHER", "11113"}), 0);
    EXPECT_EQ(Stored().server.general.port, 11113);
}

TEST_F(Steward, WhoeverFindsItOpenForAnotherUserIsTold) {
    // The test holds the lock in place of the other user. As it has no window of that name yet,
    // Steward finds the lock taken but nobody to bring to the front.
    InstanceLock otherUser(Messages::stewardLock);
    ASSERT_TRUE(otherUser.lock());
    QProcess steward;
    steward.start(QCoreApplication::applicationDirPath() + "/Steward", QStringList());
    // Only a Steward with an open window answers.
    const auto hasWindow = [] {
        return Mailbox::send(Mailbox::find("CAdminSheet"), {.number = Messages::bringToFront}) == 1;
    };
    // Steward is a process of its own here, so its window has to be waited for. The minute is a
    // limit and not a delay.
    EXPECT_TRUE(QTest::qWaitFor(hasWindow, 60000));
    // Has to be gone before the test opens a mailbox of the same name and uses the QProcess again.
    steward.terminate();
    EXPECT_TRUE(steward.waitForFinished());

    // A window of this user can belong to a program in another folder, or to one that was replaced meanwhile.
    Mailbox ownWindow("CAdminSheet", [](const MailMessage&) { return 1; });
    ASSERT_TRUE(ownWindow.open());
    steward.start(QCoreApplication::applicationDirPath() + "/Steward", QStringList());
    // This time a window answers with 1, and Steward ends without anybody closing it.
    EXPECT_TRUE(QTest::qWaitFor([&] { return steward.state() == QProcess::NotRunning; }, 60000));
}

// Ordinary users may not stop the service of all users, and Steward then saves nothing.
TEST_F(Steward, AUserIsToldHowAnAdministratorCanSaveForAll) {
    // Runs the test within an installation for all users and tells whether that could be set up.
    // An ASSERT in it only leaves the lambda, not the test.
    const bool isPossible = RunInSharedInstallation([&] {
        ASSERT_TRUE(Installation::prepare());
        // Listens without answering, so the attempt to stop the server has to fail.
        MessagePipeServer hangs(Messages::statusPipe);
        ASSERT_TRUE(hangs.listen());
        // The dialog works on its own and closes when it gives up, so the answer only shows it and
        // waits. Pressing a button would hide how it ends.
        m_answers.Use([](QDialog& dialog) {
            dialog.show();
            EXPECT_TRUE(QTest::qWaitFor([&] { return !dialog.isVisible(); }, 60000));
            return dialog.result();
        });
        Sheet sheet;
        enter(control<QLineEdit>(sheet.Page("server"), "aetitle"), "OTHER");
        sheet.Press("btnOK");
        // The reason comes first, then the command for an administrator, with the full path of
        // this installation.
        EXPECT_EQ(m_answers.Details().last(),
                  "The server does not answer.\nsudo " + Folders::program() + "Steward");
    });
    if (!isPossible) GTEST_SKIP() << "no view of its own";
}

TEST_F(Steward, TheServerIsStartedRestartedAndStopped) {
    const FreePort first, second;
    // CarryOut() gives back what went wrong, so a size of 0 stands for success.
    const auto run = [](ServerControlRequest::Action action) {
        return ServerControlRequest{.action = action}.CarryOut({}).size();
    };
    Change([&](DcmConfiguration& c) { c.server.general.port = uint16_t(first); });
    // Nothing runs yet, and a restart then simply starts the server.
    EXPECT_EQ(run(ServerControlRequest::Restart), 0u);
    EXPECT_TRUE(IsServerRunning());
    {
        // A sheet opened now has to learn the state from the running server: only stopping makes
        // sense.
        Sheet sheet;
        EXPECT_FALSE(control<QPushButton>(&sheet, "start")->isEnabled());
        EXPECT_TRUE(control<QPushButton>(&sheet, "stop")->isEnabled());
    }
    // The port changes while the server still listens on the first one. The restart has to end the
    // old process before it starts one with the new settings.
    Change([&](DcmConfiguration& c) { c.server.general.port = uint16_t(second); });
    EXPECT_EQ(run(ServerControlRequest::Restart), 0u);
    EXPECT_TRUE(IsServerRunning());
    // Also keeps the server from outliving the test and its installation.
    EXPECT_EQ(run(ServerControlRequest::Stop), 0u);
    EXPECT_FALSE(IsServerRunning());
}
