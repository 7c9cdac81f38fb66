// The window in which outside programs are set up.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QTest>
#include <QToolButton>

#include "core/Config.h"
#include "exchange/tools/ExtConfigForm.h"
#include "platform/Installation.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"

namespace {

// One "setup" serves all windows a test opens. Saving in a window changes it, so the tests can
// read the result there, and "changes" counts how often the window reports a change.
class ExtConfigWindow : public testing::Test {
protected:
    ExtConfigWindow() {
        FreeAllSingletons();
        EXPECT_TRUE(Installation::prepare());
        TConfig::GetInstance()->GetInfo()->InitializeObject();
    }
    ~ExtConfigWindow() override {
        // As a member, the window would otherwise live until after the destructor's body, when the
        // singletons are already freed.
        form.reset();
        FreeAllSingletons();
    }

    void Open() {
        form = std::make_unique<TExtConfigForm>(setup);
        form->FOnConfigChanged = [this] { ++changes; };
        form->show();
    }
    void Click(const char* button) const { form->findChild<QAbstractButton*>(button)->click(); }
    QListWidget& List() const { return *form->findChild<QListWidget*>(); }
    void Type(const char* field, const QString& text) const {
        auto* edit = form->findChild<QLineEdit*>(field);
        edit->clear();
        edit->insert(text);
    }
    // Setting the index from code does not emit activated(), which Qt keeps for choices by the
    // user, so the signal is sent by hand.
    void Choose(const char* name, int index) const {
        auto* box = form->findChild<QComboBox*>(name);
        box->setCurrentIndex(index);
        emit box->activated(index);
    }

    const TestInstallation installation;
    // It needs the installation's path and so must stay declared after "installation".
    TExtToolConfigSetup setup{installation.path("Config/")};
    std::unique_ptr<TExtConfigForm> form;
    int changes = 0;
};

}  // namespace

TEST_F(ExtConfigWindow, ProgramsAreMadeOrderedAndSaved) {
    Open();
    for (int i = 0; i < 3; ++i) Click("btnNew");
    // The entry made last is the selected one, so the third becomes "Hip". The button moves it
    // from row 2 to 1 and Ctrl+Up from 1 to 0; the other two keep their order.
    Type("edName", "Hip");
    Type("edTarget", "/jobs");
    form->findChild<QCheckBox*>("chkDICOMDIR")->click();
    Click("btnUp");
    QTest::keyClick(&List(), Qt::Key_Up, Qt::ControlModifier);
    Click("btnUp");  // the entry is the first one already
    Click("btnSave");
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(setup.GetConfigNames(), QStringList({"Hip", "New Configuration", "New Configuration 1"}));
    EXPECT_TRUE(setup.Configurations[0].DICOMDIRShallBeWritten);

    Open();
    ASSERT_EQ(List().count(), 3);
    List().setCurrentRow(0);
    Choose("cbTransferType", ApplicationCall);
    EXPECT_FALSE(form->findChild<QLineEdit*>("edTarget")->isEnabled());
    Click("btnSave");
    // "/jobs" and the DICOMDIR mark were saved before. They do not apply to a program call, so
    // saving empties them instead of keeping values that the window has disabled.
    EXPECT_EQ(setup.Configurations[0].Target, "");
    EXPECT_FALSE(setup.Configurations[0].DICOMDIRShallBeWritten);
    EXPECT_EQ(setup.Configurations[0].FTransferType, ApplicationCall);
}

TEST_F(ExtConfigWindow, EnterAfterDeletingSavesAndDeletesNoOther) {
    Open();
    for (int i = 0; i < 3; ++i) Click("btnNew");
    QTest::mouseClick(List().viewport(), Qt::LeftButton, {}, List().visualItemRect(List().item(0)).center());
    // The lower left corner of the list is empty with three entries, yet the click moves the
    // selection from row 0 to row 2, the one that is then deleted.
    QTest::mouseClick(List().viewport(), Qt::LeftButton, {}, List().viewport()->rect().bottomLeft());
    EXPECT_EQ(List().currentRow(), 2) << "a click below the entries chooses the last one";
    form->findChild<QPushButton*>("btnDelete")->setFocus();
    Click("btnDelete");
    // The key goes to the widget that has the focus after the deletion. If it pressed the delete
    // button again, only one of the two remaining entries would be left.
    QTest::keyClick(form->focusWidget(), Qt::Key_Return);
    EXPECT_EQ(setup.GetConfigNames(), QStringList({"New Configuration", "New Configuration 1"}));
}

TEST_F(ExtConfigWindow, NoProgramIsLostUnseen) {
    setup.Configurations = {{}, {}};
    setup.Configurations[0].FName = "Hip";
    setup.Configurations[0].ExternalCall = "hip";
    setup.Configurations[1].FName = "Heart";
    ASSERT_TRUE(setup.SaveConfigurations());
    // Taken after saving, to be compared below with what is read back from the file.
    const QList<TExtToolConfig> before = setup.Configurations;

    Open();
    List().setCurrentRow(1);
    // "Heart" is renamed to "Hip", which the first entry is called already. Saving is refused and
    // the window stays open.
    Type("edName", "Hip");
    Click("btnSave");
    EXPECT_TRUE(form->isVisible()) << "the name is another's";
    List().setCurrentRow(0);
    // The selection jumps back only after the click has been handled, hence the wait.
    EXPECT_TRUE(QTest::qWaitFor([this] { return List().currentRow() == 1; }, 60000))
        << "nor can the entry be left";
    {
        PreparedAnswers answers;
        answers.Press(QMessageBox::No);
        form->close();
        EXPECT_EQ(answers.Asked(), QStringList("Do you want to leave without saving your configurations?"));
        EXPECT_TRUE(form->isVisible());
        answers.Press(QMessageBox::Yes);
        form->close();
        EXPECT_FALSE(form->isVisible());
    }
    // Reading the file again shows that the refused name and the window closed with Yes have
    // changed nothing on disk.
    setup.LoadExternalToolConfigurations();
    EXPECT_EQ(setup.Configurations, before);

    Open();
    // A name typed without a selected entry would replace the entry of that name, so the window
    // asks first.
    Type("edName", "Hip");  // no entry is chosen
    PreparedAnswers answers;
    answers.Press(QMessageBox::No);
    Click("btnSave");
    EXPECT_EQ(answers.Asked(), QStringList("Do you want to overwrite existing configuration?"));
    EXPECT_TRUE(form->isVisible());
    // This counts for the whole test: neither the refused saving nor the declined overwriting
    // reports a change.
    EXPECT_EQ(changes, 0);
}
