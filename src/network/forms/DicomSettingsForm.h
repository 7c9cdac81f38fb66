#pragma once

#include "network/BackgroundRequest.h"
#include "ui/NyForm.h"

class NodePage;
class QTabWidget;
class WorklistPage;
struct NodeRow;

/// "DICOM configuration": the nodes and printers of this workstation and its worklist provider. Works on the
/// settings of the application. ShowModal returns Accepted after "Save and exit"; the observers of these
/// settings have then been told.
class TDicomSettingsForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TDicomSettingsForm(QWidget* AOwner = nullptr);

    /// Opens on the page of the printers.
    void ShowPrinters();

    void UpdateLanguage() override;
    void done(int result) override;

protected:
    void showEvent(QShowEvent* event) override;

private:
    void LoadSettings();
    void SaveSettings();
    struct Verification;
    void Verify(const NodePage* page, const NodeRow& row);
    void VerifyEnded(const TDCMNetClass& client, const Verification& steps);

    QTabWidget* m_tabs;
    NodePage *m_nodes, *m_printers;
    WorklistPage* m_worklist;
    QPushButton* btnSave;
    QStringList Messages;
    BackgroundRequest m_verification;
};
