/*
 * Connects a page with its sheet, from which it takes the configuration and the captions.
 */
#include "serveradmin/steward/AdminPage.h"

#include "serveradmin/steward/AdminSheet.h"
#include "ui/MessageDialog.h"

CAdminPage::CAdminPage(CAdminSheet* sheet, int title) : m_sheet(sheet), m_title(title) {}

DcmConfiguration& CAdminPage::Configuration() const {
    return m_sheet->Configuration();
}

QString CAdminPage::Caption(int id) const {
    return m_sheet->Captions().GetCaption(id);
}

// The constant result lets OnKillActive show the message and refuse in one return statement.
bool CAdminPage::Refuse(const QString& text, QWidget* field) {
    ShowMessage(this, {.text = text, .type = QMessageBox::Critical});
    if (field) field->setFocus();
    return false;
}
