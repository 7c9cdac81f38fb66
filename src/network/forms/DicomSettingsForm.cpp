/*
 * Runs the dialog in which archives, printers and the worklist are configured. The settings are
 * read each time the window is opened, edited as rows of text on the pages, and written back only
 * when the dialog is accepted and both node pages have taken in the entry still being typed.
 * Meanwhile a node can be tested: Verify lets a background client go through the steps, and
 * VerifyEnded turns their results into a log entry and a message. Closing the window cancels a
 * running test.
 */
#include "network/forms/DicomSettingsForm.h"

#include <QPushButton>
#include <QShowEvent>
#include <QTabWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "core/Config.h"
#include "dicom/Uids.h"
#include "network/forms/NodePage.h"
#include "network/forms/RequestErrors.h"
#include "network/forms/WorklistPage.h"
#include "ui/DialogParts.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"

namespace {

// Indexes into Messages, so the order must be that of the texts in UpdateLanguage.
enum Text { NotSaved, Success, Failed };

const QString verification = "CONNECTION VERIFY";

// Follows the UID of a transfer syntax in which images lose quality. Only the UID is stored.
QString lossyMark() {
    // The leading space belongs to the mark: SaveSettings removes exactly this text, and nothing
    // but the UID may remain.
    return ' ' + TNyLocalize::Localize("LossySyntax", "(lossy)");
}

QString shownSyntax(const QString& uid) {
    // The UIDs ending in .80 and .90 are the lossless-only forms of JPEG-LS and JPEG 2000 and stay
    // without the mark.
    static const QStringList lossy{"1.2.840.10008.1.2.4.50", "1.2.840.10008.1.2.4.51",
                                   "1.2.840.10008.1.2.4.81", "1.2.840.10008.1.2.4.91"};
    return lossy.contains(uid) ? uid + lossyMark() : uid;
}

// Built with shownSyntax, so that the choices are spelled exactly like the values that
// LoadSettings puts into the rows.
QStringList transferSyntaxes() {
    QStringList shown;
    for (const char* uid : {"1.2.840.10008.1.2", "1.2.840.10008.1.2.1", "1.2.840.10008.1.2.2",
                            "1.2.840.10008.1.2.4.50", "1.2.840.10008.1.2.4.51", "1.2.840.10008.1.2.4.57",
                            "1.2.840.10008.1.2.4.70", "1.2.840.10008.1.2.4.80", "1.2.840.10008.1.2.4.81",
                            "1.2.840.10008.1.2.4.90", "1.2.840.10008.1.2.4.91", "1.2.840.10008.1.2.5"})
        shown << shownSyntax(uid);
    return shown;
}

NodePage* makeNodePage() {
    // The order of the choices is fixed: LoadSettings and SaveSettings take the syntax as the
    // first, the character set as the second and the type as the third text after the port.
    return new NodePage(
        "DicomNodeGrid", "edDicom",
        {{{"cbTransferSyntax", "lbTransferSyntax", "Preferred transfer syntax", transferSyntaxes(),
           "1.2.840.10008.1.2.1", false, 2},
          {"cbCharacterSet", "lbCharacterSet", "Character set", TLocalSettings::CharacterSets(), "ISO_IR 100",
           false, 1},
          {"cbType", "lbType", "Type", {"Gateway", "Workstation", "Server"}, "Server", false, 0}}});
}

NodePage* makePrinterPage() {
    // Here the first, second and third choice are resolution, interpolation and density, again in
    // the order in which the rows are loaded and saved.
    return new NodePage(
        "PrinterNodeGrid", "edPrinter",
        {{{"cbResolution",
           "lbResolution",
           "Resolution",
           {"100 dpi", "200 dpi", "300 dpi", "600 dpi", "1200 dpi"},
           "600 dpi",
           true,
           0},
          {"cbInterpolation",
           "lbInterpolation",
           "Interpolation at magnification",
           {"REPLICATE", "BILINEAR", "BICUBIC", "CUBIC", "NONE"},
           "NONE",
           true,
           1},
          {"cbDensity", "lbDensity", "Border density", {"150", "20", "Black", "White"}, "150", true, 2}}});
}

// Whether an entry has neither name, title, address nor port, and so names no node.
bool isBlank(const NodeRow& row) {
    // The choices from NodeRow::First on are not looked at, because they can hold defaults even
    // when nothing was entered.
    return std::all_of(row.texts.begin(), row.texts.begin() + NodeRow::First,
                       [](const QString& text) { return text.isEmpty(); });
}

}  // namespace

TDicomSettingsForm::TDicomSettingsForm(QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_tabs(new QTabWidget),
      m_nodes(makeNodePage()),
      m_printers(makePrinterPage()),
      m_worklist(new WorklistPage(TLocalSettings::CharacterSets())) {
    setWindowTitle("DICOM configuration");
    const std::tuple<QWidget*, const char*, const char*> pages[] = {
        {m_nodes, "tsQueryRetrieve", "DICOM Query/Retrieve"},
        {m_printers, "tsPrint", "DICOM Print"},
        {m_worklist, "tsWorklist", "DICOM Modality Worklist"}};
    for (const auto& [page, name, caption] : pages) {
        page->setObjectName(name);
        m_tabs->addTab(page, caption);
    }
    auto* content = new QVBoxLayout;
    content->addWidget(m_tabs);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnSave = buttons->AddMainButton("btnSave", "Save and exit");
    // Enter in a field must not close the dialog with half an entry.
    btnSave->setDefault(false);
    // accept and reject both lead to done, which does the saving and can still keep the window
    // open.
    connect(btnSave, &QPushButton::clicked, this, &QDialog::accept);
    LayOutDialog(this, content, buttons);
    resize(1180, 540);

    // Saving is possible only after an edit; showEvent disables the button again whenever the
    // window is opened.
    const auto edited = [this] { btnSave->setEnabled(true); };
    connect(m_worklist, &WorklistPage::Edited, this, edited);
    for (NodePage* page : {m_nodes, m_printers}) {
        connect(page, &NodePage::Edited, this, edited);
        connect(page, &NodePage::EchoRequested, this,
                [this, page](const NodeRow& row) { Verify(page, row); });
        // Verify sets a busy pointer, which has to be taken back on each way a test can end: here,
        // in VerifyEnded and in done.
        connect(page, &NodePage::EchoCancelled, this, [this] {
            m_verification.Cancel();
            unsetCursor();
        });
    }
    UpdateLanguage();
}

void TDicomSettingsForm::ShowPrinters() {
    m_tabs->setCurrentWidget(m_printers);
}

void TDicomSettingsForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    // These defaults follow the order of the enum Text: NotSaved, Success, Failed.
    Messages =
        LocalizeLines(objectName(), "Messages",
                      {"An error occurred when trying to save the dicom values.", "Success!", "Failed!"});
    const QStringList headers = LocalizeLines(
        objectName(), "DicomGridCols", {"C-ECHO", "Name", "DICOM AE title", "IP address", "Port number"});
    m_nodes->SetTexts(headers, TNyLocalize::Localize("NoArchives", "No archives yet"));
    m_printers->SetTexts(headers, TNyLocalize::Localize("NoPrinters", "No printers yet"));
}

void TDicomSettingsForm::showEvent(QShowEvent* event) {
    // Spontaneous events come from the window system, for example when a minimized window is
    // restored. Loading then would throw away what the user has typed.
    if (!event->spontaneous()) {
        LoadSettings();
        // Comes after the loading, so that an edit signalled while the pages are filled does not
        // leave the button enabled.
        btnSave->setEnabled(false);
        m_nodes->FocusName();
    }
    TNyCustomForm::showEvent(event);
}

void TDicomSettingsForm::LoadSettings() {
    TDicomSettings* settings = GetInfo()->GetDicomSettings();
    settings->Reload();
    QList<NodeRow> nodes, printers;
    for (const auto& node : settings->DicomNodes) {
        const QString type = node->NodeType();
        const NodeRow row{{node->Name, node->AETitle, node->IP, node->Port, shownSyntax(node->TransferSyntax),
                           node->CharacterSet, type.isEmpty() ? "Server" : type}};
        // A node's type is never empty here, so a comparison with an empty row, as for the
        // printers below, would never find a blank node.
        if (!isBlank(row)) nodes << row;
    }
    for (const auto& printer : settings->DicomPrinters) {
        const NodeRow row{{printer->Name, printer->AETitle, printer->IP, printer->Port, printer->Resolution,
                           printer->Interpolation, printer->Density}};
        if (row != NodeRow()) printers << row;
    }
    m_nodes->SetRows(nodes);
    m_printers->SetRows(printers);
    m_worklist->Load(settings->Worklist);
}

void TDicomSettingsForm::SaveSettings() {
    TDicomSettings* settings = GetInfo()->GetDicomSettings();
    const auto takeCommon = [](TDBase& target, const NodeRow& row) {
        target.Name = row[NodeRow::Name];
        target.AETitle = row[NodeRow::AETitle];
        target.IP = row[NodeRow::IP];
        target.Port = row[NodeRow::Port];
    };
    // The list is rebuilt from the rows, which is how a deleted row disappears. Nodes get new
    // objects, so pointers to the old ones must not be kept across a save.
    settings->DicomNodes.clear();
    for (const NodeRow& row : m_nodes->Rows()) {
        auto node = std::make_unique<TDNode>();
        takeCommon(*node, row);
        // Turns "1.2.840.10008.1.2.4.50 (lossy)" back into the bare UID; a syntax without the mark
        // passes unchanged.
        node->TransferSyntax = QString(row[NodeRow::First]).remove(lossyMark());
        node->CharacterSet = row[NodeRow::Second];
        node->SetNodeType(row[NodeRow::Third]);
        settings->DicomNodes.push_back(std::move(node));
    }
    // Collected before the list is cleared, as every printer would seem new afterwards. Names
    // decide: a renamed printer counts as new too, and of several new ones the last in the list is
    // selected.
    QStringList known;
    for (const auto& printer : settings->DicomPrinters) known << printer->Name;
    settings->DicomPrinters.clear();
    for (const NodeRow& row : m_printers->Rows()) {
        // A new printer becomes the selected one, since whoever enters it is going to print on it.
        if (!known.contains(row[NodeRow::Name]))
            GetInfo()->GetPrintSettings()->SelectedPrinter = row[NodeRow::Name];
        auto printer = std::make_unique<TDPrinter>();
        takeCommon(*printer, row);
        printer->Resolution = row[NodeRow::First];
        printer->Interpolation = row[NodeRow::Second];
        printer->Density = row[NodeRow::Third];
        settings->DicomPrinters.push_back(std::move(printer));
    }
    m_worklist->Save(settings->Worklist);
    // WriteIni saves the choice of the values that are taken over from an order.
    const bool isSaved = settings->SaveData() && TConfig::GetInstance()->WriteIni();
    // A failure is reported but does not keep the window open, since done goes on to close it.
    if (!isSaved) ShowMessage(this, {.text = Messages[NotSaved], .type = QMessageBox::Critical});
}

void TDicomSettingsForm::done(int result) {
    if (result == Accepted) {
        for (NodePage* page : {m_nodes, m_printers}) {
            // A page that does not take its entry is brought to the front, and the return leaves
            // the window open with nothing saved, not even from the other pages.
            if (page->TakePendingEntry()) continue;
            m_tabs->setCurrentWidget(page);
            return;
        }
        SaveSettings();
    }
    // The function that ends a test uses this window, so a running test is cancelled before the
    // window closes.
    m_verification.Cancel();
    unsetCursor();
    TNyCustomForm::done(result);
    // The observers are told after Cancel, too, since this window has read the settings anew.
    GetInfo()->Observers()->NotifyDicomSettingsObservers();
}

// The result of each step of a test. A node that answers need not allow searches.
struct TDicomSettingsForm::Verification {
    // A step that is not reached keeps its false. isArchive tells whether the search was tried at
    // all.
    bool isArchive = false, answers = false, canBeSearched = false;
};

void TDicomSettingsForm::Verify(const NodePage* page, const NodeRow& row) {
    // The client is filled from the row and not from the saved settings, so an entry can be tested
    // before it is saved.
    const auto client = std::make_shared<TDCMNetClass>();
    client->ServerAlias = row[NodeRow::Name];
    client->IP = row[NodeRow::IP];
    client->Port = row[NodeRow::Port];
    client->SetRemoteAET(row[NodeRow::AETitle]);
    client->SetLocalAET(GetInfo()->GetServerSettings()->AETitle);
    GetLogger()->Log(LOG_BASIC, verification, "C-ECHO request to " + row[NodeRow::AETitle] + " initiated.");
    setCursor(Qt::BusyCursor);
    // Shared by both functions below: the worker writes the results, and the window reads them
    // once the worker has ended. The worker itself does not touch the window.
    const auto steps = std::make_shared<Verification>();
    steps->isArchive = page == m_nodes;
    m_verification.Start(
        client,
        [steps](TDCMNetClass& net) {
            steps->answers = net.EchoSCU();
            // A printer is only asked for an echo. After a failed echo the search is skipped, so
            // the client's last error is still that of the echo.
            if (!steps->answers || !steps->isArchive) return;
            TStudyInfo nobodys;
            // No study should have a newly generated UID. What counts is whether the query
            // succeeds, so the list found is not read.
            nobodys.StudyInstanceUID = GenerateUID(2);
            TArrStudyInfo found;
            steps->canBeSearched = net.FindSCUStudy(nobodys, found);
        },
        [this, steps](TDCMNetClass& net) { VerifyEnded(net, *steps); });
}

void TDicomSettingsForm::VerifyEnded(const TDCMNetClass& client, const Verification& steps) {
    unsetCursor();
    for (NodePage* page : {m_nodes, m_printers}) page->EchoEnded();
    const QString title = "[" + client.RemoteAET().trimmed() + "]", error = client.LastError();
    const QString notOffered = "No presentation context accepted";  // in the toolkit's words
    // Many nodes that only receive reject the association for a search, although they have just answered the
    // echo.
    const bool onlyReceives =
        steps.answers && !steps.canBeSearched && (error == notOffered || error == "Association rejected");
    // A node that accepts no presentation context has still accepted the association. The
    // connection then counts as successful, and the failure appears in the echo line.
    const bool isConnected = steps.answers || error == notOffered;
    const auto line = [](const char* key, const char* step, const QString& result) {
        return TNyLocalize::Localize(key, step) + ": " + result;
    };
    const QString good = TNyLocalize::Localize("VerifyGood", "successful");
    QStringList lines{client.NodeDescription(),
                      line("VerifyConnection", "Connection", isConnected ? good : LocalizedReason(error))};
    // Steps after a failed one are left out, so the last line shown is the one that tells the
    // reason.
    if (isConnected) lines << line("VerifyEcho", "Echo", steps.answers ? good : LocalizedReason(error));
    // For an archive that only receives, the lines read connection successful, echo successful and
    // search not offered, and the test as a whole counts as good.
    if (steps.answers && steps.isArchive)
        lines << line(
            "VerifySearch", "Search",
            steps.canBeSearched ? good
            : onlyReceives
                ? TNyLocalize::Localize("VerifyReceives",
                                        "not offered. Images can be sent to this node, not searched there.")
                : LocalizedReason(error));
    // An echo is enough for a printer. An archive must also allow the search, unless its refusal
    // shows that it only receives.
    const bool isGood = steps.answers && (!steps.isArchive || steps.canBeSearched || onlyReceives);
    // The log entry begins with the title instead of the node's description and puts the steps on
    // one line, while the message shows them one below the other.
    const QString result = title + ' ' + QStringList(lines.mid(1)).join("; ");
    isGood ? GetLogger()->Log(LOG_BASIC, verification, result) : GetLogger()->LogError(result, verification);
    ShowMessage(this, {.text = Messages[isGood ? Success : Failed],
                       .details = lines.join('\n'),
                       .type = isGood ? QMessageBox::Information : QMessageBox::Critical});
}
