/*
 * Shows one row for each patient found in a list of studies, and reports by signal which patient
 * is chosen or to be searched for. The model keeps the first study it meets of each patient,
 * together with a sort key for the current column. The list has to stay ordered by these keys,
 * because RowOf and AddPatientOf find their place by binary search. The table keeps the choice and
 * the scroll position by patient and not by row number, as rows shift when studies come and go.
 */
#include "browser/studies/PatientTable.h"

#include <QMouseEvent>
#include <QScrollBar>
#include <QSet>
#include <algorithm>

#include "browser/studies/StudyColumns.h"
#include "browser/studies/StudySort.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "core/Texts.h"
#include "dicom/PersonNames.h"
#include "ui/Lists.h"

namespace {

// A key for sets of patients, which points to a study and copies no texts.
struct Identity {
    // Not owned: the study must live as long as the set.
    const TStudyInfo* study;

    bool operator==(const Identity& other) const {
        return PatientTableModel::HaveOneRow(*study, *other.study);
    }
    // Folds case because operator== ignores it: "DOE" and "doe" must get the same hash, or the set
    // would keep both. ID and name run together without a mark between them; "AB" + "C" and "A" +
    // "BC" collide, which operator== then sorts out.
    friend size_t qHash(const Identity& patient, size_t seed) {
        for (const QString* text : {&patient.study->PatientID, &patient.study->PatientName})
            for (const QChar letter : *text) seed = seed * 31 + letter.toCaseFolded().unicode();
        return seed;
    }
};

}  // namespace

// The birth date and sex do not count, so studies that differ in them share a row. The same ID
// with another name makes a second row.
bool PatientTableModel::HaveOneRow(const TStudyInfo& a, const TStudyInfo& b) {
    return a.PatientID.compare(b.PatientID, Qt::CaseInsensitive) == 0 &&
           a.PatientName.compare(b.PatientName, Qt::CaseInsensitive) == 0;
}

void PatientTableModel::SetStudies(const SharedStudies& studies) {
    beginResetModel();
    FPatientList.clear();
    QSet<Identity> known;
    known.reserve(studies.size());
    for (const SharedStudy& study : studies) {
        if (study->StudyInstanceUID.isEmpty()) continue;
        // The size tells whether the patient was new, since insert does not say so.
        const qsizetype before = known.size();
        known.insert({&*study});
        if (known.size() > before) FPatientList.push_back({study, {}});
    }
    Arrange();
    endResetModel();
}

void PatientTableModel::SetCaptions(const QStringList& captions) {
    m_captions = captions;
    emit headerDataChanged(Qt::Horizontal, 0, ColumnCount - 1);
}

// Carries only the data of the patient; the fields of the study stay at their defaults. The row
// must exist, as it is not checked.
TStudyInfo PatientTableModel::At(int row) const {
    const TStudyInfo& study = *FPatientList[size_t(row)].study;
    TStudyInfo patient;
    patient.PatientName = study.PatientName;
    patient.PatientID = study.PatientID;
    patient.PatientBD = study.PatientBD;
    patient.PatientSex = study.PatientSex.trimmed();
    return patient;
}

// False for equal keys in both directions, as sorting and the binary searches require.
bool PatientTableModel::GoesBefore(const SortKey& a, const SortKey& b) const {
    return m_descending ? a > b : a < b;
}

// Narrows the list to the rows with an equal key, then compares ID and name there, since different
// patients can share a key. With the keys a, b, b, c and a search for b, only rows 1 and 2 are
// compared. Returns -1 when the patient is not listed.
int PatientTableModel::RowOf(const TStudyInfo& study) const {
    auto first = FPatientList.begin(), last = FPatientList.end();
    // Sorting by birth date does not help to find a patient, since some of his studies may lack it.
    if (m_column != BirthDate) {
        StudySortKeys keys(colPatientName);
        const SortKey key = KeyOf(study, keys);
        first = std::partition_point(first, last,
                                     [&](const Patient& patient) { return GoesBefore(patient.key, key); });
        last = std::partition_point(first, last,
                                    [&](const Patient& patient) { return !GoesBefore(key, patient.key); });
    }
    const auto place =
        std::find_if(first, last, [&](const Patient& patient) { return HaveOneRow(*patient.study, study); });
    return place == last ? -1 : int(place - FPatientList.begin());
}

void PatientTableModel::AddPatientOf(const SharedStudy& study) {
    if (study->StudyInstanceUID.isEmpty() || RowOf(study) >= 0) return;
    StudySortKeys keys(colPatientName);
    Patient patient{study, KeyOf(study, keys)};
    // The place is behind all equal keys, where the stable sort would put a newcomer too: a new b
    // among a, b, b, c becomes row 3.
    const auto place =
        std::partition_point(FPatientList.begin(), FPatientList.end(),
                             [&](const Patient& other) { return !GoesBefore(patient.key, other.key); });
    const int row = int(place - FPatientList.begin());
    beginInsertRows({}, row, row);
    FPatientList.insert(place, std::move(patient));
    endInsertRows();
}

// Any study of the patient finds the row, not just the stored one. The model does not know whether
// he has other studies left, so the caller has to decide that.
void PatientTableModel::RemovePatientOf(const TStudyInfo& study) {
    const int row = RowOf(study);
    if (row < 0) return;
    beginRemoveRows({}, row, row);
    FPatientList.erase(FPatientList.begin() + row);
    endRemoveRows();
}

// A column without a case gives equal keys to all patients, and the stable sort then leaves the
// order as it is.
SortKey PatientTableModel::KeyOf(const TStudyInfo& study, StudySortKeys& keys) const {
    switch (m_column) {
        case Name:
            return PlainLetters(study.PatientName);
        case ID:
            return PlainLetters(study.PatientID);
        case BirthDate:
            return keys.DateKey(study.PatientBD);
        default:
            return {};
    }
}

// Makes all keys anew, since they depend on m_column. Call it after each change of the column or
// the direction.
void PatientTableModel::Arrange() {
    StudySortKeys keys(colPatientName);
    for (Patient& patient : FPatientList) patient.key = KeyOf(patient.study, keys);
    std::stable_sort(FPatientList.begin(), FPatientList.end(),
                     [this](const Patient& a, const Patient& b) { return GoesBefore(a.key, b.key); });
}

void PatientTableModel::sort(int column, Qt::SortOrder order) {
    emit layoutAboutToBeChanged({}, VerticalSortHint);
    const QModelIndexList marks = persistentIndexList();
    SharedStudies marked;
    // Keeps the studies themselves, because the row numbers mean other patients after Arrange.
    // RowOf can look them up only then, when the keys and the order fit the new column.
    for (const QModelIndex& mark : marks) marked << FPatientList[size_t(mark.row())].study;
    m_column = column;
    m_descending = order == Qt::DescendingOrder;
    Arrange();
    // The selection stays with its patient.
    for (qsizetype i = 0; i < marks.size(); ++i)
        changePersistentIndex(marks[i], index(RowOf(marked[i]), marks[i].column()));
    emit layoutChanged({}, VerticalSortHint);
}

int PatientTableModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(FPatientList.size());
}

QVariant PatientTableModel::data(const QModelIndex& index, int role) const {
    if (role != Qt::DisplayRole || !index.isValid()) return {};
    const TStudyInfo& patient = *FPatientList[size_t(index.row())].study;
    // The order must match the column numbers, as the column is the index.
    const QString texts[] = {ShownName(patient.PatientName), patient.PatientID, patient.PatientBD};
    return texts[index.column()];
}

QVariant PatientTableModel::headerData(int section, Qt::Orientation orientation, int role) const {
    return orientation == Qt::Horizontal && role == Qt::DisplayRole ? m_captions.value(section) : QVariant();
}

PatientTable::PatientTable(PatientTableModel* model, QWidget* parent) : SteadyTree(parent), m_model(model) {
    setModel(model);
    setItemDelegate(new StudyTableDelegate(this));
    setRootIsDecorated(false);
    setAllColumnsShowFocus(true);
    SetUpTree(this);
    // No column is marked as sorted until RestoreColumns sets one.
    header()->setSortIndicator(-1, Qt::AscendingOrder);
    // Connected after setModel, so the tree has handled the new rows before RowsMoved runs.
    connect(model, &QAbstractItemModel::rowsInserted, this,
            [this](const QModelIndex&, int first, int last) { RowsMoved(first, last - first + 1); });
    // Gives the number of rows as a negative: for rows 2 to 4 it is 2 - 4 - 1 = -3.
    connect(model, &QAbstractItemModel::rowsRemoved, this,
            [this](const QModelIndex&, int first, int last) { RowsMoved(first, first - last - 1); });
}

// Keeps the rows in view where they are when others come or go above them.
void PatientTable::RowsMoved(int first, int by) {
    const int top = verticalScrollBar()->value();
    if (first >= top) return;
    // Brings the range of the scroll bar up to date first; the old range could cut off the new
    // value. With row 10 on top and three rows removed above it, the value becomes 7.
    executeDelayedItemsLayout();
    verticalScrollBar()->setValue(top + by);
}

// Clears the selection before its row is removed, since Qt would select the next patient, whose studies
// nobody asked for.
void PatientTable::rowsAboutToBeRemoved(const QModelIndex& parent, int first, int last) {
    // Without a current patient the row is -1, which lies before any removed row.
    if (const int chosen = currentIndex().row(); chosen >= first && chosen <= last) {
        setCurrentIndex({});
        emit AllChosen();
    }
    QTreeView::rowsAboutToBeRemoved(parent, first, last);
}

// The reset of the model drops the current row and would lose the position, so both are noted as
// patients before and looked up after. PatientChosen is not emitted for a patient who stays;
// AllChosen is when he is gone.
void PatientTable::RefreshStudies(const SharedStudies& studies) {
    // Gives nothing for row -1 or an empty list, which At could not handle.
    const auto patientAt = [this](int row) {
        return row >= 0 && row < m_model->rowCount() ? std::optional(m_model->At(row)) : std::nullopt;
    };
    const auto rowOf = [this](const std::optional<TStudyInfo>& patient) {
        return patient ? m_model->RowOf(*patient) : -1;
    };
    const int top = verticalScrollBar()->value();
    const auto chosen = patientAt(currentIndex().row()), first = patientAt(top);
    m_model->SetStudies(studies);
    setCurrentIndex(m_model->index(rowOf(chosen), 0));
    if (chosen && !currentIndex().isValid()) emit AllChosen();
    executeDelayedItemsLayout();
    // A list that stood at its top stays there, so patients who now come first are seen. If the
    // former top patient is gone, -1 is limited to the start of the scroll bar.
    verticalScrollBar()->setValue(top > 0 ? rowOf(first) : 0);
}

void PatientTable::ApplySettings() {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    ApplyVirtualTreeLayout(this, info->GetColorSettings());
    const TLocalSettings* sizes = info->GetLocalSettings();
    if (sizes) SetListFonts(this, *sizes);
}

// The last column counts with its caption only, not its present width. If the columns before it
// take 230 pixels, the caption 70 and the scroll bar 15, the result is 315.
int PatientTable::NeededWidth() const {
    const int last = header()->logicalIndex(header()->count() - 1);  // it gets the remaining width
    return header()->sectionPosition(last) + CaptionWidth(header(), last) +
           verticalScrollBar()->sizeHint().width();
}

void PatientTable::RestoreColumns(const TPatientTableSettings& settings) {
    RestoreHeader(header(), settings);
    setSortingEnabled(true);
    // SortOrder holds the column and SortDirection the direction, where any value but zero means
    // descending.
    sortByColumn(settings.SortOrder, settings.SortDirection ? Qt::DescendingOrder : Qt::AscendingOrder);
}

void PatientTable::KeepColumns(TPatientTableSettings& settings) const {
    KeepHeader(header(), settings);
}

void PatientTable::Choose(const QModelIndex& row) {
    if (row.isValid())
        emit PatientChosen(m_model->At(row.row()));
    else
        emit AllChosen();
}

// Each press reports a choice, even on the patient who is current already. A press below the rows
// clears the choice and asks for all patients.
void PatientTable::mousePressEvent(QMouseEvent* event) {
    QTreeView::mousePressEvent(event);
    const QModelIndex row = indexAt(event->position().toPoint());
    if (!row.isValid()) setCurrentIndex({});
    Choose(row);
}

void PatientTable::mouseDoubleClickEvent(QMouseEvent* event) {
    const QModelIndex row = indexAt(event->position().toPoint());
    if (!row.isValid()) return;
    setCurrentIndex(row);  // the first press can have been on the row beside it
    emit SearchWanted(m_model->At(row.row()));
}

void PatientTable::keyPressEvent(QKeyEvent* event) {
    // Noted before the tree handles the key, so that a choice is reported only when the key has
    // moved the current row.
    const QModelIndex before = currentIndex();
    if (event->key() == Qt::Key_Escape) {
        setCurrentIndex({});
        clearSelection();
        emit AllChosen();
    } else if (before.isValid() && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)) {
        emit SearchWanted(m_model->At(before.row()));
    } else {
        QTreeView::keyPressEvent(event);
        if (currentIndex() != before) Choose(currentIndex());
    }
}
