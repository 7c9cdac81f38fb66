#pragma once

#include <QVariant>
#include <climits>
#include <functional>
#include <vector>

#include "serveradmin/steward/AdminPage.h"

class QButtonGroup;
class QGridLayout;
class QLabel;
class QLineEdit;
struct ConfigurationKey;

/// A text of a settings page: one of Steward's numbered captions, or a key of the language file with its
/// English text.
struct SettingText {
    int caption = 0;
    const char* key = nullptr;
    const char* english = nullptr;

    bool isEmpty() const { return caption == 0 && !key; }
};

struct SettingChoice {
    QVariant value;
    SettingText text = {};
    const char* name = nullptr;  ///< a name that is shown in every language, in place of a text
};

/// One line of a page's table: a control, its text, and the value of server.xml that it shows.
struct SettingRow {
    enum Kind { Heading, Note, Check, Radio, Number, Text, AETitle, FixedText, List };

    Kind kind = Heading;
    SettingText text = {};
    const char* key = nullptr;  ///< "server/general@port"; null when the page itself handles the control
    int span = 4;               ///< how many of the four columns the control takes
    int value = 0;  ///< the value that a radio button stands for; buttons with the same key belong together
    QList<SettingChoice> choices = {};
    int highest = 0;       ///< the highest number that the page takes, when the key allows more
    int lowest = INT_MIN;  ///< the page cannot be left with a lower number, whatever the key allows
    /// The control can be used only while the one named `enabledBy` has the value `enabledWhen`.
    const char* enabledBy = nullptr;
    QVariant enabledWhen = true;
    int missing = 0;  ///< caption that is shown when the page is left without an entry here
    std::function<void(QLineEdit*)> choose = {};  ///< called by the button "..."
    const char* name = nullptr;                   ///< name of the control; null: that of the attribute
};

/// A page that consists of SettingRows. Only what the user has changed is written back, so that a value which
/// the page cannot show stays as it is.
class CSettingsPage : public CAdminPage {
public:
    CSettingsPage(CAdminSheet* sheet, int title, const QList<SettingRow>& rows);

    void SetCaptions() override;
    void UpdateControls(bool load) override;
    bool OnKillActive() override;
    void OnApply() override;

protected:
    struct Field {
        SettingRow row;
        const ConfigurationKey* key = nullptr;
        QWidget* control = nullptr;
        QLabel* label = nullptr;
        QButtonGroup* group = nullptr;
        /// Returns the control's value; invalid while nothing is chosen.
        std::function<QVariant()> read = {};
        std::function<void(const QVariant&)> show = {};
        QVariant shown = {};  ///< what the control held after loading

        bool IsTouched() const { return read() != shown; }
    };

    /// The field whose control has this name. It must exist.
    Field& FieldOf(const QString& name);

private:
    void Place(QGridLayout& grid, const SettingRow& row);
    QWidget* AddControl(const SettingRow& row);
    QWidget* AddRadio(const SettingRow& row);
    void MakeCheck(Field& field);
    void MakeNumber(Field& field);
    void MakeText(Field& field);
    void MakeList(Field& field);
    QWidget* WithButton(const Field& field);
    QString TextOf(const SettingText& text) const;
    bool IsComplete(const Field& field);

    std::vector<Field> m_fields;
    std::vector<std::pair<SettingText, QWidget*>> m_texts;
    int m_line = 0, m_column = 0;
};
