/*
 * Fills the DICOM settings of the running configuration with example nodes, one printer and a
 * worklist server, and opens the settings dialog on one of its tabs. The three pages share
 * makeDialog and differ in the number of the tab. The data does not go to the dialog directly: it
 * is written to the shared settings object first, and the dialog is created afterwards.
 */
#include <QTabWidget>

#include "Gallery.h"
#include "core/Config.h"
#include "network/forms/DicomSettingsForm.h"

static TDicomSettingsForm* makeDialog(int tab) {
    TDicomSettings* settings = TConfig::GetInstance()->GetInfo()->GetDicomSettings();
    // The settings outlive a single call, so both lists are emptied first; otherwise a second page
    // would add the same nodes and printer again.
    settings->DicomNodes.clear();
    settings->DicomPrinters.clear();
    const char* const nodes[][7] = {
        {"Main archive", "NGARCH01", "10.20.4.11", "104", "1.2.840.10008.1.2.4.70", "ISO_IR 192", "Server"},
        {"Harbour Clinic", "HARBOUR", "10.31.0.20", "11112", "1.2.840.10008.1.2.4.70", "ISO_IR 100",
         "Server"},
        {"Reading room 2", "READING2", "10.20.6.52", "11112", "1.2.840.10008.1.2.1", "ISO_IR 192",
         "Workstation"},
        {"Teleradiology", "TELERAD", "10.20.1.8", "2762", "1.2.840.10008.1.2.4.80", "ISO_IR 100", "Gateway"}};
    // Takes each row of seven texts apart by position, so the names here must keep the order of
    // the columns above.
    for (const auto& [name, title, ip, port, syntax, characterSet, type] : nodes) {
        auto node = std::make_unique<TDNode>();
        node->Name = name;
        node->AETitle = title;
        node->IP = ip;
        node->Port = port;
        node->TransferSyntax = syntax;
        node->CharacterSet = characterSet;
        node->SetNodeType(type);
        // The list takes over the node; the local pointer is empty afterwards.
        settings->DicomNodes.push_back(std::move(node));
    }
    auto printer = std::make_unique<TDPrinter>();
    *printer = {{"Film printer", "FILM1", "10.20.7.3", "5040"}, "Black", "CUBIC", "300 dpi"};
    settings->DicomPrinters.push_back(std::move(printer));
    TWorklistSettings& worklist = settings->Worklist;
    worklist.AETitle = "RISWL";
    worklist.IP = "10.20.2.5";
    worklist.Port = "2104";
    worklist.StationName = "READING1";
    auto* dialog = new TDicomSettingsForm;
    dialog->findChild<QTabWidget*>()->setCurrentIndex(tab);
    return dialog;
}

static const GalleryPage nodes("dicom-nodes", [] { return makeDialog(0); });
static const GalleryPage printers("dicom-printers", [] { return makeDialog(1); });
static const GalleryPage worklist("dicom-worklist", [] { return makeDialog(2); });
