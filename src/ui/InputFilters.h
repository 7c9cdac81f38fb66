#pragma once

class QComboBox;
class QLineEdit;

/// What may be typed or pasted into a field that holds a DICOM value. Texts set by code stay as they are,
/// also when a person could not type them.
enum class TInputKind {
    DicomText,    ///< characters 32 to 126 without "\", and typographic quotes
    Text,         ///< everything but "\" and control characters
    LongString,   ///< like Text, 64 characters at most
    ShortString,  ///< like Text, 16 characters at most
    AETitle,      ///< letters, digits, blank and "_", 16 at most; typed letters become capitals
    Modalities,   ///< letters, digits, blank, "_", and "\" between two codes; typed letters become capitals
    Port          ///< 1 to 65535
};

void FilterInput(QLineEdit* edit, TInputKind kind);
/// Limits the input of a box, which must be editable.
void FilterInput(QComboBox* box, TInputKind kind);

/// Removes from pasted texts the characters that the field's validator refuses, such as a line break after
/// "PACS", instead of refusing the whole text. For fields that already have their validator.
void PasteWhatFits(QLineEdit* edit);
