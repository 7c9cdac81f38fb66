#include "browser/studies/StudySort.h"

#include <algorithm>
#include <numeric>

#include "browser/studies/StudyColumns.h"
#include "dicom/DicomDates.h"

bool PassesStatusFilter(const TStudyInfo& study, StatusFilter filter) {
    switch (filter) {
        case StatusFilter::Unread:
            return !study.Read;
        case StatusFilter::Read:
            return study.Read;
        case StatusFilter::Locked:
            return study.Locked;
        case StatusFilter::Local:
            return study.Local;
        case StatusFilter::All:
            break;
    }
    return true;
}

QString UpperAToZ(QString text) {
    for (QChar& character : text)
        if (character >= 'a' && character <= 'z') character = QChar(character.unicode() - 'a' + 'A');
    return text;
}

QString StudySortKeys::DateKey(const QString& date) {
    const auto known = m_dates.constFind(date);
    if (known != m_dates.cend()) return *known;
    QDate read;
    const QString key = TryDicomDateToDate(date, read) ? DateToDicomDate(read) : QString();
    m_dates.insert(date, key);
    return key;
}

QString StudySortKeys::Key(const TStudyInfo& study) {
    switch (m_column) {
        case colModality:
            return UpperAToZ(study.Modalities);
        case colPatientName:
            return UpperAToZ(study.PatientName);
        case colPatientID:
            return UpperAToZ(study.PatientID);
        case colBirthDate:
            return DateKey(study.PatientBD);
        case colStudyDate:
            return DateKey(study.StudyDate) + '-' + study.StudyTime;
        case colPhysician:
            return UpperAToZ(study.PhysiciansName);
        case colDescription:
            return UpperAToZ(study.StudyDescription);
        case colAccession:
            return UpperAToZ(study.AccessionNumber);
        case colTime:
            return study.StudyTime;
        case colSex:
            return UpperAToZ(study.PatientSex);
        case colRegistration:
            return DateKey(study.RegistrationDate);
        case colInstitution:
            return study.InstitutionName;
        case colImages:
            return QString::number(study.NumberOfFiles.toInt()).rightJustified(10, '0');
        default:
            return {};
    }
}

void SortStudies(TArrStudyInfo& studies, int column, bool descending) {
    if (column < 0) return;
    StudySortKeys keys(column);
    std::vector<std::pair<QString, qsizetype>> order;
    order.reserve(size_t(studies.size()));
    for (qsizetype i = 0; i < studies.size(); ++i) order.emplace_back(keys.Key(studies[i]), i);
    std::stable_sort(order.begin(), order.end(),
                     [](const auto& a, const auto& b) { return a.first < b.first; });
    if (descending) std::reverse(order.begin(), order.end());
    TArrStudyInfo sorted;
    sorted.reserve(studies.size());
    for (const auto& [key, index] : order) sorted.append(std::move(studies[index]));
    studies = std::move(sorted);
}
