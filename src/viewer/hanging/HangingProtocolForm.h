#pragma once

#include "database/StudyInfo.h"
#include "ui/NyForm.h"
#include "viewer/hanging/HangingProtocolFile.h"

class QLineEdit;
class QPushButton;
class QTableWidget;

/// Writes the layout of the screen into a protocol file, under a name, for studies with the same series; or
/// deletes the protocols for them. Accepted when the file has changed.
class THangingProtocolForm : public TNyCustomForm {
    Q_OBJECT
public:
    struct Material {
        QString file, section;
        HangingProtocol layout;
        TStudyInfo study;  ///< names the series
    };
    explicit THangingProtocolForm(const Material& material, QWidget* AOwner = nullptr);

    int Result = 0;  ///< number of the alternative saved, from 1; 0: none

private:
    void showSeries();
    void btnSaveSpecClick();
    void btDeleteClick();
    void save(HangingProtocolFile& file);

    const QStringList Messages;
    Material m_material;
    QLineEdit* edProtName;
    QTableWidget* m_series;
    QPushButton *btDelete, *btnSaveSpec;
};
