/*
 * Recognizes the program's own presentation states, copies them into a study folder and finds out
 * which states are obsolete. A copy first gets a name that clashes with no state of another
 * subject, and then replaces an existing file only if it was created later. The other functions
 * read the header of the given file anew at each call, so they keep no state between calls.
 */
#include "database/PresentationStateFiles.h"

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>

#include "core/Files.h"
#include "core/Logger.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "platform/OutsideNames.h"
#include "platform/Rights.h"

namespace {

// The file name that a presentation state carries, without the folders of the machine that wrote it. Empty
// when it cannot be used here.
QString carriedName(const TdcmHdrObj& header) {
    // Both kinds of slash and the colon separate, whatever the platform: "C:\a\x.pre" gives
    // "x.pre". A split yields at least one part, so last() is valid even for a missing element.
    static const QRegularExpression separators(R"([\\/:])");
    const QString name = header.ReadTagValue({0x0071, 0x0030}).split(separators).last();
    return OutsideNames::isPlainName(name) && name.endsWith(".pre", Qt::CaseInsensitive) ? name : QString();
}

// The state's label and the series whose images it shows.
QString subjectOf(const TdcmHdrObj& state) {
    QString subject = state.ReadTagValue(Tag::ContentLabel);
    // Sequence items count from 1, and a null item ends the loop.
    for (int i = 1; const TdcmHdrObj* series = state.GetSubSequenceItem(Tag::ReferencedSeriesSequence, i);
         ++i)
        subject += ' ' + series->ReadTagValue(Tag::SeriesInstanceUID);
    return subject;
}

// The name that the state carries, or a free one when another station has given it to another series.
QString nameIn(const QString& studyFolder, const TdcmHdrObj& state) {
    QString name = carriedName(state);
    // Tries the carried name, then PS0.pre, PS1.pre and so on. It stops at a free name or at a
    // file with the same label and series, which is then the older copy of this state. An empty
    // name skips the loop and is returned as it is.
    for (int number = 0; !name.isEmpty() && QFileInfo::exists(studyFolder + name); ++number) {
        if (subjectOf(TdcmHdrObj(studyFolder + name)) == subjectOf(state)) break;
        name = QStringLiteral("PS%1.pre").arg(number);
    }
    return name;
}

// Creation date and time, in a form that sorts.
QString creation(const TdcmHdrObj& header) {
    // Compared as text. DICOM dates and times start with their largest unit, so the later one is
    // greater, and a state without either sorts first.
    return header.ReadTagValue({0x0070, 0x0082}) + ' ' + header.ReadTagValue({0x0070, 0x0083});
}

}  // namespace

bool PresentationStateFiles::isOwn(const TdcmHdrObj& header) {
    return header.ReadTagValue({0x0071, 0x0010}) == "ORV_TESSARO";
}

QString PresentationStateFiles::describe(const TdcmHdrObj& header,
                                         const std::function<QString(const QString&)>& nameOf) {
    QStringList series;
    constexpr TTagArray referencedSeries{0x0008, 0x1115};
    for (int number = 1; const TdcmHdrObj* item = header.GetSubSequenceItem(referencedSeries, number);
         ++number) {
        const QString uid = item->ReadTagValue({0x0020, 0x000E});
        series << (nameOf ? nameOf(uid) : uid);
    }
    const QString maker = header.ReadTagValue({0x0008, 0x0070});
    return QStringLiteral("presentation state of %1 for series %2")
        .arg(maker.isEmpty() ? QStringLiteral("an unknown maker") : maker, series.join(", "));
}

QStringList PresentationStateFiles::replacedBy(const QStringList& stateFiles) {
    QStringList replaced, present, beside;
    for (const QString& file : stateFiles) {
        const TdcmHdrObj state(file);
        present << state.ReadTagValue(Tag::SOPInstanceUID);
        replaced += state.ReadTagValue(replacedStates).split('\\', Qt::SkipEmptyParts);
        // The element need only exist: even an empty one says that the state was written with
        // knowledge of its predecessors, so the folder is not searched.
        if (state.TagExists(replacedStates)) continue;
        // Earlier versions named none. They kept the states of a study in one series.
        const QDir series(QFileInfo(file).path() + '/' + state.ReadTagValue(Tag::SeriesInstanceUID));
        // Cuts off ".dcm", which leaves the object's UID.
        for (const QString& object : series.entryList({"*.dcm"})) beside << object.chopped(4);
    }
    // An object that still has its own ".pre" file is current. The others in its series folder
    // count as replaced. A UID can be in the result more than once.
    beside.removeIf([&](const QString& uid) { return present.contains(uid); });
    return replaced + beside;
}

bool PresentationStateFiles::copyInto(const QString& studyFolder, const QString& fileName) {
    try {
        const TdcmHdrObj state(fileName);
        if (!isOwn(state)) return false;
        const QString name = nameIn(studyFolder, state);
        if (name.isEmpty() || !Rights::makeFolder(studyFolder)) return false;
        const QString target = studyFolder + name;
        // A state of equal age counts as already copied. This makes repeated calls harmless and
        // keeps an older state from overwriting a newer one.
        if (QFileInfo::exists(target) && creation(state) <= creation(TdcmHdrObj(target))) return true;
        QFile file(fileName);
        if (!file.open(QIODevice::ReadOnly)) return false;
        WriteFile(target, file.readAll());
        Rights::closeFile(target);
        return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("HandlePresentationStates", e, fileName);
        return false;
    }
}

bool PresentationStateFiles::isCopyOf(const QString& fileName, const QString& sopInstanceUid) {
    // Only the header's value is trimmed, so the UID must be passed without padding.
    return TdcmHdrObj(fileName).ReadTagValue({0x0008, 0x0018}).trimmed() == sopInstanceUid;
}

bool PresentationStateFiles::isOfSeries(const QString& fileName, const QString& seriesInstanceUid) {
    return TdcmHdrObj(fileName).ReadTagValue(Tag::SeriesInstanceUID).trimmed() == seriesInstanceUid;
}
