/*
 * Orders and thins out lists of modalities by a fixed ranking, and tells by a list of exceptions
 * which modalities show pictures.
 */
#include "dicom/Modalities.h"

#include <algorithm>

#include "core/Texts.h"

void TModalitySorter::Sort(QString& modalities) {
    QStringList list;
    SplitToStrings(list, modalities, '\\');
    // The empty third entry holds the place of all modalities not named here, which get rank 2.
    static const QStringList order = {"CT", "MR", {}, "OT", "DOC", "SR", "PR"};
    const auto rank = [](const QString& modality) {
        const qsizetype place = order.indexOf(modality.toUpper());
        return place < 0 ? 2 : place;
    };
    // Equal modalities must become neighbours for std::unique. The stable sort keeps the first
    // spelling: "ct\MR\CT" becomes "ct\MR".
    std::stable_sort(list.begin(), list.end(), [&](const QString& a, const QString& b) {
        return rank(a) != rank(b) ? rank(a) < rank(b) : a.compare(b, Qt::CaseInsensitive) < 0;
    });
    const auto same = [](const QString& a, const QString& b) {
        return a.compare(b, Qt::CaseInsensitive) == 0;
    };
    list.erase(std::unique(list.begin(), list.end(), same), list.end());
    modalities = list.join('\\');
}

QString SortModalityList(const QString& modalities) {
    QString sorted = modalities;
    TModalitySorter::Sort(sorted);
    return sorted.section('\\', 0, 0);
}

bool HoldsPictures(const QString& modality) {
    static const QStringList without{"RTSTRUCT", "RTPLAN", "RTRECORD", "RTDOSE", "REG",
                                     "FID",      "KO",     "PR",       "RAW",    "RWV"};
    return !without.contains(modality);
}
