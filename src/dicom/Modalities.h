#pragma once

#include <QString>

/// Lists of modalities as a study row has them, joined by "\".
class TModalitySorter {
public:
    /// Sorts a list: CT, MR, the others in alphabetical order, then OT, DOC, SR and PR. Each stays once;
    /// letter case is ignored.
    static void Sort(QString& modalities);
};

/// The first modality of a list in the order of TModalitySorter; empty for an empty list.
QString SortModalityList(const QString& modalities);

/// Whether objects show a picture that makes sense alone: not presentation states, structures, plans, doses,
/// registrations, notes, raw data.
bool HoldsPictures(const QString& modality);
