#include "browser/studies/PatientTable.h"

#include <QMouseEvent>
#include <algorithm>

#include "browser/studies/StudyColumns.h"
#include "browser/studies/StudySort.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "ui/Lists.h"

namespace {
bool isPatientOf(const TStudyInfo& patient, const TStudyInfo& study) {
    return patient.PatientID == study.PatientID && patient.PatientName == study.PatientName;
}
constexpr int studyColumns[] = {colPatientName, colPatientID, colBirthDate};
}  // namespace

void PatientTableModel::SetStudies(const TArrStudyInfo& studies) {
    beginResetModel();
    FPatientList.clear();
    TStudyInfoHelper::FilterPatientLevel(studies, FPatientList);
    Arrange();
    endResetModel();
}

void PatientTableModel::SetCaptions(const QStringList& captions) {
    m_captions = captions;
    emit headerDataChanged(Qt::Horizontal, 0, ColumnCount - 1);
}

int PatientTableModel::RowOf(const TStudyInfo& study) const {
    const auto place = std::find_if(FPatientList.begin(), FPatientList.end(),
                                    [&](const TStudyInfo& patient) { return isPatientOf(patient, study); });
    return place == FPatientList.end() ? -1 : int(place - FPatientList.begin());
}

void PatientTableModel::AddPatientOf(const TStudyInfo& study) {
    if (RowOf(study) >= 0) return;
    TArrStudyInfo patient;
    TStudyInfoHelper::FilterPatientLevel({study}, patient);
    if (patient.isEmpty()) return;
    int row = int(FPatientList.size());
    if (m_column >= 0) {
        StudySortKeys keys(studyColumns[m_column]);
        const QString own = keys.Key(patient.first());
        const auto place =
            std::partition_point(FPatientList.begin(), FPatientList.end(), [&](const TStudyInfo& other) {
                return m_descending ? keys.Key(other) > own : keys.Key(other) <= own;
            });
        row = int(place - FPatientList.begin());
    }
    beginInsertRows({}, row, row);
    FPatientList.insert(row, patient.first());
    endInsertRows();
}

void PatientTableModel::RemovePatientOf(const TStudyInfo& study) {
    const int row = RowOf(study);
    if (row < 0) return;
    beginRemoveRows({}, row, row);
    FPatientList.removeAt(row);
    endRemoveRows();
}

void PatientTableModel::Arrange() {
    SortStudies(FPatientList, m_column < 0 ? -1 : studyColumns[m_column], m_descending);
}

void PatientTableModel::sort(int column, Qt::SortOrder order) {
    beginResetModel();
    m_column = column;
    m_descending = order == Qt::DescendingOrder;
    Arrange();
    endResetModel();
}

int PatientTableModel::rowCount(const QModelIndex& parent) const {
    return parent.isValid() ? 0 : int(FPatientList.size());
}

QVariant PatientTableModel::data(const QModelIndex& index, int role) const {
    if (role != Qt::DisplayRole || !index.isValid()) return {};
    const TStudyInfo& patient = FPatientList[index.row()];
    const QString texts[] = {patient.PatientName, patient.PatientID, patient.PatientBD};
    return texts[index.column()];
}

QVariant PatientTableModel::headerData(int section, Qt::Orientation orientation, int role) const {
    return orientation == Qt::Horizontal && role == Qt::DisplayRole ? m_captions.value(section) : QVariant();
}

PatientTable::PatientTable(PatientTableModel* model, QWidget* parent) : QTreeView(parent), m_model(model) {
    setModel(model);
    setItemDelegate(new StudyTableDelegate(this));
    setRootIsDecorated(false);
    setAllColumnsShowFocus(true);
    SetUpTree(this);
    header()->setSortIndicator(-1, Qt::AscendingOrder);
}

void PatientTable::ApplySettings() {
    const TNyInfo* info = TConfig::GetInstance()->GetInfo();
    ApplyVirtualTreeLayout(this, info->GetColorSettings());
    const TLocalSettings* sizes = info->GetLocalSettings();
    if (sizes) SetListFonts(this, *sizes);
}

int PatientTable::NeededWidth() const {
    constexpr int margins = 24;
    const int last = header()->count() - 1;  // it takes what is left
    const QString caption = m_model->headerData(last, Qt::Horizontal, Qt::DisplayRole).toString();
    return header()->sectionPosition(last) + QFontMetrics(header()->font()).horizontalAdvance(caption) +
           margins;
}

void PatientTable::RestoreColumns(const TPatientTableSettings& settings) {
    RestoreHeader(header(), settings);
    setSortingEnabled(true);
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

void PatientTable::mousePressEvent(QMouseEvent* event) {
    QTreeView::mousePressEvent(event);
    const QModelIndex row = indexAt(event->position().toPoint());
    if (!row.isValid()) setCurrentIndex({});
    if (event->button() == Qt::LeftButton) Choose(row);
}

void PatientTable::mouseDoubleClickEvent(QMouseEvent* event) {
    const QModelIndex row = indexAt(event->position().toPoint());
    if (row.isValid()) emit SearchWanted(m_model->At(row.row()));
}

void PatientTable::keyPressEvent(QKeyEvent* event) {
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
