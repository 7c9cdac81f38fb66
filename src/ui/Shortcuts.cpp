/*
 * Binds key combinations to window commands and keeps them in an ini file. An entry such as "83:1"
 * names the key code and the additional key (0 none, 1 Ctrl, 2 Alt); its value names window and
 * command. The command is looked up among the present windows at each query, so no pointer to an
 * action is stored. KeyCode and ToSequence translate between these codes and Qt's.
 */
#include "ui/Shortcuts.h"

#include <QApplication>
#include <QWidget>

#include "core/Config.h"
#include "core/Texts.h"
#include "ui/CommandTable.h"
#include "ui/language/Texts.h"

std::unique_ptr<TShortCuts> ShortCuts;

namespace {

const QString kSection = QStringLiteral("SHORTCUTS");

struct NamedKey {
    int code;
    int qtKey;
    const char* name;
};

// Keys whose code differs from Qt's. Letters, digits and function keys are computed.
constexpr NamedKey namedKeys[] = {
    {13, Qt::Key_Return, "Return Key"},      {19, Qt::Key_Pause, "Pause Key"},
    {27, Qt::Key_Escape, "Escape Key"},      {33, Qt::Key_PageUp, "Page Up Key "},
    {34, Qt::Key_PageDown, "Page Down Key"}, {35, Qt::Key_End, "End Key"},
    {36, Qt::Key_Home, "Home Key"},          {37, Qt::Key_Left, "Arrow Left Key"},
    {38, Qt::Key_Up, "Arrow Up Key"},        {39, Qt::Key_Right, "Arrow Right Key"},
    {40, Qt::Key_Down, "Arrow Down Key"},    {45, Qt::Key_Insert, "Insert Key"},
    {46, Qt::Key_Delete, "Delete Key"},
};
constexpr int f1 = 112, f12 = 123;

bool isLetterOrDigit(int code) {
    return (code >= 'A' && code <= 'Z') || (code >= '0' && code <= '9');
}

QString ident(int key, int additionalKey) {
    return QStringLiteral("%1:%2").arg(key).arg(additionalKey);
}

// Null when the action does not belong to a command table.
CommandTable* tableOf(const QAction* item) {
    return qobject_cast<CommandTable*>(item->parent());
}

QString ownerOf(const QAction* item) {
    const CommandTable* table = tableOf(item);
    return table ? table->parent()->objectName() : QString();
}

// The command with a name like "ViewerForm.Stack1"; null when there is none.
QAction* commandNamed(const QString& value) {
    const qsizetype point = value.indexOf('.');
    // Refuses an empty value, one without a point and one without a window name.
    if (point <= 0) return nullptr;
    for (const QWidget* window : QApplication::topLevelWidgets()) {
        if (window->objectName().compare(value.left(point), Qt::CaseInsensitive) != 0) continue;
        const auto* table = window->findChild<CommandTable*>(QString(), Qt::FindDirectChildrenOnly);
        // Without a match the search goes on, as another window may have the same name.
        if (QAction* action = table ? table->Find(value.mid(point + 1)) : nullptr) return action;
    }
    return nullptr;
}

}  // namespace

TShortCuts::TShortCuts(const QString& FileName) : FList(FileName) {
    if (FList.FileState() == IniFile::Unreadable) TConfig::GetInstance()->AddUnreadableFile(FileName);
}

bool TShortCuts::AddShortCut(int Key, int AdditionalKey, const QAction* Item) {
    const QString combination = ident(Key, AdditionalKey);
    // A combination that is taken is not overwritten; it has to be deleted first.
    if (FList.ValueExists(kSection, combination)) return false;
    FList.WriteString(kSection, combination, ownerOf(Item) + '.' + Item->objectName());
    Save();
    return true;
}

bool TShortCuts::DeleteIndex(int Index) {
    // The index is the position in the section, so later entries move up after a deletion.
    const QStringList idents = FList.ReadSection(kSection);
    if (Index < 0 || Index >= idents.size()) return false;
    FList.DeleteKey(kSection, idents[Index]);
    Save();
    return true;
}

QAction* TShortCuts::FindShortCut(int Key, int AdditionalKey) const {
    return commandNamed(FList.ReadString(kSection, ident(Key, AdditionalKey)));
}

QAction* TShortCuts::FindShortCut(const QKeyEvent& event) const {
    const int key = KeyCode(event);
    const bool ctrl = event.modifiers() & Qt::ControlModifier, alt = event.modifiers() & Qt::AltModifier;
    // Ctrl+S looks up "83:1" and Alt+S "83:2". Both keys together count as none, and Shift is
    // ignored.
    return key ? FindShortCut(key, ctrl == alt ? 0 : ctrl ? 1 : 2) : nullptr;
}

int TShortCuts::Count() const {
    return int(FList.ReadSection(kSection).size());
}

TShortCuts::Binding TShortCuts::GetSCAtIndex(int Index) const {
    const QString combination = FList.ReadSection(kSection).value(Index);
    // Also covers an index out of range, for which value() gives an empty text.
    if (combination.isEmpty()) return {};
    Binding binding;
    binding.Key = StrDigitsToInt(combination.section(':', 0, 0));
    binding.AddKey = StrDigitsToInt(combination.section(':', 1));
    // Null while the window does not exist; the keys are filled in all the same, but the
    // description stays empty.
    binding.Item = commandNamed(FList.ReadString(kSection, combination));
    if (binding.Item) binding.Description = WithoutAccessKey(CommandTable::Caption(binding.Item)).trimmed();
    return binding;
}

void TShortCuts::Reload() {
    FList = IniFile(FList.FileName());
}

void TShortCuts::Save() {
    if (!FList.UpdateFile()) GetLogger()->LogError("ShortCuts SaveToFile failed");
}

QString TShortCuts::GetKeyString(int Key) {
    if (isLetterOrDigit(Key)) return QChar(Key);
    if (Key >= f1 && Key <= f12) return QStringLiteral("F%1").arg(Key - f1 + 1);
    for (const NamedKey& key : namedKeys)
        if (key.code == Key) return QString::fromLatin1(key.name);
    return {};
}

int TShortCuts::GetKeyValue(const QString& Text) {
    // Function and named keys are compared before the first character is used: "F5" would
    // otherwise give the letter F, and "End Key" the letter E. The comparison is exact, so pass
    // texts as GetKeyString gives them.
    for (int code = f1; code <= f12; ++code)
        if (Text == GetKeyString(code)) return code;
    for (const NamedKey& key : namedKeys)
        if (Text == QLatin1String(key.name)) return key.code;
    const int first = Text.isEmpty() ? 0 : Text[0].unicode();
    return isLetterOrDigit(first) ? first : 0;
}

QStringList TShortCuts::FillKeyList() {
    constexpr int firstOffered = 19;  // keys before this one are not offered, since Return closes dialogs
    QStringList names;
    for (int code = firstOffered; code <= f12; ++code)
        if (const QString name = GetKeyString(code); !name.isEmpty()) names << name;
    return names;
}

QKeySequence TShortCuts::ToSequence(int Key, int AdditionalKey) {
    // Qt's codes for letters and digits equal their characters, so these pass unchanged; 116
    // becomes Key_F1 + 4, which is F5.
    int key = isLetterOrDigit(Key) ? Key : Key >= f1 && Key <= f12 ? int(Qt::Key_F1) + Key - f1 : 0;
    for (const NamedKey& named : namedKeys)
        if (named.code == Key) key = named.qtKey;
    const int additional = AdditionalKey == 1 ? int(Qt::CTRL) : AdditionalKey == 2 ? int(Qt::ALT) : 0;
    // An unknown key gives an empty sequence, even with an additional key.
    return key ? QKeySequence(key | additional) : QKeySequence();
}

int TShortCuts::KeyCode(const QKeyEvent& event) {
    const int key = event.key();
    // Digits typed on the keypad give no code and so run no shortcut.
    if (isLetterOrDigit(key)) return event.modifiers() & Qt::KeypadModifier ? 0 : key;
    if (key >= Qt::Key_F1 && key <= Qt::Key_F12) return f1 + key - Qt::Key_F1;
    // Enter on the keypad has its own Qt code, which the table lacks; it counts as Return.
    if (key == Qt::Key_Enter) return 13;
    for (const NamedKey& named : namedKeys)
        if (named.qtKey == key) return named.code;
    return 0;
}
