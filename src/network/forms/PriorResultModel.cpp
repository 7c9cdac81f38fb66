/*
 * Turns two lists of studies into one flat table in which heading rows separate the groups.
 * SetStudies rebuilds the rows through Add, which works out the flags and the muted state once for
 * each study. The texts are not stored in the rows: data composes them from the row and the
 * current Texts at each request, so a change of language needs no new rows. Headings carry no item
 * flags, which keeps them out of any selection.
 */
#include "network/forms/PriorResultModel.h"

#include <QFont>
#include <QPixmap>
#include <algorithm>

#include "database/Archive.h"
#include "dicom/DicomDates.h"
#include "dicom/Modalities.h"
#include "network/priors/PriorFunctions.h"
#include "ui/Icons.h"
#include "ui/Styles.h"
#include "ui/language/Texts.h"

namespace {

// The differences that suggest another patient. They add the person to the text and the hint, and
// turn the sign into a warning.
constexpr int mixFlags = pfOtherName | pfOtherSex | pfOtherBirthDate | pfOtherID;
// The same edge length as the icon size that PriorResultView sets, so the empty sign takes as much
// room as a real one.
constexpr int signSize = 14;

// Whether studies of these two modalities are read beside each other.
bool areComparable(const QString& a, const QString& b) {
    // Both modalities must be in the same group: CT and MR are comparable, CT and DX are not.
    static const QList<QStringList> groups{{"MR", "CT"}, {"CR", "DR", "DX", "MG"}};
    const auto holdsBoth = [&](const QStringList& group) {
        return group.contains(a, Qt::CaseInsensitive) && group.contains(b, Qt::CaseInsensitive);
    };
    // The direct comparison covers modalities that are in neither group, such as US with US.
    return a.compare(b, Qt::CaseInsensitive) == 0 || std::any_of(groups.begin(), groups.end(), holdsBoth);
}

QString personOf(const TStudyInfo& study) {
    return study.PatientName + " (" +
           QStringList{study.PatientBD, study.PatientSex, study.PatientID}.join(", ") + ')';
}

}  // namespace

void PriorResultModel::SetTexts(const Texts& texts) {
    m_texts = texts;
    emit headerDataChanged(Qt::Horizontal, 0, columnCount() - 1);
    // Without rows there is no valid last index to report. No reset is used here, so the selection
    // in a view survives the change of texts.
    if (!m_rows.isEmpty()) emit dataChanged(index(0, 0), index(rowCount() - 1, columnCount() - 1));
}

void PriorResultModel::SetStudies(const TArrStudyInfo& relevant, const TArrStudyInfo& further,
                                  const TPriorConfig& config) {
    beginResetModel();
    m_rows.clear();
    Add(relevant, true, config);
    Add(further, false, config);
    endResetModel();
}

void PriorResultModel::Add(const TArrStudyInfo& studies, bool areRelevant, const TPriorConfig& config) {
    // An empty group gets no heading either.
    if (studies.isEmpty()) return;
    m_rows.append({.isHeading = true, .isRelevant = areRelevant});
    for (const TStudyInfo& study : studies) {
        const int flags = PriorFlagsOf(study, config.QueryParams());
        // Further studies keep only the flags about the person, so they never show the hint for a
        // subsequent study. Only they can be muted, when their modality does not compare with the
        // one the search was based on.
        m_rows.append({.study = study,
                       .flags = areRelevant ? flags : flags & mixFlags,
                       .isRelevant = areRelevant,
                       .isQuiet = !areRelevant && !areComparable(SortModalityList(study.Modalities),
                                                                 config.BasedOnModality)});
    }
}

// The row counts the headings: with three relevant and two further studies, the headings are rows
// 0 and 4 and the first further study is row 5. Headings are skipped because their study is empty
// and would match an empty UID.
int PriorResultModel::RowOf(const QString& studyUid) const {
    const auto found = std::find_if(m_rows.begin(), m_rows.end(), [&](const Row& row) {
        return !row.isHeading && row.study.StudyInstanceUID == studyUid;
    });
    return found == m_rows.end() ? -1 : int(found - m_rows.begin());
}

int PriorResultModel::rowCount(const QModelIndex& parent) const {
    // The rows have no children. A tree view asks this for each row and would otherwise find the
    // whole list again below it.
    return parent.isValid() ? 0 : int(m_rows.size());
}

Qt::ItemFlags PriorResultModel::flags(const QModelIndex& index) const {
    return IsHeading(index.row()) ? Qt::NoItemFlags : QAbstractTableModel::flags(index);
}

QString PriorResultModel::Text(const Row& row, int column) const {
    // The heading's text is in column 0, which the view spans over the whole row.
    if (row.isHeading) return column > 0 ? QString() : row.isRelevant ? m_texts.relevant : m_texts.further;
    const TStudyInfo& study = row.study;
    switch (column) {
        case Modality:
            return study.Modalities;
        case Information:
            // A study that may be another patient's names the patient: a mark alone is not enough.
            return (row.flags & mixFlags ? personOf(study) + ": " : QString()) +
                   TPriorHelperFunctions::AdditionalStudyInformation(study);
        case Date:
            return study.StudyTime.isEmpty()
                       ? study.StudyDate
                       : study.StudyDate + " (" + FormatDicomTime(study.StudyTime, "HH:mm") + ")";
        case Accession:
            return study.AccessionNumber;
        default: {
            // The study may have been fetched since the search.
            const bool isLocal = study.Local || Archive::Instance().Row(study.StudyInstanceUID);
            return isLocal ? m_texts.local : m_texts.remote;
        }
    }
}

QString PriorResultModel::Hint(const Row& row) const {
    QStringList parts;
    if (row.flags & pfSubsequent) parts << m_texts.subsequent;
    if (row.flags & mixFlags) {
        // Without the ID flag, the division brings the name flag down to 1, so that name and birth
        // date give 1 + 4 = 5 and a differing ID alone gives 0. This needs the flags for name, sex
        // and birth date to be neighbouring bits in that order.
        const int differences = (row.flags & ~pfOtherID) / pfOtherName;
        parts << personOf(row.study) + '\n' + m_texts.differences.value(differences);
    }
    return ToolTipText(parts.join("\n\n"));
}

QVariant PriorResultModel::data(const QModelIndex& index, int role) const {
    if (!index.isValid()) return {};
    const Row& row = m_rows[index.row()];
    const StyleColors& colors = StyleColors::Current();
    switch (role) {
        case Qt::DisplayRole:
            return Text(row, index.column());
        case Qt::ToolTipRole:
            return index.column() == Date && row.flags ? Hint(row) : QVariant();
        case Qt::DecorationRole: {
            if (index.column() != Date || row.isHeading) return {};
            // Tested before the other flags, so a possible mix-up of patients takes precedence
            // over mere information.
            if (row.flags & mixFlags) return NyIcon("warning", colors.Warning);
            if (row.flags) return NyIcon("information");
            QPixmap nothing(signSize, signSize);  // keeps the dates aligned
            nothing.fill(Qt::transparent);
            return nothing;
        }
        case Qt::FontRole:
            if (row.isHeading) {
                QFont bold;
                bold.setBold(true);
                return bold;
            }
            return {};
        case Qt::ForegroundRole:
            if (row.isHeading || row.isQuiet) return colors.Muted;
            return {};
        default:
            return {};
    }
}

QVariant PriorResultModel::headerData(int section, Qt::Orientation orientation, int role) const {
    if (role != Qt::DisplayRole || orientation != Qt::Horizontal) return {};
    return m_texts.columns.value(section);
}
