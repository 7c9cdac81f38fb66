#pragma once

class QComboBox;
class QLineEdit;

/// What may be typed or pasted into a field that holds a DICOM value. Texts set by code stay as they are,
/// also when a person could not type them.
enum class TInputKind {
    DicomText,    ///< characters 32 to 126 without "\", and typographic quotes
    Text,         ///< everything but "\" and control characters
    LongString,   ///< the same, 64 characters at most
    ShortString,  ///< the same, 16 characters at most
    AETitle,      ///< letters, digits, blank and "_", 16 at most; typed letters become capitals
    Modalities,   ///< letters, digits, blank, "_", and "\" between two codes; typed letters become capitals
    Port          ///< 1 to 65535
};

void FilterInput(QLineEdit* edit, TInputKind kind);
/// The box must be editable.
void FilterInput(QComboBox* box, TInputKind kind);

/// Pasted texts lose what the field's validator refuses ("PACS" with a line break copied along), instead of
/// being refused whole. For fields that already have their validator.
void PasteWhatFits(QLineEdit* edit);
