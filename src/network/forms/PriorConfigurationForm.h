#pragma once

#include "network/priors/PriorConfigManager.h"
#include "ui/NyForm.h"

class TTextEdit;
class QCheckBox;
class QComboBox;
class QFrame;
class QLineEdit;

/// The rules for previous studies, modality by modality. Changes reach the manager's configurations at once.
/// They are undone when the window is closed without "Save and exit".
class TPriorConfigurationForm : public TNyCustomForm {
    Q_OBJECT
public:
    TPriorConfigurationForm(TPriorConfigManager& ConfigManager, QWidget* AOwner);

    /// Shows the configuration of a modality; "Default" when it has none.
    void SetConfig(const QString& Modality);
    void UpdateLanguage() override;
    void done(int result) override;

private:
    QLayout* MakeChoice();
    QLayout* MakeRelevance();
    QLayout* MakeHandling();
    void FillConfigurations();
    void ShowSelected();
    void StoreControls();
    void cbMatchingTagChange(int tag);
    void btnNewConfigurationClick();
    void btnDeleteConfigurationClick();
    void UpdateIndicators();

    TPriorConfigManager& FConfigManager;
    TPriorConfigManager::Config FWorkingConfig;  ///< the configuration that the controls show
    bool FLoadingWasChosen = false;
    QComboBox *cbConfiguration, *cbMatchingTag;
    QLineEdit *edPriorDays, *edEqualModalities, *edNumberOfStudies;
    QCheckBox *chFilterByModality, *chSameAccNumber, *chAutoLoad, *chLoadOnlyLocal;
    TTextEdit* memMatch;
    QFrame *ShapePriorDays, *ShapeMatch;
};

/// Asks for the modality of a new configuration.
class TNewPriorConfigDialog : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TNewPriorConfigDialog(QWidget* AOwner);
    QString ConfigName() const;

private:
    QLineEdit* edConfig;
};
