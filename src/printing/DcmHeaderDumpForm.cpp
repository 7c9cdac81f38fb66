/*
 * Shows the header of one DICOM file on three pages and lets one value of the list be changed in
 * the file. ShowFile loads the header into FHeader, from which the list takes texts, while the
 * tree and the summary keep reading it. An edit runs from ShowMenu to Edit1Click, which checks the
 * rights, asks for the value, converts dates and wants a confirmation. Then either the
 * HeaderChanger or writeChange in the background does the work, and both end in Changed. The last
 * page and the elements of the summary are kept in the settings.
 */
#include "printing/DcmHeaderDumpForm.h"

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QGridLayout>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QTabWidget>
#include <QTableView>
#include <QTreeView>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Dates.h"
#include "core/Error.h"
#include "core/LocalSettings.h"
#include "core/Texts.h"
#include "dicom/DICOM.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/DicomDates.h"
#include "dicom/Dictionary.h"
#include "dicom/HeaderExtensions.h"
#include "platform/DurableFiles.h"
#include "platform/Folders.h"
#include "printing/HeaderModels.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/controls/TextEdit.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/dialogs/TextQuery.h"
#include "ui/language/Language.h"

namespace {

constexpr int rowHeight = 24;
constexpr int boxWidth = 272;
constexpr int memoHeight = 92;
// The first two rows of the summary get a box for several lines, the others a single line.
constexpr int memos = 2;

// The element's value for a typed text; nothing when the element needs a date and the text is none.
std::optional<QString> valueOf(TTagArray tag, const QString& typed) {
    const DictionaryEntry* entry = FindDictionaryEntry(tag.Group, tag.Element);
    // An empty text passes for a date too, which lets the user clear it. Elements that the
    // dictionary does not know are taken as typed.
    if (typed.isEmpty() || !entry || qstrcmp(entry->vr, "DA") != 0) return typed;
    const std::optional<QDate> date = FormatSettings().TypedDate(typed);
    return date ? std::optional(DateToDicomDate(*date)) : std::nullopt;
}

// Writes the file in the transfer syntax that it has: compressed pixels stay compressed. Throws Error.
void writeChange(const HeaderChange& change) {
    const DatasetPtr dataset(TDICOM::GetInstance()->CreateDataset());
    if (!dataset) throw Error("The DICOM toolkit is missing");
    // The new content goes into a file beside the old one, which is replaced by the rename at the
    // very end. A failure before that leaves the old file as it was.
    const QString written = change.file + ".tmp";
    const bool isWritten = dataset->LoadFile(Utf16(change.file)) &&
                           dataset->PutAndInsertString(quint16(change.tag.Group), quint16(change.tag.Element),
                                                       Utf16(change.value), u"", true) &&
                           dataset->SaveFile(Utf16(written), dataset->GetOriginalXfer(), 1, 3, 0, 0, 0);
    // The toolkit's message is fetched before Clear(). When flush or rename fails instead, it
    // stays empty and the general message below is used.
    const QString reason = isWritten ? QString() : QString::fromUtf16(dataset->GetLastError());
    dataset->Clear();  // lets go of the file
    if (isWritten && DurableFiles::flush(written) && DurableFiles::rename(written, change.file)) return;
    QFile::remove(written);
    throw Error(reason.isEmpty() ? change.file + " cannot be written" : reason);
}

QWidget* pageWithButtons(QWidget* content, TButtonRow* buttons) {
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    // The stretch of 1 gives all spare height to the content, so the buttons stay at the bottom.
    layout->addWidget(content, 1);
    layout->addWidget(MakeLine());
    auto* row = new QVBoxLayout;
    row->setContentsMargins(16, 12, 16, 12);
    row->addWidget(buttons);
    layout->addLayout(row);
    return page;
}

// Whether a row can be changed. In the viewer on discs none can.
bool canEdit(const HeaderListModel& list, int row) {
    return !Folders::isDiscEdition() && list.CanEdit(row);
}

}  // namespace

// Both models are children of the form and go with it. The changer is a plain pointer that is not
// deleted here, so it has to live as long as the form can start a change.
TDcmHeaderDumpForm::TDcmHeaderDumpForm(QWidget* AOwner, HeaderChanger* changer)
    : TNyForm(AOwner),
      m_changer(changer),
      m_pages(new QTabWidget),
      m_list(new HeaderListModel(this)),
      m_tree(new HeaderTreeModel(this)) {
    setWindowTitle("DICOM Header Viewer");
    setMinimumSize(600, 500);
    resize(613, 812);
    SetCloseOnEscape(true);
    m_pages->setDocumentMode(true);
    const auto add = [this](QWidget* page, const char* name, const char* caption) {
        page->setObjectName(name);
        m_pages->addTab(page, caption);
    };
    add(MakeList(), "tsList", "List View");
    add(MakeTree(), "tsTree", "Tree View");
    add(MakeSummary(), "tsSummary", "Summary");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addWidget(m_pages);
    UpdateLanguage();
    FormCreate();
}

TDcmHeaderDumpForm::~TDcmHeaderDumpForm() {
    // FHeader is destroyed with the members, but the models later, with the children of the
    // QObject base. The tree's nodes point into FHeader and have to go first.
    m_tree->SetHeader(nullptr);
}

void TDcmHeaderDumpForm::InitializeVariables() {
    FFormSizePos = &GetInfo()->GetApplicationsForms()->DcmHeaderDumpForm;
}

void TDcmHeaderDumpForm::UpdateLanguage() {
    TNyForm::UpdateLanguage();
    m_list->SetTitles(TNyLocalize::Localize("HeaderAttribute", "Header Attribute"),
                      TNyLocalize::Localize("HeaderValue", "Header Value"));
}

QWidget* TDcmHeaderDumpForm::MakeList() {
    DumpGrid = new QTableView;
    DumpGrid->setModel(m_list);
    SetUpTable(DumpGrid);
    // Column 0 is drawn in parts by HeaderDelegate; the values in column 1 keep the table's usual
    // drawing.
    DumpGrid->setItemDelegateForColumn(0, new HeaderDelegate(DumpGrid));
    DumpGrid->verticalHeader()->setDefaultSectionSize(rowHeight);
    DumpGrid->setWordWrap(false);
    // With this policy a right click emits the signal that ShowMenu answers, instead of going to
    // an event handler.
    DumpGrid->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(DumpGrid, &QWidget::customContextMenuRequested, this, &TDcmHeaderDumpForm::ShowMenu);
    return DumpGrid;
}

QWidget* TDcmHeaderDumpForm::MakeTree() {
    m_treeView = new QTreeView;
    m_treeView->setModel(m_tree);
    SetUpTree(m_treeView);
    m_treeView->setHeaderHidden(true);
    m_treeView->setItemDelegate(new HeaderDelegate(m_treeView));
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnExpandTreeView", "Expand all"), &QPushButton::clicked, m_treeView,
            &QTreeView::expandAll);
    connect(buttons->AddButton("btnCollapsTreeView", "Collapse all"), &QPushButton::clicked, m_treeView,
            &QTreeView::collapseAll);
    connect(buttons->AddButton("btnXML", "Save as XML"), &QPushButton::clicked, this,
            &TDcmHeaderDumpForm::btnXMLClick);
    return pageWithButtons(m_treeView, buttons);
}

QWidget* TDcmHeaderDumpForm::MakeSummary() {
    auto* content = new QWidget;
    auto* grid = new QGridLayout(content);
    grid->setContentsMargins(16, 16, 16, 16);
    grid->setSpacing(8);
    for (int box = 0; box < int(m_tags.size()); ++box) {
        auto* tag = new QComboBox;
        tag->setObjectName(QStringLiteral("cbTag%1").arg(box + 1));
        tag->setProperty("translated", false);
        tag->setFixedWidth(boxWidth);
        tag->setMaxVisibleItems(30);
        // Covers changes by mouse, by keyboard and by code. FillSummary blocks this signal while
        // it rebuilds a box.
        connect(tag, &QComboBox::currentIndexChanged, this, [this, box] { ShowSummaryValue(box); });
        QWidget* value = nullptr;
        if (box < memos) {
            auto* memo = new TTextEdit;
            memo->setReadOnly(true);
            memo->setFixedHeight(memoHeight);
            memo->setObjectName(QStringLiteral("memEd%1").arg(box + 1));
            value = memo;
        } else {
            auto* edit = new QLineEdit;
            edit->setReadOnly(true);
            // Counts on its own from 1: boxes 2 to 5 become edSummary1 to edSummary4.
            edit->setObjectName(QStringLiteral("edSummary%1").arg(box - memos + 1));
            value = edit;
        }
        value->setProperty("translated", false);
        grid->addWidget(tag, box, 0, Qt::AlignTop);
        grid->addWidget(value, box, 1);
        m_tags[size_t(box)] = tag;
        m_values[size_t(box)] = value;
    }
    // The empty row below the last box takes the spare height, so the boxes stay together at the
    // top.
    grid->setRowStretch(int(m_tags.size()), 1);
    auto* buttons = new TButtonRow;
    QPushButton* save = buttons->AddButton("btnSave", "Save Changes");
    save->setToolTip("Show these attributes for every image");
    save->setEnabled(false);
    // `activated` comes from a choice by the user and not from setCurrentIndex, so loading another
    // file does not enable the button.
    for (QComboBox* tag : m_tags)
        connect(tag, &QComboBox::activated, save, [save] { save->setEnabled(true); });
    connect(save, &QPushButton::clicked, this, [this, save] {
        btnSaveClick();
        save->setEnabled(false);
    });
    return pageWithButtons(content, buttons);
}

void TDcmHeaderDumpForm::ShowFile(const QString& fileName) {
    // The name may be a frame key; its file part is what gets loaded here and written later by an
    // edit.
    FFilename = FrameKey::parse(fileName).file;
    // The tree points into the old header, so it has to be emptied before the next line deletes
    // that header. The list needs no such step because it holds its own texts.
    m_tree->SetHeader(nullptr);
    FHeader = std::make_unique<TdcmHdrObj>(FFilename);
    m_tree->SetHeader(FHeader.get());
    m_list->SetHeader(*FHeader);
    FitColumns();
    FillSummary();
    // The saved number is forced into the range of the pages: with three pages 5 becomes 2, and -1
    // becomes 0.
    m_pages->setCurrentIndex(
        qBound(0, GetInfo()->GetLocalSettings()->DumpFormPageIndex, m_pages->count() - 1));
    DumpGrid->setCurrentIndex(m_list->index(0, 0));
    m_pages->currentWidget()->setFocus();
}

void TDcmHeaderDumpForm::FillSummary() {
    for (size_t box = 0; box < m_tags.size(); ++box) {
        QComboBox& list = *m_tags[box];
        // Clearing and filling would otherwise call ShowSummaryValue for passing states. It is
        // called once by hand below, when the choice is final.
        const QSignalBlocker quiet(&list);
        list.clear();
        const TTagArray wanted = GetInfo()->GetCustomSettings()->SummaryTags[box];
        // Stays -1 when this file lacks the wanted element. The box then has no choice and its
        // value is empty.
        int chosen = -1;
        for (const TdcmHdrObj::Entry& entry : FHeader->Entries()) {
            // The label below needs the tag object, so entries without one are not offered.
            if (!entry.tag) continue;
            if (entry.Tag() == wanted) chosen = list.count();
            list.addItem(QStringLiteral("%1 [%2,%3]")
                             .arg(entry.tag->Name(), FormatTagKey(entry.Tag().Group).mid(1),
                                  FormatTagKey(entry.Tag().Element).mid(1)),
                         entry.key);
        }
        list.setCurrentIndex(chosen);
        ShowSummaryValue(int(box));
    }
}

void TDcmHeaderDumpForm::ShowSummaryValue(int box) {
    // Holds the entry's key with the group in the upper 16 bits: 0x00100020 is group 0x0010,
    // element 0x0020. It is invalid when nothing is chosen, and the text stays empty.
    const QVariant key = m_tags[size_t(box)]->currentData();
    QString text;
    if (key.isValid())
        if (const ElementRef found = FHeader->GetObject(int(key.toUInt() >> 16), int(key.toUInt() & 0xFFFF));
            found.tag)
            text = found.tag->GetConvertedValue(FHeader->GetRootCharset());
    // The kind of the widget decides, so this works without knowing `memos`. What is not a
    // TTextEdit was made as a QLineEdit in MakeSummary, which makes the static_cast valid.
    if (auto* memo = qobject_cast<TTextEdit*>(m_values[size_t(box)]))
        memo->setPlainText(text);
    else
        static_cast<QLineEdit*>(m_values[size_t(box)])->setText(text);
}

void TDcmHeaderDumpForm::btnSaveClick() {
    // A box without a choice is passed over and keeps its saved element. Saving while a file lacks
    // that element therefore does not lose it for other files.
    for (size_t box = 0; box < m_tags.size(); ++box)
        if (const QVariant key = m_tags[box]->currentData(); key.isValid())
            GetInfo()->GetCustomSettings()->SummaryTags[box] = {int(key.toUInt() >> 16),
                                                                int(key.toUInt() & 0xFFFF)};
}

void TDcmHeaderDumpForm::btnXMLClick() {
    const QString file =
        SaveFileName(this, TNyLocalize::Localize("HeaderSaveXml", "Save as XML"), {}, "XML (*.xml)");
    // An empty name or a successful save ends here without a message.
    if (file.isEmpty() || SaveHeaderAsXML(*FHeader, file)) return;
    ShowMessage(this, {.text = TNyLocalize::Localize("HeaderNotSaved", "The header could not be saved."),
                       .details = file,
                       .type = QMessageBox::Critical});
}

void TDcmHeaderDumpForm::ShowMenu(const QPoint& position) {
    // No row lies above the viewport, so for a negative y the current row is meant.
    const QModelIndex row = position.y() < 0 ? DumpGrid->currentIndex() : DumpGrid->indexAt(position);
    if (!row.isValid() || !canEdit(*m_list, row.row())) return;
    // Edit1Click works on the current row, so the row under the mouse has to become the current
    // one first.
    DumpGrid->setCurrentIndex(row);
    QMenu menu(this);
    connect(menu.addAction(TNyLocalize::Localize("HeaderEditValue", "Edit value")), &QAction::triggered, this,
            &TDcmHeaderDumpForm::Edit1Click);
    menu.exec(DumpGrid->viewport()->mapToGlobal(position));
}

void TDcmHeaderDumpForm::Edit1Click() {
    const int row = DumpGrid->currentIndex().row();
    // The row is checked again because this method can also be invoked without the menu. The
    // password is asked for last, so nobody has to enter it for a row that cannot be changed.
    if (row < 0 || !canEdit(*m_list, row) || !TEnterPwdDialog(this).UserAccessIsGranted(this)) return;
    const QString before = m_list->Value(row);
    // Carries the old value for now; the new one is put in once it has been converted.
    HeaderChange change{FFilename, m_list->TagOf(row),
                        m_list->index(row, 0).data(NumberRole).toString() + "  " +
                            m_list->index(row, 0).data(NameRole).toString(),
                        before};
    const std::optional<QString> value =
        AskText(this, {.caption = TNyLocalize::Localize("HeaderChange", "Change DICOM header information"),
                       .label = TNyLocalize::Localize("HeaderNewValue", "Enter new value"),
                       .value = before,
                       .note = change.name});
    // Cancelling and leaving the text as it was both end here, so the file is not rewritten for
    // nothing.
    if (!value || *value == before) return;
    // A date typed in the system's format becomes the DICOM form, such as 20240131 for 31 January
    // 2024.
    const std::optional<QString> stored = valueOf(change.tag, *value);
    if (!stored)
        return void(ShowMessage(
            this, {.text = TNyLocalize::Localize("ModifyWrongDate",
                                                 "Wrong date format! Please use your current system format."),
                   .type = QMessageBox::Warning}));
    change.value = *stored;
    if (!IsConfirmed(change, before)) return;
    // No second edit can start from these pages while this one runs. Changed enables them again,
    // so each way of ending has to reach it.
    m_pages->setEnabled(false);
    // The answer can come after the window has been closed and deleted. The QPointer is null then,
    // and the result is dropped.
    const auto then = [self = QPointer(this), row, change](bool isDone, const QString& reason) {
        if (self) self->Changed(row, change, isDone, reason);
    };
    if (m_changer) return m_changer->Change(change, then);
    // The work gets its own copy of the change and does not touch the form; the outcome is turned
    // into the same two arguments that a changer delivers.
    RunInBackground(
        this, [change] { writeChange(change); },
        [then](const auto& outcome) { then(bool(outcome), outcome.Problem()); });
}

bool TDcmHeaderDumpForm::IsConfirmed(const HeaderChange& change, const QString& before) {
    // The wider question appears when a changer says that this change reaches the study. Without a
    // changer it is always one file.
    const QString question =
        m_changer && m_changer->ReachesStudy(change)
            ? TNyLocalize::Localize("HeaderChangeStudy",
                                    "Do you really want to change this in all images of the study?")
            : TNyLocalize::Localize("HeaderReallyChange",
                                    "Do you really want to change DICOM header information of this image?");
    // The value shown after the arrow is the converted one, so a date can be checked here in the
    // form in which it will be stored.
    return ShowMessage(this,
                       {.text = question,
                        .details = change.name + '\n' + before + QString::fromUtf8("  →  ") + change.value,
                        .type = QMessageBox::Warning,
                        .buttons = QMessageBox::Yes | QMessageBox::No}) == QMessageBox::Yes;
}

void TDcmHeaderDumpForm::Changed(int row, const HeaderChange& change, bool isDone, const QString& reason) {
    // Comes before setFocus, because a disabled widget cannot take the focus.
    m_pages->setEnabled(true);
    DumpGrid->setFocus();
    // The row takes the new value directly, without the file being read again.
    if (isDone) return m_list->SetValue(row, change.value);
    if (reason.isEmpty()) return;
    ShowMessage(this, {.text = TNyLocalize::Localize("HeaderError", "Error:") + ' ' + reason,
                       .details = change.name + ": " + change.value + '\n' +
                                  TNyLocalize::Localize("HeaderNotChanged", "The file was not changed."),
                       .type = QMessageBox::Critical});
}

// Gives the names a third of the width, and up to half of it when they are long.
void TDcmHeaderDumpForm::FitColumns() {
    // Sets the width that the contents need, which the next line reads back and limits. In a
    // window 600 wide the result lies between 200 and 300.
    DumpGrid->resizeColumnToContents(0);
    DumpGrid->setColumnWidth(0, qBound(width() / 3, DumpGrid->columnWidth(0), width() / 2));
}

void TDcmHeaderDumpForm::resizeEvent(QResizeEvent* event) {
    TNyForm::resizeEvent(event);
    FitColumns();
}

void TDcmHeaderDumpForm::keyPressEvent(QKeyEvent* event) {
    if (!event->matches(QKeySequence::Copy)) return TNyForm::keyPressEvent(event);
    // The tab widget hides the pages that are not chosen, so visibility tells which one is meant.
    // The list gives its value even when the name is the current cell; on the summary page nothing
    // is copied here.
    if (DumpGrid->isVisible() && DumpGrid->currentIndex().isValid())
        QApplication::clipboard()->setText(m_list->Value(DumpGrid->currentIndex().row()));
    else if (m_treeView->isVisible())
        QApplication::clipboard()->setText(m_treeView->currentIndex().data().toString());
}

void TDcmHeaderDumpForm::done(int result) {
    // ShowFile opens the next header on this page.
    GetInfo()->GetLocalSettings()->DumpFormPageIndex = m_pages->currentIndex();
    TNyForm::done(result);
}
