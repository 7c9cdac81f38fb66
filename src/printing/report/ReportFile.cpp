/*
 * Turns the texts, names and flags of a ReportText into a Structured Report object and reads them
 * back from one. Write takes a copy of its order, decides whether the former report goes on or a
 * new one begins, and gives build a fresh object for each character set it tries. Read looks the
 * texts up by the same codes that build stores them under, so the two must change together. No
 * state outlives a call.
 */
#include "printing/report/ReportFile.h"

#include <QDateTime>
#include <algorithm>

#include "core/Error.h"
#include "core/Logger.h"
#include "dicom/DcmSRObj.h"
#include "dicom/DicomDates.h"
#include "dicom/PersonNames.h"
#include "dicom/Tags.h"

namespace {

constexpr const char* basicTextReport = "1.2.840.10008.5.1.4.1.1.88.11";
constexpr const char* unicode = "ISO_IR 192";
// textCodes stands in the order technique, observation, summary. build and Read pick from it by
// position.
constexpr const char *observerCode = "209069", *textCodes[] = {"209109", "209002", "209006"};
constexpr TTagArray verifyingObservers{0x0040, 0xA073}, verifyingName{0x0040, 0xA075},
    verifyingOrganization{0x0040, 0xA027};

// False means that something could not be put into the object, and Write then tries the next
// character set. An unreadable image throws instead, since no character set would help.
bool build(const ReportFile::Order& order, const QString& characterSet, TdcmSRObj& report) {
    if (order.report.isEmpty()) {
        report.InitializeDataset();
        report.SetSeriesNumber(order.seriesNumber);
    } else {
        // Without this the new texts would join the former ones, and a former verifier would vouch
        // for words he has not seen.
        report.DeleteContentSequence();
        report.Header.DeleteTag(verifyingObservers);
    }
    const TdcmHdrObj image(order.base);
    if (!image.IsValid()) throw Error(order.base + " cannot be read");
    if (!report.SetCharacterSet(characterSet) || !report.AssignStudyLevelTags(image)) return false;
    const ReportText& text = order.text;
    if (!report.AddContent("Observer", observerCode, text.observer, VT_PName, RT_HasObsContext)) return false;
    report.SetCompletionFlag(text.isComplete ? CF_Complete : CF_Partial);
    report.SetVerificationFlag(text.isVerified ? VF_Verified : VF_Unverified);
    const QDateTime now = QDateTime::currentDateTime();
    // If the former text is of 10:05:00 and the clock says 10:03:20, the version becomes 10:05:01.
    // If the clock says 10:07:00, that stays. A former date or time that cannot be parsed leaves
    // the clock's value.
    QDateTime version = now;
    // The later text counts. The clock of the station that has written the former one can be ahead.
    QDate day;
    QTime time;
    if (!order.report.isEmpty() && TryDicomDateToDate(report.Header.ReadTagValue(Tag::ContentDate), day) &&
        TryDicomTimeToTime(report.Header.ReadTagValue(Tag::ContentTime), time))
        version = std::max(now, QDateTime(day, time).addSecs(1));
    report.Header.AddTag(Tag::ContentDate, EncodeDicomDate(version.date()).toLatin1());
    report.Header.AddTag(Tag::ContentTime, EncodeDicomTime(version.time()).toLatin1());
    // The verification carries the time of the clock, not the version that may have been moved
    // ahead.
    if (text.isVerified &&
        !report.AddVerifyingObserverSequence({DisplayNameToPN(text.verifier), text.institution,
                                              EncodeDicomDate(now.date()) + EncodeDicomTime(now.time())}))
        return false;
    // texts, captions and textCodes share one index. An empty text gets no entry at all.
    const QString* texts[] = {&text.technique, &text.observation, &text.summary};
    for (int part = 0; part < 3; ++part)
        if (!texts[part]->isEmpty() && !report.AddContent(order.captions[part], textCodes[part],
                                                          texts[part]->trimmed(), VT_Text, RT_Contains))
            return false;
    return report.CreatePrivateSequenceForSR2PDFConverter(order.series);
}

}  // namespace

bool ReportFile::IsReport(const QString& file) {
    return TdcmHdrObj(file).ReadTagValue(Tag::SOPClassUID) == basicTextReport;
}

// Goes by the prefix of the SOP class, so other kinds of Structured Reports count too, while an
// image is never a foreign report.
bool ReportFile::IsForeignReport(const QString& file) {
    const TdcmHdrObj header(file);
    return header.ReadTagValue(Tag::SOPClassUID).startsWith("1.2.840.10008.5.1.4.1.1.88.") &&
           header.ReadTagValue({0x0071, 0x0010}) != "ORV_TESSARO";
}

ReportText ReportFile::Read(const QString& file) {
    const TdcmSRObj report(file);
    ReportText text;
    text.observer = PNToDisplayName(report.GetContent(observerCode));
    // Older installations have stored these texts with carriage returns.
    text.technique = report.GetContent(textCodes[0]).remove('\r');
    text.observation = report.GetContent(textCodes[1]).remove('\r');
    text.summary = report.GetContent(textCodes[2]).remove('\r');
    text.isComplete = report.CompletionFlag() == CF_Complete;
    text.isVerified = report.VerificationFlag() == VF_Verified;
    if (const TdcmHdrObj* observers = report.Header.GetObject(verifyingObservers).sequence;
        observers && observers->HasItems()) {
        // Items are counted from 1, so the count itself addresses the last one.
        const TdcmHdrObj& last = *observers->GetSequenceItem(observers->ItemsCount());
        text.verifier = PNToDisplayName(last.ReadTagValue(verifyingName));
        text.institution = last.ReadTagValue(verifyingOrganization);
    }
    return text;
}

void ReportFile::Write(const Order& wanted, const QString& file) {
    Order order = wanted;
    // The comparison covers names and flags as well as texts. Clearing the path in the copy makes
    // build begin a new object, so the other person's file is not replaced.
    if (!order.report.isEmpty() && Read(order.report) != order.began) order.report.clear();
    for (const QString& characterSet : {order.characterSet, QString(unicode)}) {
        // Loaded anew for each attempt, since a build that fails halfway leaves its first entries
        // in the object.
        TdcmSRObj report(order.report);
        if (build(order, characterSet, report)) {
            if (!report.SaveFile(file)) throw Error(file + " cannot be written");
            return;
        }
        TLogger::getInstance()->LogError("Structured Report could not be encoded with: " + characterSet +
                                             ", used ISO_IR 192 (Unicode) instead",
                                         "TReportWriterForm.CreateSR");
    }
    throw Error("A text cannot be stored");
}
