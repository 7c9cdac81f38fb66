/*
 * Shows the scanners that were found and turns the user's selection into a ScanChoice. The owner
 * first calls ShowSearching, then ShowScanners with the result, and reads Choice when the dialog
 * is accepted. The current index of the scanner list is also the index into m_scanners, from which
 * the lists of resolutions and colours are refilled. Labels are for the user, while the data
 * behind them go to the scanner.
 */
#include "companions/ScanForm.h"

#include <QComboBox>
#include <QHBoxLayout>
#include <QRadioButton>

#include "ui/DialogParts.h"
#include "ui/language/Language.h"

namespace {

constexpr int defaultResolution = 300;

QComboBox* makeList(const char* name) {
    auto* list = new QComboBox;
    list->setObjectName(name);
    list->setProperty("translated", false);
    return list;
}

}  // namespace

TScanForm::TScanForm(QWidget* AOwner) : TNyCustomForm(AOwner) {
    setWindowTitle("Scan");
    setFixedWidth(400);
    setWindowFlag(Qt::WindowStaysOnTopHint);  // in front of the viewer, which is another program
    cbScanner = makeList("cbScanner");
    cbResolution = makeList("cbResolution");
    cbColour = makeList("cbColour");
    // Clearing and filling the list also change its index, so ShowScanner runs during ShowScanners
    // too.
    connect(cbScanner, &QComboBox::currentIndexChanged, this, &TScanForm::ShowScanner);
    rbFlatbed = new QRadioButton("Flatbed");
    rbFlatbed->setObjectName("rbFlatbed");
    rbFeeder = new QRadioButton("Feeder");
    rbFeeder->setObjectName("rbFeeder");
    m_sources = new QWidget;
    auto* sources = new QHBoxLayout(m_sources);
    sources->setContentsMargins(0, 0, 0, 0);
    sources->setSpacing(24);
    sources->addWidget(rbFlatbed);
    sources->addWidget(rbFeeder);
    sources->addStretch();
    m_note = MakeLabel("note");

    auto* how = new QHBoxLayout;
    how->setSpacing(16);
    how->addLayout(MakeField("lbResolution", "Resolution", cbResolution), 1);
    how->addLayout(MakeField("lbColour", "Colour", cbColour), 1);
    auto* content = new QVBoxLayout;
    content->setSpacing(12);
    content->addLayout(MakeField("lbScanner", "Scanner", cbScanner));
    content->addWidget(m_sources);
    content->addLayout(how);
    content->addWidget(m_note);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnScan = buttons->AddMainButton("btnScan", "Scan");
    connect(btnScan, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    UpdateLanguage();
}

// The button's and the note's texts depend on the window's state, so they are set after the base
// class has done its part. Whatever changes this state must call this method again.
void TScanForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    btnScan->setText(m_scans ? TNyLocalize::Localize("ScanNow", "Scan")
                             : TNyLocalize::Localize("ScanChosen", "OK"));
    m_note->setText(m_isSearching ? TNyLocalize::Localize("ScannersSearched", "Looking for scanners...")
                                  : TNyLocalize::Localize("NoScanner", "No scanner was found."));
}

void TScanForm::SetScans(bool scans) {
    m_scans = scans;
    UpdateLanguage();
}

void TScanForm::ShowSearching() {
    m_isSearching = true;
    ShowScanners(m_scanners);
    // ShowScanners has just cleared the flag. Without setting it again the note would say that no
    // scanner was found while the search still runs.
    m_isSearching = true;
    UpdateLanguage();
}

void TScanForm::ShowScanners(const QList<ScannerInfo>& scanners) {
    // Read before the list is cleared, since the chosen device would be lost with it.
    const QString chosen = Choice().device;
    m_isSearching = false;
    // Must be replaced before the list changes, because ShowScanner looks up the list's index
    // here.
    m_scanners = scanners;
    cbScanner->clear();
    for (const ScannerInfo& scanner : scanners) cbScanner->addItem(scanner.title, scanner.device);
    // A device that is gone gives -1, and the maximum with 0 then selects the first scanner. With
    // no scanners the index stays -1.
    cbScanner->setCurrentIndex(std::max(scanners.isEmpty() ? -1 : 0, cbScanner->findData(chosen)));
    // Needed even though the signal calls it: when an empty list stays empty, no index changes,
    // yet the other lists must be disabled.
    ShowScanner();
    m_note->setVisible(scanners.isEmpty());
    btnScan->setEnabled(!scanners.isEmpty());
    if (btnScan->isEnabled()) btnScan->setFocus();
    UpdateLanguage();
    adjustSize();
}

void TScanForm::ShowScanner() {
    // An index of -1 gives an empty ScannerInfo, which empties the lists below.
    const ScannerInfo scanner = m_scanners.value(cbScanner->currentIndex());
    // Taken before the lists are cleared, so a change of scanner keeps resolution and colour where
    // the new one offers them.
    const ScanChoice before = Choice();
    m_sources->setVisible(!scanner.feeder.isEmpty() && !scanner.flatbed.isEmpty());
    (scanner.feeder.isEmpty() ? rbFlatbed : rbFeeder)->setChecked(true);

    cbResolution->clear();
    for (int dpi : scanner.resolutions) cbResolution->addItem(QString("%1 dpi").arg(dpi), dpi);
    // If the wanted value is missing, the last one is used. With 400 wanted and 100, 200, 300
    // offered, this is 300.
    const int usual = cbResolution->findData(before.resolution > 0 ? before.resolution : defaultResolution);
    cbResolution->setCurrentIndex(usual >= 0 ? usual : cbResolution->count() - 1);

    cbColour->clear();
    // A mode that the scanner lacks is left out. The item keeps the scanner's own word for the
    // mode as its data.
    const auto add = [this](const char* key, const char* text, const QString& mode) {
        if (!mode.isEmpty()) cbColour->addItem(TNyLocalize::Localize(key, text), mode);
    };
    add("ScanColour", "Colour", scanner.colour);
    add("ScanGrey", "Grey", scanner.grey);
    add("ScanBlackWhite", "Black and white", scanner.blackWhite);
    cbColour->setCurrentIndex(std::max(cbColour->count() ? 0 : -1, cbColour->findData(before.mode)));
    for (QComboBox* list : {cbScanner, cbResolution, cbColour}) list->setEnabled(list->count() > 0);
}

ScanChoice TScanForm::Choice() const {
    const ScannerInfo scanner = m_scanners.value(cbScanner->currentIndex());
    // The button may still be checked from the scanner before, so the present one must have a
    // feeder too.
    const bool isFeeder = rbFeeder->isChecked() && !scanner.feeder.isEmpty();
    return {scanner.device, isFeeder ? scanner.feeder : scanner.flatbed, cbColour->currentData().toString(),
            cbResolution->currentData().toInt(), isFeeder};
}
