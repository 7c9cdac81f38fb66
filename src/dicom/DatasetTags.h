#pragma once

#include <QString>

#include "core/Tags.h"

class IDcmDataset;
class TLocalSettings;

/// Text elements of a toolkit dataset, at its top level.

/// False when the element is absent; `value` then stays as it was. Bytes that do not belong to the dataset's
/// character set are read as if it named none.
bool GetTagString(IDcmDataset& dataset, TTagArray tag, QString& value);
/// Replaces the element; the text is encoded in the dataset's character set.
bool SetTagString(IDcmDataset& dataset, TTagArray tag, const QString& value);
bool SetTagString(IDcmDataset& dataset, TTag tag, const QString& value);
/// Replaces the element; the text is encoded in Windows-1252, whatever the dataset says.
bool SetTagAnsiString(IDcmDataset& dataset, TTagArray tag, const QString& value);

/// The character set in which this workstation writes an object made from the dataset. Null counts as a
/// dataset that names no character set.
QString GetCharSetAccordingToBehavior(const TLocalSettings& settings, IDcmDataset* dataset);

class TDCMCharacterSet {
public:
    /// Replaces a character set that the suite cannot read, or a missing one, by the default, which is
    /// "ISO_IR 100" when it is empty.
    static void VerifyCharacterSet(IDcmDataset& dataset, const QString& defaultCharacterSet);
};
