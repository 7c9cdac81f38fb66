/*
 * Runs the print preview window, from taking over images and settings to the end of the print job.
 * Changes of paper, layout and options end in UpdatePage, which copies the controls into the page
 * style, works out the paper size, adapts what may be chosen, and has EntriesChanged measure
 * documents in the background and show the page. SetMaterial starts each use by filling the pages
 * and the printer list that the other methods work on. While m_job is set the window refuses to
 * close; JobEnded deletes the job and frees the controls.
 */
#include "printing/PrintPreviewForm.h"

#include <QCheckBox>
#include <QKeyEvent>
#include <QMenu>
#include <QPageSetupDialog>
#include <QPrinterInfo>
#include <QProgressBar>
#include <QRadioButton>
#include <QRegularExpression>
#include <QSignalBlocker>
#include <QSlider>
#include <QToolButton>
#include <QToolTip>
#include <algorithm>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Logger.h"
#include "network/forms/DicomSettingsForm.h"
#include "platform/Folders.h"
#include "printing/PageView.h"
#include "printing/PrintJob.h"
#include "printing/PrinterCombo.h"
#include "ui/CommandTable.h"
#include "ui/Icons.h"
#include "ui/MessageDialog.h"
#include "ui/NyToolPanel.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// A printer's page is at most 3000 pixels wide, the margin at most 40, and the setting for the
// widest page at least 1500 pixels. slotGap is added for each button and frame once for each tool
// panel.
constexpr int warningWidth = 256, slotGap = 15, frame = 6, largestPrinterPage = 3000, largestMargin = 40,
              leastPageWidth = 1500;
constexpr int hintTime = 60000;  // ms
constexpr double millimetresOfInch = 25.4;

// Indexes into Messages, so the order must be that of the default lines in UpdateLanguage and of
// their translations.
enum Text { AssociationFailed, OneMustRemain, RemoveImage, RemoveSeries, RealSizeWarning };

QString pageName(int page) {
    return FillPlaceholders(TNyLocalize::Localize("PrintPage", "Page %s"), {QString::number(page)});
}

// Swaps the sides when the size lies the other way: 14 x 17 becomes 17 x 14 for landscape and
// stays as it is for portrait. A square fits both.
QSizeF turned(QSizeF size, bool isLandscape) {
    return (size.width() > size.height()) == isLandscape || size.width() == size.height() ? size
                                                                                          : size.transposed();
}

}  // namespace

TPrintPreviewForm::~TPrintPreviewForm() = default;

void TPrintPreviewForm::InitializeVariables() {
    if (TAppForms* forms = GetInfo()->GetApplicationsForms()) FFormSizePos = &forms->PrintPreviewForm;
}

// Gives the tool panels a fixed width from their visible buttons: 4 buttons of 32 pixels take 4 *
// (32 + 15) + 6 = 194 pixels.
void TPrintPreviewForm::UpdateCompProperties() {
    const int size = GetInfo()->GetLocalSettings()->ToolButtonSize;
    for (TNyToolPanel* panel : m_tools->findChildren<TNyToolPanel*>()) {
        panel->SetButtonSize(size);
        panel->setFixedSize(panel->NumberOfVisibleButtons() * (size + slotGap) + frame,
                            panel->sizeHint().height());
    }
}

void TPrintPreviewForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    Messages = LocalizeLines(
        objectName(), "Messages",
        {"Association with printer failed, retry?", "At least one image must remain.", "Remove an image.",
         "Remove a whole series.",
         "When using the real-size printing it is not possible to ensure that the text overlay can always be "
         "fully read. To securely provide patient and study information on the print-outs, it would, "
         "therefore, be recommended to use the page header option for real-size printing."});
    const QStringList orientations = LocalizeLines(objectName(), "Orientations", {"Portrait", "Landscape"});
    // Replaces the texts by index, so the chosen orientation stays.
    for (int i = 0; i < orientations.size(); ++i) QualBox->setItemText(i, orientations[i]);
    const QString noPrinter = TNyLocalize::Localize(
        "PrintIntoFolder",
        "No printer is set up. Until the next print or start, the pages are kept as pictures in %s");
    lbNoPrinter->setText(FillPlaceholders(noPrinter, {GetInfo()->SpoolerDir()}));
    m_pages.style.notRealSize = TNyLocalize::Localize("PrintNotRealSize", "Not in real size");
    // Only a table gives a tool tip a certain width.
    imWarningSign->setToolTip(QStringLiteral("<table width='%1'><tr><td>%2</td></tr></table>")
                                  .arg(warningWidth)
                                  .arg(Messages.value(RealSizeWarning).toHtmlEscaped()));
    // The page label is put together from translated words and has to be built anew.
    UpdateLabels();
}

// The progress panel lies in no layout, so it is centred over the pages by hand. Its size is
// settled first, because the position follows from it.
void TPrintPreviewForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    ProcessPanel->adjustSize();
    QRect place = ProcessPanel->rect();
    place.moveCenter(m_view->geometry().center());
    ProcessPanel->move(place.topLeft());
}

void TPrintPreviewForm::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // An editable combo box holds the focus for its line edit, so this is also true while a layout
    // is typed. Passed on, the key would press the default button, which is Print.
    if (isEnter && cbPrintLayout->hasFocus()) return;  // ends the typing, and prints nothing
    TNyForm::keyPressEvent(event);
}

// --- opening and closing

void TPrintPreviewForm::SetMaterial(const PrintMaterial& material) {
    // Kept as a copy, from which ImSelect2Click fills the pages again when the user chooses
    // another scope.
    m_material = material;
    const bool isReport = !material.report.isEmpty();
    const TPrintSettings& print = *GetInfo()->GetPrintSettings();
    const TNyInfo& info = *GetInfo();
    m_view->SetInverseWindowing(info.GetCustomSettings()->InverseMouseWindowing);
    PageStyle& style = m_pages.style;
    style.title = print.PageTitle;
    style.smallestHeader = print.StudyHeaderMinSize;
    style.showRuler = print.ShowRuler;
    // Used in two ways: a setting of 10 becomes a share of 0.1 here, while SetPaper takes the same
    // 10 as millimetres for film in real size.
    m_margin = std::clamp(print.PaperPrintMarginSize, 0, largestMargin);
    style.margin = m_margin / 100.0;
    style.texts.color = int(info.GetColorSettings()->ViewerOverlay & 0xFFFFFF);
    style.texts.divider = std::clamp(print.OverlayTextScaling, 1, 1000);
    style.texts.minSize = info.GetLocalSettings()->OverlayMinTextSize;
    style.texts.maxSize = info.GetLocalSettings()->OverlayMaxTextSize;
    m_pages.rules = material.rules;
    m_pages.changes = {};
    m_pages.changes.SetScope(material.rules.memory.forImage ? TPrintScalingHelper::TScope::Image
                                                            : TPrintScalingHelper::TScope::Series);

    // A report is printed as Selection and leaves no other choice. Without a report, Selection
    // needs selected images; if it is checked but has none, the first choice takes its place.
    // setChecked() emits no clicked(), so the pages are filled further down.
    for (QRadioButton* choice : ImSelect) choice->setEnabled(!isReport);
    ImSelect[3]->setEnabled(isReport || !material.selection.isEmpty());
    if (isReport)
        ImSelect[3]->setChecked(true);
    else if (!ImSelect[3]->isEnabled() && ImSelect[3]->isChecked())
        ImSelect[0]->setChecked(true);

    ShowOverlay->setChecked(print.ShowOverlay);
    ShowStudyInf->setChecked(print.ShowPageHeader);
    cbRealSizePrint->setChecked(false);
    // A negative index becomes the first format. An index past the end of the list leaves the box
    // at -1, which the next line corrects in the same way.
    FormatBox->setCurrentIndex(print.SelectedFilmFormat < 0 ? 0 : print.SelectedFilmFormat);
    if (FormatBox->currentIndex() < 0) FormatBox->setCurrentIndex(0);
    QualBox->setCurrentIndex(print.OrientationIndex == 1 ? 1 : 0);
    {
        // Clearing and filling the list would emit currentTextChanged and run UpdatePage while the
        // pages still hold the old entries.
        const QSignalBlocker quiet(cbPrintLayout);
        cbPrintLayout->clear();
        cbPrintLayout->addItems(LoadPrintLayouts(PrintLayoutFile()));
        const int kept = print.PrintLayoutIndex;
        cbPrintLayout->setCurrentIndex(
            !isReport && kept >= 0 && kept < cbPrintLayout->count() ? kept : cbPrintLayout->findText("1x1"));
        // Sets the text even when the list has no such entry and findText gave -1.
        if (isReport) cbPrintLayout->setEditText("1x1");
    }
    m_pages.Fill(m_material, Scope());
    m_page = 0;
    // An empty box makes FillPrinters take the printer from the settings. FillPrinters ends in
    // UpdatePage, so the entries and the page number have to be set before it.
    PrinterBox->clear();
    FillPrinters();
    SetTool(PageView::Zoom);
}

void TPrintPreviewForm::showEvent(QShowEvent* event) {
    TNyForm::showEvent(event);
    PrintBtn->setFocus();
}

void TPrintPreviewForm::hideEvent(QHideEvent* event) {
    TNyForm::hideEvent(event);
    // A spontaneous event comes from the window system, as when the window is minimised. When the
    // program hides the window, the hint of ShowWarning could otherwise stay for up to a minute.
    if (!event->spontaneous()) QToolTip::hideText();
}

// Does nothing while a job runs, so Escape can't end the window under it. Otherwise the choices go
// into the print settings before the pages are emptied.
void TPrintPreviewForm::done(int result) {
    if (m_job) return;
    TPrintSettings& print = *GetInfo()->GetPrintSettings();
    print.SelectedPrinter = PrinterBox->currentText();
    print.OrientationIndex = QualBox->currentIndex();
    print.ShowOverlay = ShowOverlay->isChecked();
    print.ShowPageHeader = ShowStudyInf->isChecked();
    print.SelectedFilmFormat = FormatBox->currentIndex();
    // Reports and real size force 1x1, which must not replace the user's own layout. A typed
    // layout that is not in the list is stored as -1, and SetMaterial then looks for 1x1.
    if (m_material.report.isEmpty() && !cbRealSizePrint->isChecked())
        print.PrintLayoutIndex = cbPrintLayout->findText(cbPrintLayout->currentText());
    m_material = {};  // the window may be kept, but no patient's images
    m_pages.SetEntries({});
    // Raises m_measuring, so a count that is still running can't bring the documents back.
    EntriesChanged();
    TNyForm::done(result);
}

// --- what is printed

PrintScope TPrintPreviewForm::Scope() const {
    // The index of the checked button is the scope, so ImSelect must have the order of PrintScope:
    // the third button gives 2, which is Study. One button has to be checked, or the index would
    // be 4 and name no scope.
    const auto checked = std::find_if(std::begin(ImSelect), std::end(ImSelect),
                                      [](const QRadioButton* choice) { return choice->isChecked(); });
    return PrintScope(checked - std::begin(ImSelect));
}

// Takes the entries from m_material, which removing and moving images leave as it was.
void TPrintPreviewForm::ImSelect2Click() {
    m_pages.Fill(m_material, Scope());
    m_page = 0;
    UpdatePage();
}

// Counts the places that documents need, which is known only when they have been read. Until then nothing can
// be printed.
void TPrintPreviewForm::EntriesChanged() {
    // Numbers the calls: when the layout changes twice in a row, calls 5 and 6 may both be
    // measuring, and the result of 5 is ignored because m_measuring is already 6.
    const int turn = ++m_measuring;
    // The button gets the focus back afterwards, since a disabled one loses it to the next widget.
    const bool hadFocus = PrintBtn->hasFocus();
    lbNoPrinter->setVisible(PrinterBox->IsDummy());
    PrintBtn->setEnabled(!m_pages.HasDocuments());
    if (m_pages.HasDocuments())
        RunInBackground(
            this,
            [entries = m_pages.Entries(),
             place = PageFrame::PlaceInPoints(PrintPages::DocumentStyle(m_pages.style))] {
                // Works on captured copies, since m_pages may change in the window's thread
                // meanwhile.
                return PrintPages::MeasureDocuments(entries, place);
            },
            [this, turn, hadFocus](const auto& entries) {
                if (turn != m_measuring || !entries) return;
                m_pages.SetEntries(*entries);
                PrintBtn->setEnabled(true);
                if (hadFocus) PrintBtn->setFocus();
                // A measured document may need more places than before, so the page number is
                // clamped and the labels are set again.
                GoToPage(m_page);
            });
    GoToPage(m_page);
}

// The buttons are refreshed because the tool also changes without a click on one, as when
// DeletePressed goes back to Zoom.
void TPrintPreviewForm::SetTool(int tool) {
    m_view->SetTool(PageView::Tool(tool));
    Commands()->Refresh();
}

// Concerns zoom and position, not which images are printed. The number of pages stays the same, so
// painting the view again is enough.
void TPrintPreviewForm::SetScope(TPrintScalingHelper::TScope scope) {
    m_pages.changes.SetScope(scope);
    m_view->update();
}

// Settles what a later press on an image removes, then switches to the Remove tool; DeletePressed
// does the removing.
void TPrintPreviewForm::BitBtn10Click() {
    if (Scope() == PrintScope::Image || m_pages.Entries().size() <= 1) {
        MessageDlgCentered(this, Messages.value(OneMustRemain));
        return;
    }
    m_deletesSeries = false;
    // Image has already returned above, and Series would lose everything with its one series, so
    // the question of image or series is asked just for these two.
    if (Scope() == PrintScope::Study || Scope() == PrintScope::Selection) {
        QMenu menu(this);
        menu.addAction(Messages.value(RemoveImage));
        const QAction* series = menu.addAction(Messages.value(RemoveSeries));
        const QAction* chosen = menu.exec(QCursor::pos());
        // The menu was closed without a choice, so the tool stays as it was.
        if (!chosen) return;
        m_deletesSeries = chosen == series;
    }
    SetTool(PageView::Remove);
}

void TPrintPreviewForm::DeletePressed(int number) {
    // A copy, since it is still needed after the removal has taken the entry out of the list.
    const PrintEntry entry = m_pages.Entries()[number];
    if (m_deletesSeries)
        m_pages.RemoveSeries(entry.series);
    else
        m_pages.RemoveImage(number);
    // Happens when all entries belong to the removed series. The pressed image then comes back
    // alone: of five images of one series, one remains.
    if (m_pages.Entries().isEmpty()) {
        m_pages.SetEntries({entry});
        MessageDlgCentered(this, Messages.value(OneMustRemain));
    }
    if (m_pages.Entries().size() == 1) SetTool(PageView::Zoom);
    EntriesChanged();
}

// --- pages

void TPrintPreviewForm::UpdateLabels() {
    const int pages = m_pages.Count();
    const auto images = m_pages.Entries().size();
    QString text = TNyLocalize::Localize("PrintOnePage", "One page");
    if (pages > 1)
        text = QStringLiteral("%1 %2/%3")
                   .arg(TNyLocalize::Localize("PrintPages", "Pages"))
                   .arg(m_page + 1)
                   .arg(pages);
    // On the first of 3 pages with 12 images the label reads "Pages 1/3 (12 images)".
    if (pages > 1 && images > 1)
        text += QStringLiteral(" (%1 %2)").arg(images).arg(TNyLocalize::Localize("PrintImages", "images"));
    PageNbLabel->setText(text);
    // Range and value would emit valueChanged, which calls GoToPage and through it this method
    // again.
    const QSignalBlocker quiet(PageTrack);
    PageTrack->setRange(0, pages - 1);
    PageTrack->setValue(m_page);
    PageTrack->setVisible(pages > 1);
}

// Callers may pass a page just outside the range, as Page Down does on the last page. Count() is
// at least 1, so the upper limit is not below 0.
void TPrintPreviewForm::GoToPage(int page) {
    m_page = std::clamp(page, 0, m_pages.Count() - 1);
    m_view->ShowPage(m_page);
    UpdateLabels();
}

// Has to be called by hand after code has set a check box, since setChecked() emits no clicked().
void TPrintPreviewForm::UpdatePage() {
    PageStyle& style = m_pages.style;
    style.layout = PrintLayout::Of(cbPrintLayout->currentText());
    style.showTexts = ShowOverlay->isChecked();
    style.showHeader = ShowStudyInf->isChecked();
    style.texts.solidBackground = cbBackgrnd->isChecked();
    style.realSize = cbRealSizePrint->isChecked();
    // True for film alone, which is neither a printer of the system nor the entry for no printer.
    style.blackTiles = !PrinterBox->IsSystemPrinter() && !PrinterBox->IsDummy();
    style.isBlack = style.blackTiles || GetInfo()->GetPrintSettings()->WindowsPrintBlackPaper;
    // Reads style.realSize, which must be set by now. The places for documents depend on the
    // paper, so EntriesChanged comes last.
    SetPaper();
    EnableControls();
    ShowWarning();
    EntriesChanged();
}

// --- layouts

QString TPrintPreviewForm::PrintLayoutFile() const {
    return GetInfo()->ConfigDir() + "PrintLayout.cfg";
}

// Runs at each typed character. While the text is not a valid layout, the pages keep the one
// before.
void TPrintPreviewForm::cbPrintLayoutChanged() {
    if (IsValidPrintLayout(cbPrintLayout->currentText())) UpdatePage();
}

void TPrintPreviewForm::btnAddPrintLayoutClick() {
    const QString layout = cbPrintLayout->currentText();
    if (!IsValidPrintLayout(layout) || cbPrintLayout->findText(layout) >= 0) return;
    cbPrintLayout->addItem(layout);
    KeepLayouts(layout);
}

// Looks for the text and not for the current index, since a typed layout may be missing from the
// list; then nothing is removed.
void TPrintPreviewForm::btnRemovePrintLayoutClick() {
    const int index = cbPrintLayout->findText(cbPrintLayout->currentText());
    if (index < 0) return;
    cbPrintLayout->removeItem(index);
    // When the last layout is gone, 1x1 is shown although it is not in the list.
    KeepLayouts(cbPrintLayout->count() > 0 ? cbPrintLayout->itemText(0) : "1x1");
}

// Sorts the list, shows the chosen layout and saves. Sorting as text is enough for one digit on
// each side: 1x3, 2x1, 2x2.
void TPrintPreviewForm::KeepLayouts(const QString& chosen) {
    QStringList layouts;
    for (int i = 0; i < cbPrintLayout->count(); ++i) layouts << cbPrintLayout->itemText(i);
    layouts.sort();
    {
        const QSignalBlocker quiet(cbPrintLayout);
        cbPrintLayout->clear();
        cbPrintLayout->addItems(layouts);
        cbPrintLayout->setCurrentIndex(cbPrintLayout->findText(chosen));
        // Must follow setCurrentIndex, which clears the field when the layout is not listed and
        // the index is -1.
        cbPrintLayout->setEditText(chosen);
    }
    UpdatePage();
    // Saving comes last: when it fails, the changed list still holds in this window.
    try {
        SavePrintLayouts(PrintLayoutFile(), layouts);
    } catch (const Error& error) {
        GetLogger()->LogException("PrintPreviewForm", error);
        ShowMessage(this,
                    {.text = TNyLocalize::Localize("PrintLayoutsNotSaved", "The layouts could not be saved."),
                     .details = error.Message(),
                     .type = QMessageBox::Warning});
    }
}

// --- printer and paper

void TPrintPreviewForm::FillPrinters() {
    // With an empty box the printer comes from the settings. Later calls, as after a change of the
    // film printers, keep the current choice.
    const QString chosen =
        PrinterBox->count() > 0 ? PrinterBox->currentText() : GetInfo()->GetPrintSettings()->SelectedPrinter;
    QStringList films;
    for (const auto& printer : GetInfo()->GetDicomSettings()->DicomPrinters) films << printer->Name;
    QStringList printers = QPrinterInfo::availablePrinterNames();
    // The index is -1 without a default printer and 0 when it is already the first; neither needs
    // a move.
    const qsizetype usual = printers.indexOf(QPrinterInfo::defaultPrinterName());
    if (usual > 0) printers.move(usual, 0);  // the first printer is chosen until the user has chosen another
    PrinterBox->Fill(printers, films);
    PrinterBox->Select(chosen);
    PrinterComboChange();
}

// m_printer decides the way through SetPaper, EnableControls and Target: it is set for a printer
// of the system and null otherwise. The old one is dropped first, so a film can't inherit its
// paper.
void TPrintPreviewForm::PrinterComboChange() {
    m_printer.reset();
    if (PrinterBox->IsSystemPrinter()) {
        const QPrinterInfo printer = QPrinterInfo::printerInfo(PrinterBox->PrinterName());
        m_printer = std::make_unique<QPrinter>(printer, QPrinter::HighResolution);
        m_printer->setPageSize(printer.defaultPageSize());  // the paper that is in the printer
    }
    SettingsBtn->setEnabled(m_printer ||
                            !Folders::isDiscEdition());  // a disc's viewer knows no film printers
    UpdatePage();
}

// The orientation goes from QualBox into the printer's dialog and comes back from it, so that both
// agree.
void TPrintPreviewForm::SettingsClick() {
    if (m_printer) {
        m_printer->setPageOrientation(IsLandscape() ? QPageLayout::Landscape : QPageLayout::Portrait);
        QPageSetupDialog dialog(m_printer.get(), this);
        // The choice of pages per sheet is hidden, since each page is a picture for one sheet.
        if (auto* several = dialog.findChild<QWidget*>("pagesPerSheetButtonGroup")) several->hide();
        if (dialog.exec() != QDialog::Accepted) return;
        // The comparison gives 0 or 1, the index of portrait or landscape. Setting it by code
        // emits no activated(), hence the call of UpdatePage.
        QualBox->setCurrentIndex(m_printer->pageLayout().orientation() == QPageLayout::Landscape);
        UpdatePage();
        return;
    }
    TDicomSettingsForm form(this);
    form.ShowPrinters();
    form.ShowModal();  // a change of the printers calls FillPrinters
}

bool TPrintPreviewForm::IsLandscape() const {
    return QualBox->currentIndex() == 1;
}

// Sets the page's size in millimetres and in pixels. The limits reduce the pixels alone, so the
// picture gets coarser while the size on the sheet stays.
void TPrintPreviewForm::SetPaper() {
    PageStyle& style = m_pages.style;
    QSizeF pixels;
    if (m_printer) {
        m_printer->setPageOrientation(IsLandscape() ? QPageLayout::Landscape : QPageLayout::Portrait);
        style.millimetres = m_printer->pageRect(QPrinter::Millimeter).size();
        pixels = m_printer->pageRect(QPrinter::DevicePixel).size();
        // Scales both sides: 4960 x 7016 pixels become about 3000 x 4244.
        if (pixels.width() > largestPrinterPage) pixels *= largestPrinterPage / pixels.width();
    } else {
        const QSizeF inches = turned(FilmInches(FormatBox->currentText()), IsLandscape());
        const TDPrinter* film = GetInfo()->GetDicomSettings()->GetDicomPrinter(PrinterBox->currentText());
        QString resolution = film ? film->Resolution : QString();
        resolution.remove(QRegularExpression("[^0-9]"));
        // toInt() gives 0 when no digits are left. A film of 14 x 17 inches then gets 1400 x 1700
        // pixels.
        pixels = inches * (resolution.toInt() > 0 ? resolution.toInt() / 2.54 : 100);
        style.millimetres = inches * millimetresOfInch;
        // Takes the margin off at both ends: with 10 millimetres a width of 355.6 becomes 335.6.
        if (style.realSize) style.millimetres -= QSizeF(2 * m_margin, 2 * m_margin);
    }
    // A reference, so a value below 1500 is raised in the settings themselves, not just here.
    int& largest = GetInfo()->GetAdditionalSettings()->MaxPrintBMPPixel;
    largest = std::max(largest, leastPageWidth);
    if (pixels.width() > largest) pixels *= largest / pixels.width();
    style.pixels = pixels.toSize();
}

void TPrintPreviewForm::EnableControls() {
    const bool isPaper = m_printer != nullptr, isReport = !m_material.report.isEmpty();
    m_tools->setEnabled(!isReport);
    FormatBox->setEnabled(!isPaper);
    cbPrintJobCompr->setEnabled(isPaper);
    // Whether the images have sizes is known after loading; the view's Loaded signal then calls
    // this method again.
    if (m_view->IsLoading()) return;
    // The extended ways to fill the paper change the size of the page.
    const bool keepsSize = !isPaper || !GetInfo()->GetPrintSettings()->WindowsPrintUseExtendedModi;
    const bool canBeReal = keepsSize && m_view->HasSizes();
    cbRealSizePrint->setEnabled(canBeReal);
    // The box was checked for another printer or other images. The handler leads back here through
    // UpdatePage, but with the box now off, so it goes no deeper.
    if (!canBeReal && cbRealSizePrint->isChecked()) {
        cbRealSizePrint->setChecked(false);
        cbRealSizePrintClick();
    }
    for (QWidget* part : QWidgetList{cbPrintLayout, btnAddPrintLayout, btnRemovePrintLayout})
        part->setEnabled(!cbRealSizePrint->isChecked() && !isReport);
}

// Turning real size on sets 1x1 and the header. The user may switch the header off again, which
// ShowWarning answers; turning real size off restores neither.
void TPrintPreviewForm::cbRealSizePrintClick() {
    if (cbRealSizePrint->isChecked()) {
        const QSignalBlocker quiet(cbPrintLayout);
        cbPrintLayout->setEditText("1x1");
        ShowStudyInf->setChecked(true);
    }
    UpdatePage();
}

// Without a header only the texts in the picture name the patient, and in real size they may lie outside.
void TPrintPreviewForm::ShowWarning() {
    const bool isNeeded = cbRealSizePrint->isChecked() && !ShowStudyInf->isChecked();
    // Returns when nothing changes, so the hint does not pop up at each UpdatePage. isVisibleTo()
    // asks for the sign's own state, even while the window is hidden.
    if (isNeeded == imWarningSign->isVisibleTo(this)) return;
    imWarningSign->setPixmap(
        NyIconPixmap("warning", 18, StyleColors::Current().Warning, devicePixelRatioF()));
    imWarningSign->setVisible(isNeeded);
    if (isNeeded && isVisible())
        QToolTip::showText(cbRealSizePrint->mapToGlobal(QPoint(0, cbRealSizePrint->height())),
                           imWarningSign->toolTip(), imWarningSign, {}, hintTime);
}

// --- the job

PrintTarget TPrintPreviewForm::Target() const {
    const TNyInfo& info = *GetInfo();
    const TPrintSettings& print = *info.GetPrintSettings();
    PrintTarget target;
    target.name = PrinterBox->PrinterName();
    target.contrast = print.PaperPrintContrastAdjust;
    target.brightness = print.PaperPrintBrightnessAdjust;
    // The target keeps its default kind, with name, contrast and brightness set.
    if (PrinterBox->IsDummy()) return target;
    if (m_printer) {
        target.kind = PrintTarget::Paper;
        target.layout = m_printer->pageLayout();
        target.isReduced = cbPrintJobCompr->isChecked();
        target.mode = print.WindowsPrintUseExtendedModi ? print.WindowsPrintMode : 0;
        return target;
    }
    target.kind = PrintTarget::Film;
    const TDPrinter* printer = info.GetDicomSettings()->GetDicomPrinter(target.name);
    if (!printer) return target;  // no node: the caller tells the user
    print.CheckPrintAttributes();
    target.node = std::make_shared<TDCMNetClass>();
    target.node->IP = printer->IP;
    target.node->Port = printer->Port;
    target.node->ServerAlias = printer->Name;
    const QString own = info.GetServerSettings()->AETitle;
    target.node->SetLocalAET(own.isEmpty() ? "Quorin" : own);
    target.node->SetRemoteAET(printer->AETitle);
    TPrintConfig& film = target.film;
    film.NumberOfCopies = quint16(print.NumberOfCopies);
    film.MinDensity = print.MinDensity;
    film.MaxDensity = print.MaxDensity;
    film.PrintPriority = print.PrintPriority;
    film.MediumType = print.MediumType;
    film.FilmDestination = print.FilmDestination;
    // One picture for each film, because the layout is already painted into the page.
    film.DisplayFormat = "STANDARD\\1,1";
    film.FilmOrientation = IsLandscape() ? "LANDSCAPE" : "PORTRAIT";
    film.Magnification = printer->Interpolation;
    film.FilmSize = FormatBox->currentText();
    film.BorderDensity = printer->Density;
    film.Trim = print.Trim;
    film.EmptyImageDensity = print.EmptyImageDensity;
    film.RequestedDecimateCropBehavior = print.RequestedDecimateCropBehavior;
    film.UseRequestedImageSize = m_pages.style.realSize;
    // In DICOM this is the width of the image in millimetres. In real size SetPaper has already
    // taken the margins off.
    film.RequestedImageSize = m_pages.style.millimetres.width();
    return target;
}

void TPrintPreviewForm::PrintBtnClick() {
    const PrintTarget target = Target();
    // The name may be missing from the film printers. m_job is still null here, which JobEnded
    // allows for.
    if (target.kind == PrintTarget::Film && !target.node) {
        JobEnded(TNyLocalize::Localize("PrintNoPrinter", "There is no printer of this name."));
        return;
    }
    m_job = new PrintJob(m_pages, target, this);
    connect(m_job, &PrintJob::Progress, this, [this](int page, int percent) {
        const QString text = TNyLocalize::Localize("PrintProgress", "Printing Page %s - %s%");
        m_progressText->setText(FillPlaceholders(text, {QString::number(page), QString::number(percent)}));
        m_progress->setValue(percent);
        if (m_job->IsPrinting()) btnCancel->setEnabled(false);
    });
    connect(m_job, &PrintJob::SendFailed, this,
            [this, name = target.name](int page, const QString& reason, bool mayBeExposed) {
                const QString onceMore = TNyLocalize::Localize("PrintOnceMore", "Print it once more?");
                // If the film may already be exposed, another try could print the page twice, so
                // No is the default; otherwise it is Yes.
                const auto answer =
                    ShowMessage(this, {.text = mayBeExposed ? FilmMayBeExposed() + ' ' + onceMore
                                                            : Messages.value(AssociationFailed),
                                       .details = name + "\n" + pageName(page) + "\n" + reason,
                                       .type = QMessageBox::Question,
                                       .buttons = QMessageBox::Yes | QMessageBox::No,
                                       .defaultButton = mayBeExposed ? QMessageBox::No : QMessageBox::Yes});
                m_job->Retry(answer == QMessageBox::Yes);
            });
    // Queued, since JobEnded deletes the job, which must not happen while the job is still
    // emitting its own signal.
    connect(m_job, &PrintJob::Finished, this, &TPrintPreviewForm::JobEnded, Qt::QueuedConnection);
    // JobEnded enables the options and the view again, and leaves the tools to EnableControls,
    // which keeps them off for reports.
    for (QWidget* part : QWidgetList{m_tools, m_options, m_view}) part->setEnabled(false);
    // The job before may have left it disabled.
    btnCancel->setEnabled(true);
    ProcessPanel->show();
    ProcessPanel->raise();
    setFocus();  // a second Enter must not press "Cancel"
    m_job->Start();
}

// Also called when no job was started. An empty problem ends it without a message.
void TPrintPreviewForm::JobEnded(const QString& problem) {
    // The page number has to be read before the job is deleted.
    const QString page = m_job ? pageName(m_job->Page()) + "\n" : QString();
    // Also deletes the job's pages, before a message waits for an answer.
    delete std::exchange(m_job, nullptr);
    ProcessPanel->hide();
    for (QWidget* part : QWidgetList{m_options, m_view}) part->setEnabled(true);
    EnableControls();
    // A disabled button can't take the focus, so this follows the enabling.
    PrintBtn->setFocus();
    if (problem.isEmpty()) return;
    ShowMessage(this,
                {.text = TNyLocalize::Localize("PrintAborted", "Print job aborted or an error occurred."),
                 .details = PrinterBox->PrinterName() + "\n" + page + problem,
                 .type = QMessageBox::Warning});
}
