#pragma once

#include <QHash>
#include <QSet>
#include <QStringList>
#include <optional>

#include "core/Error.h"
#include "core/Tags.h"
#include "dicom/Anonymizer.h"

class IDcmDataset;
class TdcmHdrObj;

/// An element's new value, in DICOM's form, and its name for people.
struct ModifiedElement {
    TTagArray tag;
    QString label, text;
    QString series = {};  ///< the only series of the order that gets this value; empty: all of them
};

/// The changes to the objects of a study, or of some of its series.
struct ModificationOrder {
    QString studyUid, newStudyUid;  ///< equal when the study keeps its UID
    QSet<QString> series;           ///< the series that are changed; empty: all
    /// Changes only these files, and nothing that comes later; empty: all files of these series.
    QStringList files = {};
    QList<ModifiedElement> elements;
    std::optional<Anonymizer> anonymizer = {};  ///< applied before the elements
    bool keepDocuments = false;                 ///< documents stay, though they can name the patient
    QSet<QString> deleted = {};                 ///< files of objects that are deleted instead
    QString characterSet;             ///< all texts are brought into it; empty: each object keeps its own
    bool acceptLostTexts = false;     ///< the user goes on with letters that a character set lacks
    bool keepImageSides = false;      ///< a new side is that of the series only
    QHash<QString, QString> newUids;  ///< the new UIDs of series and objects, by the old ones
    bool makeNewUids = false;         ///< series and objects get new UIDs; ModificationRun fills newUids
};

/// A text that cannot be stored as it is.
class LostText : public Error {
public:
    explicit LostText(const ModifiedElement& element = {})
        : Error("A text does not fit the character set"), element(element) {}
    /// The element whose new text cannot be stored. Empty when it is a text that the object had before.
    const ModifiedElement element;
};

/// A file that is no whole DICOM object.
class DamagedObject : public Error {
public:
    using Error::Error;
};

/// The sides that an image and its frames name themselves; that of the series is not among them.
QSet<QString> SidesOfImage(const TdcmHdrObj& object);

/// Whether a presentation state, or an item of a sequence, names at least one series and only series of the
/// order. Always true for an order that changes all series.
bool SpeaksOfOrder(const TdcmHdrObj& object, const ModificationOrder& order);

/// Writes corrected copies of DICOM files: pixels and transfer syntax stay, references between the objects of
/// the order follow new UIDs. When an object becomes another patient's, what tells of the former one is
/// deleted.
/// Any thread.
class ModifiedCopies {
public:
    /// `workspace`: the dataset to work in, for programs without the module tolvane. Its content is lost.
    explicit ModifiedCopies(const ModificationOrder& order, IDcmDataset* workspace = nullptr)
        : m_order(order), m_workspace(workspace) {}

    /// Writes the corrected copy. Throws Error, DamagedObject, or LostText unless the order accepts lost
    /// texts; the copy is then of no use. `stateName`: the new name of a presentation state's file, when it
    /// has one.
    void Write(const QString& source, const QString& copy, const QString& stateName = {}) const;
    /// Changes an object in memory as Write changes a copy. `header`: read from the object's file.
    void Change(const TdcmHdrObj& header, IDcmDataset& dataset) const;

private:
    void ConvertTexts(IDcmDataset& dataset) const;
    void PutElement(IDcmDataset& dataset, const ModifiedElement& element) const;
    QString NewUids(const QString& uids) const;
    bool HoldsOldUids(const TdcmHdrObj& item) const;
    void ReplaceUids(const TdcmHdrObj& header, IDcmDataset& dataset, bool isTopLevel) const;
    void WriteState(const QString& copy, const QString& stateName) const;

    const ModificationOrder& m_order;
    IDcmDataset* const m_workspace;
};
