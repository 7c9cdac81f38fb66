/*
 * Loads language files and checks how their texts reach open windows, windows made later and texts
 * looked up by code. TExampleForm has one control of each kind under test, and kFrench holds
 * entries for them, along with some that must be ignored. ReadLanguageIni switches the language
 * and updates open forms; a file that cannot be read brings the built-in texts back. The last
 * tests cover an installation's own copy of a language file, which RenewLanguageCopy brings up to
 * date without losing what was edited.
 */
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QSignalSpy>
#include <QTabWidget>
#include <QVBoxLayout>
#include <atomic>
#include <thread>

#include "UiInstallation.h"
#include "core/IniFile.h"
#include "platform/Folders.h"
#include "ui/CommandTable.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "ui/language/LanguageCopy.h"

namespace {

// The controls are created by the member initializers below, which run before the constructor
// body, so the body can name and arrange them. The object names set there are the ones that the
// language file uses in its keys.
class TExampleForm : public TNyCustomForm {
public:
    explicit TExampleForm(QWidget* owner = nullptr) : TNyCustomForm(owner) {
        setObjectName("ExampleForm");
        setWindowTitle("Example");
        auto* layout = new QVBoxLayout(this);
        label->setObjectName("lbName");
        // The field has no usable caption of its own. Through this link its accessible name
        // follows the label: "&Nom" gives "Nom".
        label->setBuddy(field);
        field->setObjectName("edName");
        field->setText("Name");
        field->setAccessibleName("Name");
        button->setObjectName("btnSend");
        button->setToolTip("Sends it");
        list->setObjectName("cbKind");
        list->setAccessibleName("Kind");
        list->addItems({"One", "Two", "Three"});
        list->setCurrentIndex(1);
        tabs->addTab(page, "First");
        page->setObjectName("tsFirst");
        for (QWidget* widget : std::initializer_list<QWidget*>{label, field, button, list, tabs})
            layout->addWidget(widget);
        Commands()->AddMenu("File1", "&File");
        // One command with two names: the file's caption for Stack1 becomes the text of the
        // action, the one for ScrollBtn its shorter text on a button.
        Commands()->Add(
            {.names = {"Stack1", "ScrollBtn"}, .caption = "&Stack", .hint = "Pages", .menu = "File1"});
        // Comes last, when the controls, their names and the commands exist and can be given their
        // texts.
        UpdateLanguage();
    }
    void UpdateLanguage() override {
        TNyCustomForm::UpdateLanguage();
        // Each line is looked up on its own, so a line without an entry keeps its default.
        Localize = LocalizeLines(objectName(), "Localize", {"Hello", "Bye"});
    }
    QLabel* label = new QLabel("&Name");
    QLineEdit* field = new QLineEdit;
    QPushButton* button = new QPushButton("&Send");
    QComboBox* list = new QComboBox;
    QTabWidget* tabs = new QTabWidget;
    QWidget* page = new QWidget;
    QStringList Localize;
};

const char kFrench[] =
    "[General]\nLanguage=fr\n"
    "[Localize]\n7=Ligne un*|*ligne deux\n8={A7879CB1-A161-489D-BDE4-78FC26FFBE8D}\n"
    "[ExampleForm]\n"
    "ExampleForm.Caption=Exemple\nExampleForm.lbName.Caption=&Nom\nExampleForm.edName.Caption=faux\n"
    "ExampleForm.btnSend.Caption=Envoyer*|*tout\nExampleForm.btnSend.Hint=Envoie\n"
    "ExampleForm.cbKind.Name=Genre\nExampleForm.cbKind.items[0]=Un*|*\nExampleForm.cbKind.items[1]="
    "Deux\nExampleForm.cbKind.items[7]=Huit\n"
    "ExampleForm.tsFirst.Caption=Premier\nExampleForm.File1.Caption=&Fichier\n"
    "ExampleForm.Stack1.Caption=&Pile\nExampleForm.Stack1.Hint=Pages "
    "fr\nExampleForm.ScrollBtn.Caption=Pile.\n"
    "ExampleForm.Localize.lines[1]=Au revoir\n";

struct Language : UiInstallation {
    // Runs after the base class is constructed, so the folder that Write uses is there; each test
    // gets a fresh file.
    QString french = Write("French.ini", kFrench);
};

}  // namespace

TEST_F(Language, AnOpenWindowChangesAtOnceAndBack) {
    TExampleForm form;
    // Changing the text of the selected item must not look like a choice by the user, so this spy
    // has to stay at zero.
    QSignalSpy changes(form.list, &QComboBox::currentIndexChanged);
    ASSERT_TRUE(ReadLanguageIni(french));

    QAction* stack = form.Commands()->Find("Stack1");
    EXPECT_EQ(form.windowTitle(), "Exemple");
    EXPECT_EQ(form.label->text(), "&Nom");
    EXPECT_EQ(form.field->text(), "Name") << "what is typed is no caption";
    EXPECT_EQ(form.field->accessibleName(), "Nom");
    EXPECT_EQ(form.list->accessibleName(), "Genre");
    EXPECT_EQ(form.button->text(), "Envoyer\ntout");
    EXPECT_EQ(form.button->toolTip(), "Envoie");
    EXPECT_EQ(form.list->itemText(0), "Un*|*") << "items are taken as they stand";
    EXPECT_EQ(form.list->currentText(), "Deux");
    EXPECT_EQ(form.list->count(), 3);
    EXPECT_EQ(changes.count(), 0);
    EXPECT_EQ(form.tabs->tabText(0), "Premier");
    EXPECT_EQ(form.Commands()->Menu("File1")->title(), "&Fichier");
    EXPECT_EQ(stack->text(), "&Pile");
    EXPECT_EQ(stack->toolTip(), "Pages fr");
    EXPECT_EQ(stack->iconText(), "Pile.");
    EXPECT_EQ(form.Localize, (QStringList{"Hello", "Au revoir"}));

    // A text that code has set meanwhile stays.
    form.label->setText("Patient");
    // A missing file returns false and also leaves the French texts: the form shows its own ones
    // again.
    EXPECT_FALSE(ReadLanguageIni(Path("missing.ini")));
    EXPECT_EQ(form.windowTitle(), "Example");
    EXPECT_EQ(form.label->text(), "Patient");
    EXPECT_EQ(form.button->text(), "&Send");
    EXPECT_EQ(form.list->itemText(1), "Two");
    EXPECT_EQ(stack->text(), "&Stack");
    // ScrollBtn has no text in the code, so the button text is the caption without its ampersand.
    EXPECT_EQ(stack->iconText(), "Stack");
    EXPECT_EQ(form.Localize[1], "Bye");
}

// Workers write texts into pictures, and go on reading texts while the user chooses another language.
TEST_F(Language, ChangesWhileWorkersRead) {
    const QString german = Folders::languages() + "Deutsch.ini";
    // Both variables are shared by two threads and therefore atomic.
    std::atomic<bool> ends = false;
    std::atomic<int> strange = 0;
    std::thread worker([&] {
        while (!ends) {
            const QString text = TNyLocalize::Localize("MessageWarning", "Warning");
            // While the language changes, the worker may get the old or the new text, but never a
            // mixture or a third one.
            if (text != "Warning" && text != "Warnung") ++strange;
        }
    });
    for (int i = 0; i < 10; ++i) {
        EXPECT_TRUE(ReadLanguageIni(german));
        ForgetLanguage();
    }
    ends = true;
    // The worker uses local variables of this test, so it must have ended before they go.
    worker.join();
    EXPECT_EQ(strange, 0);
}

TEST_F(Language, AWindowMadeLaterHasTheLanguage) {
    ReadLanguageIni(french);
    // The form was not there when the file was read; it fetches its texts in its constructor.
    EXPECT_EQ(TExampleForm().windowTitle(), "Exemple");
}

TEST_F(Language, TextsOfTheCode) {
    EXPECT_EQ(TNyLocalize::Localize("7", "One*|*two"), "One*|*two") << "the default stays as it is";
    ReadLanguageIni(french);
    // With two arguments the text is looked up in [Localize]; the call with three names the
    // section first.
    EXPECT_EQ(TNyLocalize::Localize("7", "One"), "Ligne un\nligne deux");
    EXPECT_EQ(TNyLocalize::Localize("8", "None"), "None") << "the mark for no entry";
    EXPECT_EQ(TNyLocalize::Localize("exampleform", "EXAMPLEFORM.CAPTION", "x"), "Exemple")
        << "case does not count";
}

// A new version corrects texts, but not those that the installation has edited.
TEST_F(Language, TheCopyIsRenewedButForWhatWasEdited) {
    // The original beside the copy records which texts were shipped. A text counts as edited when
    // the copy and the original differ.
    const QString copy = Path("custom.ini"), original = copy + ".original";
    const QString shipped = Folders::languages() + "Deutsch.ini";
    const auto text = [](const QString& file, const char* key) {
        return IniFile(file).ReadString("Localize", key);
    };
    // A copy of an earlier version does not show what was edited, so all of its texts are renewed.
    Write("custom.ini", "[General]\nLanguage=Deutsch\n[Localize]\nMessageWarning=Warnunk\n");
    EXPECT_TRUE(RenewLanguageCopy(copy, "Deutsch"));
    EXPECT_EQ(text(copy, "MessageWarning"), "Warnung");
    EXPECT_EQ(text(copy + ".old", "MessageWarning"), "Warnunk");

    IniFile edited(copy), former(original);
    edited.WriteString("Localize", "MessageWarning", "Vorsicht");
    // The misspelt text stands in both files, so it is an old shipped text and gets corrected.
    // "Vorsicht" stands in the copy only and is kept.
    edited.WriteString("Localize", "MessageError", "misspelt");
    former.WriteString("Localize", "MessageError", "misspelt");
    ASSERT_TRUE(edited.UpdateFile() && former.UpdateFile());
    EXPECT_TRUE(RenewLanguageCopy(copy, "Deutsch"));
    EXPECT_EQ(text(copy, "MessageWarning"), "Vorsicht");
    EXPECT_EQ(text(copy, "MessageError"), text(shipped, "MessageError"));
    // A second run must still see the edit. If the first had noted "Vorsicht" as shipped, the text
    // would be overwritten now.
    EXPECT_TRUE(RenewLanguageCopy(copy, "Deutsch"));
    EXPECT_EQ(text(copy, "MessageWarning"), "Vorsicht") << "also at the next start";

    // A file of 500 zero characters holds no entries, as after a failed write. The call reports
    // false, yet the copy has the shipped texts afterwards.
    Write("custom.ini", QString(500, QChar(0)));
    EXPECT_FALSE(RenewLanguageCopy(copy, "Deutsch"));
    EXPECT_EQ(text(copy, "MessageWarning"), "Warnung");
}

TEST_F(Language, AnOldCopyGetsTheTextsOfNewWindows) {
    const QString copy = Write("custom.ini", "[General]\nLanguage=Deutsch\n[Localize]\n22=Fertig\n");
    ASSERT_TRUE(ReadLanguageIni(copy));
    EXPECT_EQ(TNyLocalize::Localize("22", ""), "Fertig") << "what the installation has changed stays";
    // The copy has no such entry and the default is empty, so the text must come from the shipped
    // file of the language that the copy names.
    EXPECT_EQ(TNyLocalize::Localize("MessageWarning", ""), "Warnung");
}
