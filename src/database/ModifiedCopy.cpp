/*
 * Writes a changed copy of a DICOM file from two readings of it: a header object that stays as it
 * was and tells what the file held, and a dataset that takes the changes. Write loads both, has
 * Change edit the dataset, saves it, and reads the copy back as a check. Change works in a fixed
 * order: former patient data goes first, then texts are converted, new values put in and UIDs
 * replaced. Presentation states of the suite get a second pass on the saved file, for their
 * private elements. Failures leave as exceptions.
 */
#include "database/ModifiedCopy.h"

#include <algorithm>

#include "core/Logger.h"
#include "core/Texts.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DICOM.h"
#include "dicom/DatasetTags.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PatientIdentity.h"
#include "dicom/Tags.h"

namespace {

const char* const source = "Modify";
constexpr int privateGroup = 0x0071;  // the group of private elements in this suite's presentation states
constexpr TTagArray stateFileName{0x0071, 0x0030};

void warn(const QString& text) {
    TLogger::getInstance()->Log(LOG_WARNING, source, text);
}

bool isUidLetter(QChar letter) {
    return letter.isDigit() || letter == '.';
}

constexpr TTagArray sides[] = {Tag::ImageLaterality, Tag::FrameLaterality};
constexpr TTagArray groupsWithSides[] = {Tag::SharedFunctionalGroupsSequence,
                                         Tag::PerFrameFunctionalGroupsSequence, Tag::FrameAnatomySequence};

// Gives the side to the elements that name it for the image or its frames.
void putSide(const TdcmHdrObj& object, IDcmDataset& dataset, const QString& side) {
    for (const TTagArray tag : sides)
        if (object.TagExists(tag)) SetTagString(dataset, tag, side);
    // Items count from 1 in the header but from 0 in the dataset, hence number - 1. The header
    // decides how many items are visited: the loop ends at the first number for which it has none.
    for (const TTagArray tag : groupsWithSides)
        for (int number = 1; const TdcmHdrObj* group = object.GetSubSequenceItem(tag, number); ++number)
            if (IDcmDataset* item = nullptr;
                dataset.FindOrCreateSequenceItem(tag.Group, tag.Element, item, number - 1))
                putSide(*group, *DatasetPtr(item), side);
}

// Adds the series that the sequences of an object name.
void addSeries(const TdcmHdrObj& object, QSet<QString>& series) {
    for (const TdcmHdrObj::Entry& entry : object.Entries()) {
        // The series to which an object itself belongs is an element outside any sequence and does
        // not count; only series named within items do.
        if (entry.tag && object.isSequenceItem() && entry.Tag() == Tag::SeriesInstanceUID)
            series << object.ReadTagValue(Tag::SeriesInstanceUID);
        for (int number = 1; entry.sequence && number <= entry.sequence->ItemsCount(); ++number)
            addSeries(*entry.sequence->GetSequenceItem(number), series);
    }
}

}  // namespace

QSet<QString> SidesOfImage(const TdcmHdrObj& object) {
    QSet<QString> found;
    for (const TTagArray tag : sides)
        if (object.TagExists(tag)) found << object.ReadTagValue(tag);
    for (const TTagArray tag : groupsWithSides)
        for (int number = 1; const TdcmHdrObj* group = object.GetSubSequenceItem(tag, number); ++number)
            found += SidesOfImage(*group);
    return found;
}

bool SpeaksOfOrder(const TdcmHdrObj& object, const ModificationOrder& order) {
    if (order.series.isEmpty()) return true;
    QSet<QString> series;
    addSeries(object, series);
    // This is a test for a subset: {A} fits an order of {A, B}, while {A, C} does not. The empty
    // set is part of every set, so an object that names no series has to be ruled out first.
    return !series.isEmpty() && order.series.contains(series);
}

void ModifiedCopies::Write(const QString& original, const QString& copy, const QString& stateName) const {
    const TdcmHdrObj header(original);
    // A workspace from the caller is used and stays the caller's. Otherwise `own` holds a new
    // dataset until the method ends.
    const DatasetPtr own(m_workspace ? nullptr : TDICOM::GetInstance()->CreateDataset());
    IDcmDataset* const dataset = m_workspace ? m_workspace : own.get();
    if (!dataset || !header.IsValid() || !dataset->LoadFile(Utf16(original)))
        throw DamagedObject("Failed to load file " + original + " (" +
                            (dataset ? QString::fromUtf16(dataset->GetLastError()) : QString()) + ")");
    Change(header, *dataset);
    if (!dataset->SaveFile(Utf16(copy), dataset->GetOriginalXfer(), 1, 3, 0, 0, 0))
        throw Error("Could not save the modified file. Message: " +
                    QString::fromUtf16(dataset->GetLastError()));
    dataset->Clear();
    // Has to follow SaveFile, since it edits the file at `copy` and not the dataset.
    if (PresentationStateFiles::isOwn(header)) WriteState(copy, stateName);

    // The copy counts only when it can be parsed and has pixel data exactly if the original had
    // them.
    const TdcmHdrObj written(copy);
    if (!written.IsValid() || written.TagExists(Tag::PixelData) != header.TagExists(Tag::PixelData))
        throw Error("The modified copy of " + original + " cannot be read back");
}

void ModifiedCopies::Change(const TdcmHdrObj& header, IDcmDataset& dataset) const {
    PatientIdentity before = PatientIdentity::Of(header), after = before;
    for (const ModifiedElement& element : m_order.elements) after.Take(element.tag, element.text);
    if (before.id.isEmpty()) before.id = after.id;  // a first ID does not make another patient
    // An anonymizer takes the place of the comparison of patients. Both branches come before the
    // elements are put in, so that they cannot delete values that the order sets.
    if (m_order.anonymizer)
        m_order.anonymizer->Apply(header, dataset);
    else if (Compare(after, before) == PatientMatch::Another)
        Anonymizer::ForgetPatient(header, dataset);
    // Comes before PutElement, so that new values meet the wanted character set, and so that a
    // failure here can concern only texts the object had before.
    ConvertTexts(dataset);
    for (const ModifiedElement& element : m_order.elements) {
        if (!element.series.isEmpty() && element.series != header.ReadTagValue(Tag::SeriesInstanceUID))
            continue;
        PutElement(dataset, element);
        if (element.tag == Tag::Laterality && !m_order.keepImageSides) putSide(header, dataset, element.text);
    }
    // Comes last and walks the header as it was read, so it has to skip elements that the steps
    // above removed.
    ReplaceUids(header, dataset, true);
}

void ModifiedCopies::ConvertTexts(IDcmDataset& dataset) const {
    const QString& wanted = m_order.characterSet;
    QString present;
    GetTagString(dataset, Tag::SpecificCharacterSet, present);
    if (wanted.isEmpty() || present == wanted) return;
    if (!dataset.ConvertCharacterSetTo(Utf16(wanted), m_order.acceptLostTexts, false)) {
        warn("Could not convert from \"" + present + "\" to \"" + wanted + '"');
        if (!m_order.acceptLostTexts) throw LostText();
        // With lost texts accepted the work goes on, but the character set is not declared as the
        // wanted one.
        return;
    }
    SetTagString(dataset, Tag::SpecificCharacterSet, wanted);
}

void ModifiedCopies::PutElement(IDcmDataset& dataset, const ModifiedElement& element) const {
    if (SetTagString(dataset, element.tag, element.text)) return;
    // Unicode replaces a character set that lacks letters of the new text.
    if (dataset.ConvertCharacterSetTo(u"ISO_IR 192", false, false)) {
        // The conversion covers the whole dataset, so the declared character set has to change
        // with it. Both stay changed even when the second attempt fails.
        SetTagString(dataset, Tag::SpecificCharacterSet, "ISO_IR 192");
        if (SetTagString(dataset, element.tag, element.text)) return;
    }
    warn("Could not insert " + element.label + ": \"" + element.text + '"');
    if (!m_order.acceptLostTexts) throw LostText(element);
}

// Replaces each old UID in a text. Private texts hold more than UIDs: "1.2.3#FRM2,...".
QString ModifiedCopies::NewUids(const QString& text) const {
    QString result;
    for (qsizetype at = 0; at < text.size();) {
        qsizetype end = at;
        while (end < text.size() && isUidLetter(text[end])) ++end;
        // A word is the longest run of digits and dots, so only whole UIDs match. With 1.2.3
        // mapped to 1.9, "1.2.3#FRM2" becomes "1.9#FRM2", while "1.2.34" stays as it is.
        const QString word = text.mid(at, end - at);
        result += m_order.newUids.value(word, word);
        if (end < text.size()) result += text[end];
        // Steps over the letter just copied. After the last word this goes past the size, which
        // ends the loop.
        at = end + 1;
    }
    return result;
}

// Answers true at the first element of type UI outside group 0x0002, in the item or nested in it,
// without comparing its value with the order. ReplaceUids thereby avoids opening items in which it
// could change nothing.
bool ModifiedCopies::HoldsOldUids(const TdcmHdrObj& item) const {
    return std::any_of(item.Entries().begin(), item.Entries().end(), [this](const TdcmHdrObj::Entry& entry) {
        if (entry.tag) return entry.tag->VrCode() == "UI" && entry.Tag().Group != 0x0002;
        for (int number = 1; number <= entry.sequence->ItemsCount(); ++number)
            if (HoldsOldUids(*entry.sequence->GetSequenceItem(number))) return true;
        return false;
    });
}

// Follows the header and writes to the same place in the dataset. For a sequence it calls itself
// with the item of the header and the matching item of the dataset, so both always stand at the
// same level.
void ModifiedCopies::ReplaceUids(const TdcmHdrObj& header, IDcmDataset& dataset, bool isTopLevel) const {
    if (m_order.newUids.isEmpty() && m_order.newStudyUid == m_order.studyUid) return;
    for (const TdcmHdrObj::Entry& entry : header.Entries()) {
        const TTagArray tag = entry.Tag();
        // The file meta information and the pixel data are left alone.
        if (tag.Group == 0x0002 || tag.Group == 0x7FE0) continue;
        // The element was removed.
        if (!dataset.TagExists(quint16(tag.Group), quint16(tag.Element), false)) continue;
        if (entry.sequence) {
            for (int number = 1; number <= entry.sequence->ItemsCount(); ++number) {
                const TdcmHdrObj& item = *entry.sequence->GetSequenceItem(number);
                IDcmDataset* opened = nullptr;
                if (!HoldsOldUids(item) ||
                    !dataset.FindOrCreateSequenceItem(tag.Group, tag.Element, opened, number - 1))
                    continue;
                ReplaceUids(item, *DatasetPtr(opened), false);
            }
            continue;
        }
        if (entry.tag->VrCode() != "UI") continue;
        // DICOM pads UIDs of odd length with a zero byte, and "1.2.3" with that byte would not
        // equal the study's UID.
        const QString before = QString::fromLatin1(entry.tag->Value()).remove(QChar('\0')).trimmed();
        QString after = NewUids(before);
        // The study's UID changes in the object itself, but in an item only if the item speaks of
        // series of the order alone. When series A moves to a new study, a reference to series B
        // keeps the old study UID, because B stays there.
        if (before == m_order.studyUid && (isTopLevel || SpeaksOfOrder(header, m_order)))
            after = m_order.newStudyUid;
        if (after != before) SetTagString(dataset, tag, after);
    }
}

// Brings the private elements of a presentation state up to date. In those of this suite they name images and
// the state's own file.
void ModifiedCopies::WriteState(const QString& copy, const QString& stateName) const {
    TdcmHdrObj state(copy);
    // Changes are gathered first and made after the loop, because AddTag alters the object whose
    // entries the loop walks.
    QList<std::pair<TTagArray, QByteArray>> changed;
    for (const TdcmHdrObj::Entry& entry : state.Entries()) {
        if (!entry.tag || entry.Tag().Group != privateGroup) continue;
        const QByteArray before = entry.tag->Value(), after = NewUids(QString::fromLatin1(before)).toLatin1();
        if (after != before) changed << std::pair{entry.Tag(), after};
    }
    // Stands last in the list, so it is written after any value that the loop gathered for the
    // same element.
    if (!stateName.isEmpty()) changed << std::pair{stateFileName, stateName.toLatin1()};
    if (changed.isEmpty()) return;
    for (const auto& [tag, value] : changed) {
        QString name, vr, vm;
        // Fetches the element's name and type, which AddTag needs along with the new value.
        state.ReadTag(tag, name, vr, vm);
        state.AddTag(tag, value, Vr(vr.toLatin1().constData()), name);
    }
    state.SetWriteWithPreamble(true);
    if (!state.SaveAsDicom(copy)) throw Error(copy + " cannot be written");
}
