#pragma once

#include <QAction>
#include <QKeyEvent>
#include <QStringList>
#include <memory>

#include "core/IniFile.h"
#include "core/LoggableObject.h"

/// The keys that the user has bound to commands, kept in "ShortCuts.ini".
///
/// A combination is a key code and an `AdditionalKey`, which is 1 for Ctrl, 2 for Alt and 0 without either.
/// The command is named by its window and one of its names in that window's CommandTable. Bindings to
/// commands that do not exist stay in the file. Changes are written at once; a failure is logged. UI thread.
class TShortCuts : public TLoggableObject {
public:
    /// A missing file gives no bindings.
    explicit TShortCuts(const QString& FileName);

    /// False, and no change, when the combination is taken.
    bool AddShortCut(int Key, int AdditionalKey, const QAction* Item);
    /// Deletes the binding at this place in the file. False when there is none.
    bool DeleteIndex(int Index);

    /// The bound command, or null.
    QAction* FindShortCut(int Key, int AdditionalKey) const;
    /// The command bound to a pressed key, or null. Ctrl and Alt together count as none.
    QAction* FindShortCut(const QKeyEvent& event) const;

    struct Binding {
        int Key = 0, AddKey = 0;
        QAction* Item = nullptr;  ///< null when the command does not exist
        QString Description;      ///< the command's caption
    };
    int Count() const;
    Binding GetSCAtIndex(int Index) const;

    /// Reads the file again.
    void Reload();

    static QString GetKeyString(int Key);  ///< "F1", "Arrow Up Key"; empty for a key that cannot be bound
    static int GetKeyValue(const QString& Text);  ///< 0 for no key
    static QStringList FillKeyList();             ///< the keys that the user may choose from
    static QKeySequence ToSequence(int Key, int AdditionalKey);
    /// The code of a pressed key; 0 for one that has none.
    static int KeyCode(const QKeyEvent& event);

private:
    void Save();

    IniFile FList;
};

/// The bindings of the program; made by the study browser, null before.
extern std::unique_ptr<TShortCuts> ShortCuts;
