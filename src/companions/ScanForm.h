#pragma once

#include "companions/Scanner.h"
#include "ui/NyForm.h"

class QComboBox;
class QLabel;
class QPushButton;
class QRadioButton;

/// Chooses the scanner and how it scans. Lists hold only what the scanner offers.
class TScanForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TScanForm(QWidget* AOwner = nullptr);

    /// Tells the window whether a scan follows the choice. Call before the window is shown.
    void SetScans(bool scans);
    void ShowSearching();
    void ShowScanners(const QList<ScannerInfo>& scanners);
    ScanChoice Choice() const;

    void UpdateLanguage() override;

private:
    void ShowScanner();

    QList<ScannerInfo> m_scanners;
    QComboBox *cbScanner, *cbResolution, *cbColour;
    QRadioButton *rbFlatbed, *rbFeeder;
    QWidget* m_sources;
    QLabel* m_note;
    QPushButton* btnScan;
    bool m_scans = true, m_isSearching = true;
};
