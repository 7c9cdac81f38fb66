#pragma once

#include <functional>

#include "browser/dialogs/AppearancePreview.h"
#include "ui/NyForm.h"

class AdminTool;
class DisplaySizes;
class PathButton;
class QButtonGroup;
class QComboBox;
class QLabel;
class QPushButton;
class QSlider;
class QVBoxLayout;

/// The settings of this workstation: look, sizes, character sets, work after a retrieve, and access to the
/// local storage server's data. Style, language and dim factor are seen at once, but everything is stored by
/// "Save settings" only.
class TLocaleSettingsForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TLocaleSettingsForm(QWidget* AOwner = nullptr);
    ~TLocaleSettingsForm() override;

    /// Sets what two buttons do after the user's password. The functions get this form as owner of their
    /// windows. A button without a function is not shown.
    void SetDatabaseWork(std::function<void(TNyCustomForm*)> regenerate,
                         std::function<void(TNyCustomForm*)> deleteAll);

    void UpdateLanguage() override;

signals:
    /// The server's configuration was read again. Changed folders mean another study database.
    void ServerConfigurationRead(bool foldersChanged);

protected:
    void done(int result) override;

private:
    QVBoxLayout* MakeAppearance();
    QVBoxLayout* MakeServerData();
    QVBoxLayout* MakeCharacterSets();
    QVBoxLayout* MakeRetrieval();
    void Load();
    bool Save();
    void ShowServerData();
    void ServerAdminToolClick();
    void AdminToolEnded();
    void DBRegenerationClick();
    void DeleteLocalImageBoxClick();
    bool AccessIsGranted();

    AdminTool* m_adminTool;
    std::function<void(TNyCustomForm*)> m_regenerate, m_deleteAll;

    QComboBox *cbStyles, *cbLanguage, *cbDefaultCharacterSet, *cbCharacterSetBehavior;
    QSlider* tbDimFactor;
    DisplaySizes* m_sizes;
    QButtonGroup* m_rgAdditionalSettings;
    QLabel* lbServerAETData;
    PathButton *lbInstallDirData, *lbImageBoxDirData, *lbDatabaseDirData, *lbCommonAppData;
    QPushButton *btnServerAdmin, *btnRegeneration, *btnDeleteImagebox;
    QStringList Messages;
    AppearancePreview m_preview;  ///< the last member, since its end changes the window's texts
};
