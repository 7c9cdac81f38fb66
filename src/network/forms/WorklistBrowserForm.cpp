/*
 * Lets the user search a DICOM worklist server and choose one order from the results. One window
 * is reused: each time it is shown, it empties the list and most fields, and it searches at once
 * if a modality or date limit is still set. A search goes from btnSearchClick through MakeFilter
 * to the network client, and comes back through SearchEnded and ShowResults into the model.
 * Accepting copies the current row to m_selected and remembers its UID, and done cancels a running
 * search and saves the columns however the dialog ends.
 */
#include "network/forms/WorklistBrowserForm.h"

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QHeaderView>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>
#include <QToolButton>
#include <QTreeView>
#include <QVBoxLayout>

#include "core/Config.h"
#include "dicom/DicomDates.h"
#include "network/forms/RequestErrors.h"
#include "network/forms/WorklistModel.h"
#include "network/hosts.h"
#include "ui/DialogParts.h"
#include "ui/Icons.h"
#include "ui/InputFilters.h"
#include "ui/Lists.h"
#include "ui/MessageDialog.h"
#include "ui/controls/DateField.h"
#include "ui/language/Language.h"

namespace {

// Indexes into Localize. The order must match the list of lines in UpdateLanguage.
enum Text { Searching, NothingFound, SearchFailed, NoServer };

QPushButton* makeButton(const char* name, const char* caption) {
    auto* button = new QPushButton(caption);
    button->setObjectName(name);
    return button;
}

}  // namespace

TWorklistBrowserForm* TWorklistBrowserForm::GetInstance() {
    // The QPointer becomes null when the window is deleted elsewhere, and the next call then makes
    // a new one. It does not own the window, so the window is deleted explicitly when the
    // application is about to quit, while Qt still works.
    static QPointer<TWorklistBrowserForm> instance;
    if (!instance) {
        instance = new TWorklistBrowserForm;
        connect(qApp, &QCoreApplication::aboutToQuit, instance, [] { delete instance; });
    }
    return instance;
}

// The layout of the window:
//   Name  ID  Accession no.  Modality
//   From  To  Today  Clear fields             Search
//   vstWorklist
TWorklistBrowserForm::TWorklistBrowserForm(QWidget* AOwner)
    : TNyCustomForm(AOwner), m_modalities(GetInfo()->ConfigDir() + "WorklistModalities.cfg") {
    setWindowTitle("DICOM Modality Worklist");
    // Comes first because the layout below takes vstWorklist, which MakeList creates.
    MakeList();
    auto* content = new QVBoxLayout;
    content->setSpacing(16);
    content->addLayout(MakeMask());
    content->addWidget(vstWorklist, 1);
    auto* buttons = new TButtonRow;
    connect(buttons->AddButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    btnOK = buttons->AddMainButton("btnOK", "OK");
    // Enter depends on the focus and is handled in keyPressEvent, so OK must not take it as the
    // default button.
    btnOK->setDefault(false);
    btnOK->setEnabled(false);
    connect(btnOK, &QPushButton::clicked, this, &TWorklistBrowserForm::btnOKClick);
    LayOutDialog(this, content, buttons);
    resize(1280, 660);
    // Needs the combo box from MakeMask. UpdateLanguage comes last, when all widgets and the model
    // exist.
    FillModalities();
    UpdateLanguage();
}

QLayout* TWorklistBrowserForm::MakeMask() {
    const auto makeEdit = [](const char* name) {
        auto* edit = new QLineEdit;
        edit->setObjectName(name);
        return edit;
    };
    edPatientName = makeEdit("edPatientName");
    edPatientID = makeEdit("edPatientID");
    edAccessionNo = makeEdit("edAccessionNo");
    auto* texts = new QHBoxLayout;
    texts->setSpacing(16);
    texts->addLayout(MakeField("lbPatientName", "Patient name", edPatientName), 5);
    texts->addLayout(MakeField("lbPatientID", "Patient ID", edPatientID), 3);
    texts->addLayout(MakeField("lbAccessionNo", "Accession no.", edAccessionNo), 3);
    texts->addLayout(MakeModalityField(), 3);

    auto* dates = new QHBoxLayout;
    dates->setSpacing(16);
    // Takes the pointers by reference, so that one call creates the widgets and sets the members.
    // The name \"From\" gives the object names chkFrom and dtFrom.
    const auto makeDate = [&](QCheckBox*& box, TDateField*& date, const char* name, const char* caption) {
        box = new QCheckBox(caption);
        box->setObjectName(QString("chk") + name);
        date = new TDateField;
        date->setObjectName(QString("dt") + name);
        date->SetDate(QDate::currentDate());
        date->AllowComingDays();
        dates->addLayout(MakeOptionalField(box, date));
    };
    makeDate(chkFrom, m_dtFrom, "From", "From");
    makeDate(chkTo, m_dtTo, "To", "To");
    btnToday = makeButton("btnToday", "Today");
    QPushButton* btnClear = makeButton("btnClear", "Clear fields");
    QPushButton* btnSearch = makeButton("btnSearch", "Search");
    btnSearch->setIcon(NyIcon("search"));
    dates->addWidget(btnToday, 0, Qt::AlignBottom);
    dates->addWidget(btnClear, 0, Qt::AlignBottom);
    dates->addStretch();
    dates->addWidget(btnSearch, 0, Qt::AlignBottom);
    connect(btnToday, &QPushButton::clicked, this, &TWorklistBrowserForm::btnTodayClick);
    connect(btnClear, &QPushButton::clicked, this, &TWorklistBrowserForm::btnClearClick);
    connect(btnSearch, &QPushButton::clicked, this, &TWorklistBrowserForm::btnSearchClick);

    auto* mask = new QVBoxLayout;
    mask->setSpacing(12);
    mask->addLayout(texts);
    mask->addLayout(dates);
    return mask;
}

QLayout* TWorklistBrowserForm::MakeModalityField() {
    cbModality = new QComboBox;
    cbModality->setObjectName("cbModality");
    cbModality->setProperty("translated", false);
    cbModality->setEditable(true);
    // Enter in the field must not add an entry by itself. Entries come from m_modalities, which
    // the two buttons beside the field change.
    cbModality->setInsertPolicy(QComboBox::NoInsert);
    cbModality->setMaxVisibleItems(20);
    FilterInput(cbModality, TInputKind::AETitle);
    // MakeField takes a single widget, so the combo box and its buttons are wrapped in one.
    auto* box = new QWidget;
    auto* row = new QHBoxLayout(box);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(4);
    row->addWidget(cbModality, 1);
    const auto addTool = [&](const char* name, const char* icon, const char* hint, auto click) {
        auto* button = new QToolButton;
        button->setObjectName(name);
        button->setIcon(NyIcon(icon));
        button->setToolTip(hint);
        button->setProperty("small", true);
        connect(button, &QToolButton::clicked, this, click);
        row->addWidget(button);
    };
    addTool("btnAddModality", "add", "Keep the modality in the list",
            &TWorklistBrowserForm::btnAddModalityClick);
    addTool("btnRemoveModality", "remove", "Take the modality out of the list",
            &TWorklistBrowserForm::btnRemoveModalityClick);
    QLayout* field = MakeField("lbModality", "Modality", box);
    // The label's buddy is set to the combo box itself, since the wrapper around it is no input
    // field. This relies on MakeField putting the label first in its layout; the result of the
    // cast is used unchecked.
    qobject_cast<QLabel*>(field->itemAt(0)->widget())->setBuddy(cbModality);
    return field;
}

void TWorklistBrowserForm::MakeList() {
    m_model = new WorklistModel(this);
    vstWorklist = new QTreeView;
    vstWorklist->setObjectName("vstWorklist");
    vstWorklist->setModel(m_model);
    vstWorklist->setRootIsDecorated(false);
    vstWorklist->setProperty("framed", true);
    SetUpTree(vstWorklist);
    QHeaderView* header = vstWorklist->header();
    header->setSectionsClickable(true);
    header->setSectionsMovable(true);
    // QTreeView keeps its first column in place unless told otherwise.
    header->setFirstSectionMovable(true);
    header->setStretchLastSection(false);
    m_note = MakeLabel("note");
    // The note lies in a layout on the viewport, so it appears inside the empty list, below the
    // header, and takes no room from the window.
    auto* place = new QVBoxLayout(vstWorklist->viewport());
    place->setContentsMargins(8, 4, 8, 4);
    place->addWidget(m_note, 0, Qt::AlignTop);

    connect(header, &QHeaderView::sectionClicked, this, &TWorklistBrowserForm::SortBy);
    connect(vstWorklist, &QTreeView::doubleClicked, this, &TWorklistBrowserForm::btnOKClick);
    // Must follow setModel, which creates the selection model. A change of the current row enables
    // OK; Tell covers the cases in which no signal comes.
    connect(vstWorklist->selectionModel(), &QItemSelectionModel::currentRowChanged, this,
            [this](const QModelIndex& row) { btnOK->setEnabled(row.isValid()); });
}

void TWorklistBrowserForm::UpdateLanguage() {
    TNyCustomForm::UpdateLanguage();
    // The lines are in the order of the Text enum, and the captions below must be in the order of
    // the model's columns.
    Localize = LocalizeLines(
        objectName(), "Localize",
        {"The worklist is being searched...", "No orders were found.", "The worklist could not be searched.",
         "No worklist server is set up in the DICOM configuration."});
    m_model->SetHeaders(
        LocalizeLines(objectName(), "Columns",
                      {"Modality", "Patient ID", "Patient Name", "Date of Birth", "Sex", "Study Date",
                       "Accession No.", "Study UID", "Study Description", "Time"}));
}

void TWorklistBrowserForm::showEvent(QShowEvent* event) {
    // A spontaneous event comes from the window system, for example when a minimized window is
    // restored. The list and the entries must then stay as they are.
    if (!event->spontaneous()) {
        PlaceColumns();
        m_selected.Clear();
        m_model->SetRows({});
        Tell({});
        for (QLineEdit* edit : {edPatientName, edPatientID, edAccessionNo}) edit->clear();
        for (TDateField* date : {m_dtFrom, m_dtTo}) date->FollowToday();
        // Modality and the two date boxes survive from the previous use, while name, ID and
        // accession number were cleared above. If one of the former still limits the search, the
        // results are fetched without a click.
        if (!cbModality->currentText().isEmpty() || chkFrom->isChecked() || chkTo->isChecked())
            btnSearchClick();
        btnToday->setFocus();
    }
    TNyCustomForm::showEvent(event);
}

void TWorklistBrowserForm::done(int result) {
    // Both accept and reject end here. The cursor is reset as well, because the window is reused
    // and must not open again with the busy cursor of a search that was cut short.
    m_search.Cancel();
    unsetCursor();
    // Must come before WriteIni, so that the settings hold the current columns when they are
    // written.
    KeepColumns();
    TConfig::GetInstance()->WriteIni();
    TNyCustomForm::done(result);
}

void TWorklistBrowserForm::PlaceColumns() {
    const TWorklistTreeSettings* settings = GetInfo()->GetWorklistTreeSettings();
    QHeaderView* header = vstWorklist->header();
    // Fills the positions from left to right. Each move takes a column from further right, so
    // those already placed stay put. With saved positions 2, 0, 1 for columns 0, 1, 2, column 1
    // moves to the front, column 2 follows it and column 0 ends up last.
    for (int position = 0; position < header->count(); ++position)
        for (int column = 0; column < header->count(); ++column)
            if (settings->ColumnPositions[size_t(column)] == position)
                header->moveSection(header->visualIndex(column), position);
    // A saved width never makes a column narrower than its header needs.
    for (int column = 0; column < header->count(); ++column)
        header->resizeSection(
            column, std::max(settings->ColumnWidths[size_t(column)], header->sectionSizeHint(column)));
    header->setSectionResizeMode(WorklistModel::Description, QHeaderView::Stretch);
    // The description gets the width that the other columns leave. When that is too little, the column of the
    // UID becomes narrower, since nobody reads a UID to its end.
    constexpr int readable = 150;
    const int missing = readable - header->sectionSize(WorklistModel::Description);
    // With a description of 90 pixels, 60 are missing and a UID column of 300 shrinks to 240, but
    // not below the width of its header. The stretched description then gains what the UID gives
    // up.
    if (missing > 0)
        header->resizeSection(WorklistModel::StudyUID,
                              std::max(header->sectionSize(WorklistModel::StudyUID) - missing,
                                       header->sectionSizeHint(WorklistModel::StudyUID)));
}

void TWorklistBrowserForm::KeepColumns() {
    TWorklistTreeSettings* settings = GetInfo()->GetWorklistTreeSettings();
    const QHeaderView* header = vstWorklist->header();
    for (int column = 0; column < header->count(); ++column) {
        // Stored by column and not by position, which is how PlaceColumns reads them.
        settings->ColumnPositions[size_t(column)] = header->visualIndex(column);
        settings->ColumnWidths[size_t(column)] = header->sectionSize(column);
    }
}

// Enter accepts the chosen order when the list has the focus. In the search fields it starts the search.
void TWorklistBrowserForm::keyPressEvent(QKeyEvent* event) {
    const bool isEnter = event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter;
    // A focused button keeps the usual handling of Enter, so Cancel or Clear fields is pressed
    // instead of a search being started.
    if (!isEnter || qobject_cast<QPushButton*>(focusWidget()))
        TNyCustomForm::keyPressEvent(event);
    else if (focusWidget() == vstWorklist)
        btnOKClick();
    else
        btnSearchClick();
}

// Fields left empty stay empty in the filter, which in a DICOM query means no restriction. The
// station name comes from the settings and is part of every search.
TWorklistItem TWorklistBrowserForm::MakeFilter() const {
    TWorklistItem filter;
    filter.SPPStationName = GetInfo()->GetDicomSettings()->Worklist.StationName;
    // Turns the typed name into the DICOM form with a wildcard at its end: \"Miller, Anna\"
    // becomes \"Miller^Anna*\". A comma with a space is replaced first, so that no space remains
    // after the caret; a bare comma follows.
    if (!edPatientName->text().isEmpty())
        filter.PatName = edPatientName->text().replace(", ", "^").trimmed().replace(",", "^").trimmed() + "*";
    filter.SPPModality = cbModality->currentText();
    filter.PatID = edPatientID->text().trimmed();
    filter.AccNo = edAccessionNo->text().trimmed();
    const QString from = chkFrom->isChecked() ? DateToDicomDate(m_dtFrom->Date()) : QString();
    const QString to = chkTo->isChecked() ? DateToDicomDate(m_dtTo->Date()) : QString();
    // A DICOM date range may be open at one end: only From gives \"20240301-\", only To gives
    // \"-20240331\". With neither box ticked, no date is sent.
    if (!from.isEmpty() || !to.isEmpty()) filter.SPPStartDate = from + "-" + to;
    return filter;
}

void TWorklistBrowserForm::btnSearchClick() {
    const TWorklistSettings& worklist = GetInfo()->GetDicomSettings()->Worklist;
    bool isNumber = false;
    worklist.Port.toInt(&isNumber);
    // A port that is empty or not a number counts as no server being set up.
    if (!isNumber) {
        Tell(Localize[NoServer]);
        return;
    }
    // Ends the previous search before the list is emptied, so that there is one search at a time.
    // The cursor is reset too, since the check of the dates may return before a new search begins.
    m_search.Cancel();
    unsetCursor();
    m_model->SetRows({});
    // The first date field with something missing ends the attempt, and its own text is shown in
    // place of the results.
    for (const TDateField* date : {m_dtFrom, m_dtTo})
        if (const QString text = date->WhatIsMissing(); !text.isEmpty()) return Tell(text);
    Tell(Localize[Searching]);
    if (ProfilingIsOn())
        GetLogger()->Log(LOG_BASIC,
                         "PROFILING > Worklist search starts for patient name: " + edPatientName->text());
    setCursor(Qt::BusyCursor);

    const auto client = std::make_shared<TDCMNetClass>();
    client->IP = worklist.IP;
    client->Port = worklist.Port;
    client->SetLocalAET(GetInfo()->GetServerSettings()->AETitle);
    client->SetRemoteAET(worklist.AETitle);
    client->ServerAlias = worklist.AETitle;
    client->SetDefaultCharacterSet(worklist.CharacterSet);
    // Shared by both functions below, since this method returns before they are done: the first
    // fills the list, the second hands it to SearchEnded.
    const auto rows = std::make_shared<TArrStudyInfo>();
    // MakeFilter runs here, as the function object is built. The request therefore holds a copy of
    // the entries, and later typing does not affect it.
    m_search.Start(
        client, [filter = MakeFilter(), rows](TDCMNetClass& net) { net.FindWorklist(filter, *rows); },
        [this, rows](TDCMNetClass& net) { SearchEnded(net, *rows); });
}

void TWorklistBrowserForm::SearchEnded(const TDCMNetClass& client, const TArrStudyInfo& rows) {
    unsetCursor();
    if (TDCMNetClass::History) TDCMNetClass::History->LogDCMNetClassHistory(client);
    // Rows that arrived before a failure are shown as well. This must precede the test for
    // success, because ShowResults writes its own note, which the failure text then replaces if
    // the list is empty.
    ShowResults(rows);
    if (ProfilingIsOn()) GetLogger()->Log(LOG_BASIC, "PROFILING > Worklist search ended");
    if (client.Success()) return;
    if (rows.isEmpty()) Tell(Localize[SearchFailed]);
    if (client.LastStatusFindSCUStudy() == 1) {
        const QString text = TNyLocalize::Localize(
            "20",
            "The search request was cancelled because the set filter(s) could not be processed "
            "properly.%sPossible reason: The entered filter criteria does not match the specific character "
            "set specified for this DICOM node.");
        // The translated text has \"%s\" where the paragraph break belongs.
        ShowMessage(
            this,
            {.text = QString(text).replace("%s", "\n\n"), .type = QMessageBox::Warning, .topMost = true});
    } else {
        ShowMessage(this, {.text = Localize[SearchFailed],
                           .details = client.NodeDescription() + "\n" + LocalizedReason(client.LastError()),
                           .type = QMessageBox::Critical});
    }
}

const TArrStudyInfo& TWorklistBrowserForm::WorklistResults() const {
    return m_model->Rows();
}

void TWorklistBrowserForm::ShowResults(const TArrStudyInfo& rows) {
    // Hands over the UIDs of the orders accepted so far, before the rows that are to be shown with
    // them.
    m_model->SetAccepted(m_accepted);
    m_model->SetRows(rows);
    // New rows are not sorted by a column yet. With -1 the arrow disappears, and the first click
    // on any sortable column sorts upwards.
    m_sortColumn = -1;
    ShowSorting();
    Tell(rows.isEmpty() ? Localize[NothingFound] : QString());
}

// An empty text hides the note.
void TWorklistBrowserForm::Tell(const QString& text) {
    m_note->setText(text);
    m_note->setVisible(!text.isEmpty());
    // A model reset clears the current row without currentRowChanged, so the state of OK is worked
    // out again here.
    btnOK->setEnabled(vstWorklist->currentIndex().isValid());
}

void TWorklistBrowserForm::SortBy(int column) {
    if (WorklistModel::CanSortBy(column)) {
        // A second click on the same column turns the order, a third turns it back. Another column
        // starts ascending.
        const bool isTurned = column == m_sortColumn && m_sortOrder == Qt::AscendingOrder;
        m_sortOrder = isTurned ? Qt::DescendingOrder : Qt::AscendingOrder;
        m_sortColumn = column;
        m_model->sort(column, m_sortOrder);
    }
    // Also needed when the column does not sort: the click has moved the arrow, and this puts it
    // back to the column in force.
    ShowSorting();
}

// Sets the arrow in the header, which Qt changes at every click, also for columns that do not sort.
void TWorklistBrowserForm::ShowSorting() {
    vstWorklist->header()->setSortIndicatorShown(m_sortColumn >= 0);
    vstWorklist->header()->setSortIndicator(m_sortColumn, m_sortOrder);
}

void TWorklistBrowserForm::btnOKClick() {
    const QModelIndex row = vstWorklist->currentIndex();
    // A double click and Enter in the list come here as well, so there may be no current row even
    // though OK is disabled then.
    if (!row.isValid()) return;
    // The view's row serves directly as an index because no proxy model lies between them. It
    // holds only while the model keeps Rows in the displayed order, also after sorting.
    m_selected = m_model->Rows()[row.row()];
    if (!m_selected.StudyInstanceUID.isEmpty()) m_accepted << m_selected.StudyInstanceUID;
    accept();
}

void TWorklistBrowserForm::btnTodayClick() {
    for (QCheckBox* box : {chkFrom, chkTo}) box->setChecked(true);
    for (TDateField* date : {m_dtFrom, m_dtTo}) date->SetDate(QDate::currentDate());
    btnSearchClick();
}

// Resets the search fields only. The results stay, no search starts, and the dates keep their
// values behind the unticked boxes.
void TWorklistBrowserForm::btnClearClick() {
    for (QLineEdit* edit : {edPatientName, edPatientID, edAccessionNo}) edit->clear();
    cbModality->setEditText({});
    for (QCheckBox* box : {chkFrom, chkTo}) box->setChecked(false);
}

void TWorklistBrowserForm::FillModalities() {
    // Clearing and refilling the box changes the text in its field, so the entry is kept and put
    // back. In the constructor it is empty, which leaves the search without a modality instead of
    // with the first entry.
    const QString present = cbModality->currentText();
    cbModality->clear();
    cbModality->addItems(m_modalities.Names());
    cbModality->setEditText(present);
}

void TWorklistBrowserForm::btnAddModalityClick() {
    // The list is only refilled when Add reports success.
    if (m_modalities.Add(cbModality->currentText())) FillModalities();
}

void TWorklistBrowserForm::btnRemoveModalityClick() {
    m_modalities.Remove(cbModality->currentText());
    FillModalities();
    // FillModalities has put the removed name back into the field. Choosing the first entry
    // replaces it.
    cbModality->setCurrentIndex(0);
}
