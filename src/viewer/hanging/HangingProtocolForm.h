#pragma once

#include "database/StudyInfo.h"
#include "ui/NyForm.h"
#include "viewer/hanging/HangingProtocolFile.h"

class QCheckBox;
class QComboBox;
class QLineEdit;
class QListWidget;
class QPushButton;
class QRadioButton;
class QSpinBox;
class QTableWidget;
class QTabWidget;

/// Edits the protocol file of a study's modalities. Accepted when the file has changed.
///
/// "Specific" keeps the layout of the screen under a name, for studies with the same series; "General" says
/// how all others open; "Setup" says which series count as alike, and deletes what is no longer wanted.
class THangingProtocolForm : public TNyCustomForm {
    Q_OBJECT
public:
    struct Material {
        QString file;
        HangingProtocol layout;  ///< of the screen: an entry for each series that a protocol can name
        TStudyInfo study;
    };
    explicit THangingProtocolForm(const Material& material, QWidget* AOwner = nullptr);

    int Result = 0;  ///< number of the alternative saved on "Specific", from 1; 0: none

private:
    QWidget* makeSpecificPage();
    QWidget* makeGeneralPage();
    QWidget* makeSetupPage();
    void showSeries();
    void showButtons();

    void saveClick();
    void deleteClick();
    bool saveSpecific();
    void saveGeneral();
    void saveSetup();
    void PlusBtn1Click();
    void MinusBtn1Click();
    bool isSure(const QString& whatGoes);
    /// Writes the file and closes the window, or says that it could not be written.
    void finish();

    const QStringList Messages;
    Material m_material;
    HangingProtocolFile m_file;
    QString m_section;  ///< for studies like this one; empty: they cannot be told from others
    QString m_modalities;

    QTabWidget* pcMain;
    QLineEdit* edProtName;
    QTableWidget* m_series;

    QRadioButton *rbAuto, *rbDefine, *rbSeries, *rbImage;
    QList<QSpinBox*> m_grids;  ///< columns and rows, of each monitor
    QComboBox *cbMode, *cbTools, *cbWindowing, *cbZoom;
    QCheckBox *cboxTextOL, *cboxBmpOL;

    QListWidget *cbProtocols, *cbSubStrings;
    QLineEdit* m_subString;

    QPushButton *btDelete, *btnSave;
};
