/*
 * Asks a DICOM node for studies, series, images or worklist entries and turns its answers into
 * rows. A query resets the shared state with BeginQuery, builds its keys and passes them to Find,
 * which blocks while the toolkit calls back for each response on the same thread. The callback
 * reads FFindResponse and appends to FQueryResults; the query then moves the rows out and closes
 * with EndQuery. MayStart, Fail and Conclude decide what LastError says. Because the rows and the
 * response are members, one object can run just one query at a time.
 */
#include "network/DCMNetClass.h"

#include "core/Config.h"
#include "dicom/DICOM.h"
#include "dicom/DatasetTags.h"
#include "dicom/PersonNames.h"
#include "dicom/Uids.h"
#include "network/CurrentRequest.h"
#include "network/QueryKeys.h"

namespace {

constexpr auto studyRootFind = u"1.2.840.10008.5.1.4.1.2.2.1";
constexpr auto worklistFind = u"1.2.840.10008.5.1.4.31";
// The shortest time between two deliveries of rows while a study query runs: 1000 / 50 gives at
// most 20 a second.
constexpr int deliveryMs = 50;

constexpr TTagArray characterSet{0x0008, 0x0005}, level{0x0008, 0x0052}, accessionNumber{0x0008, 0x0050},
    physician{0x0008, 0x0090}, studyDate{0x0008, 0x0020}, studyTime{0x0008, 0x0030},
    studyDescription{0x0008, 0x1030}, institution{0x0008, 0x0080}, patientName{0x0010, 0x0010},
    patientId{0x0010, 0x0020}, birthDate{0x0010, 0x0030}, sex{0x0010, 0x0040}, studyId{0x0020, 0x0010},
    modalitiesInStudy{0x0008, 0x0061}, modality{0x0008, 0x0060}, studyUid{0x0020, 0x000D},
    seriesUid{0x0020, 0x000E}, sopClass{0x0008, 0x0016};

// The elements that describe the scheduled procedure step of a worklist entry.
constexpr TTagArray stepSequence{0x0040, 0x0100}, stepAETitle{0x0040, 0x0001}, stepDate{0x0040, 0x0002},
    stepTime{0x0040, 0x0003}, stepDescription{0x0040, 0x0007}, stepStation{0x0040, 0x0010};

// This table serves both directions: FindSCUSeries builds its keys from it and FindSeriesCallback
// fills the rows from it. An element added here is therefore part of the request and of the
// reading at once.
constexpr RowField<TSeriesInfo> seriesFields[] = {
    {{0x0008, 0x0021}, &TSeriesInfo::SerDate, true}, {{0x0008, 0x0031}, &TSeriesInfo::SerTime},
    {{0x0008, 0x103E}, &TSeriesInfo::SerDesc},       {{0x0018, 0x0015}, &TSeriesInfo::BodyPart},
    {{0x0020, 0x0011}, &TSeriesInfo::SeriesNumber},  {modality, &TSeriesInfo::SerModality},
    {{0x0018, 0x1030}, &TSeriesInfo::ProtocolName},  {{0x0018, 0x5100}, &TSeriesInfo::PatPosition},
    {{0x0020, 0x0052}, &TSeriesInfo::FrameOfRefUID}, {institution, &TSeriesInfo::InstitutionName},
    {{0x0020, 0x1209}, &TSeriesInfo::NumberOfFiles},
};

// ImageDate is the acquisition's date, AcqDate that of the object's creation.
constexpr RowField<TImageInfo> imageFields[] = {
    {{0x0008, 0x0022}, &TImageInfo::ImageDate, true}, {{0x0008, 0x0032}, &TImageInfo::ImageTime},
    {{0x0020, 0x0013}, &TImageInfo::ImageNumber},     {{0x0008, 0x0012}, &TImageInfo::AcqDate, true},
    {{0x0008, 0x0013}, &TImageInfo::AcqTime},         {{0x0020, 0x0012}, &TImageInfo::AcqNumber},
    {{0x0008, 0x0018}, &TImageInfo::SopInstUID},      {{0x0020, 0x1041}, &TImageInfo::SliceLocation},
    {{0x0008, 0x0008}, &TImageInfo::ImageType},       {{0x0028, 0x0008}, &TImageInfo::NumberOfFrames},
    {{0x0020, 0x0037}, &TImageInfo::ImOrPat},         {{0x0020, 0x0032}, &TImageInfo::ImPosPat},
};

// Matches a whole text with "*" and "?", in any letter case.
QRegularExpression wildcardPattern(const QString& pattern) {
    // Escaping has to come first, so that dots or brackets in the text stay literal; the escaped
    // wildcards are then turned into their regular expressions. "CT*Head?" becomes "CT\*Head\?"
    // and then "CT.*Head.".
    QString expression = QRegularExpression::escape(pattern);
    expression.replace("\\*", ".*").replace("\\?", ".");
    // Anchoring makes the pattern cover the whole text: "head" fits "HEAD" but not "Head CT", for
    // which "head*" is needed.
    return QRegularExpression(
        QRegularExpression::anchoredPattern(expression),
        QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
}

}  // namespace

INetworkHistory* TDCMNetClass::History = nullptr;

TStoreSettings TStoreSettings::Current() {
    TStoreSettings settings;
    const TAdditionalSettings* stored = TConfig::GetInstance()->GetInfo()->GetAdditionalSettings();
    if (!stored) return settings;
    settings.CreateNewSOPInstanceUID = stored->CreateNewSOPInstanceUID;
    settings.ConvertToSecondaryCapture = stored->ConvertToSecondaryCapture;
    settings.SetSingleTransferSyntaxSOPPairs = stored->SetSingleTransferSyntaxSOPPairsForStoreSCU;
    settings.AlwaysOfferLEI = stored->AlwaysOfferLEIForStoreSCU;
    settings.JPEGLossyCompressionQuality = stored->StoreJPEGLossyCompressionQuality;
    settings.J2KLossyCompressionRatio = stored->StoreJ2KLossyCompressionRatio;
    return settings;
}

TDCMNetClass::TDCMNetClass() : StoreSettings(TStoreSettings::Current()) {
    // Even the empty titles go through the padding, so both have their padded form before a caller
    // sets them.
    SetLocalAET({});
    SetRemoteAET({});
}

TDCMNetClass::~TDCMNetClass() = default;

void TDCMNetClass::SetLocalAET(const QString& title) {
    FlocalAET = PadAETitle(title);
}

void TDCMNetClass::SetRemoteAET(const QString& title) {
    FRemoteAET = PadAETitle(title);
}

QString TDCMNetClass::DefaultCharacterSet() const {
    return FDefaultCharacterSet.isEmpty() ? QStringLiteral("ISO_IR 100") : FDefaultCharacterSet;
}

QString TDCMNetClass::NodeDescription() const {
    const QString title = FRemoteAET.trimmed();
    // The texts go into one call of arg, which replaces the markers in a single pass. With chained
    // calls, a "%2" inside an alias would be taken for a marker.
    return QStringLiteral("%1 (%2, %3:%4)").arg(ServerAlias.isEmpty() ? title : ServerAlias, title, IP, Port);
}

void TDCMNetClass::Cancel() {
    // The flag is set before the lock is taken, so a request that has not registered yet still
    // meets it, in MayStart or after its first response. The lock keeps the toolkit object alive
    // during CancelRequest: the request must take the same lock to unregister before it destroys
    // that object.
    m_isCancelled = true;
    const std::lock_guard guard(m_requestLock);
    if (m_request) TDICOM::GetInstance()->CancelRequest(m_request);
}

bool TDCMNetClass::MayStart(const void* request, const QString& source) {
    m_lastError.clear();
    // The silence is counted from here, so that SilentFor does not include the idle time before
    // this request.
    m_lastAnswer = Clock::now();
    // Cancellation is tested before the other conditions and does not go through Fail, so it sets
    // LastError without an error line in the log.
    if (m_isCancelled) {
        m_lastError = "Cancelled";
        return false;
    }
    if (!request) return Fail("The DICOM toolkit could not be loaded", source);
    bool isNumber = false;
    // toInt reports text that is not a number through isNumber. " 104 " passes after trimming,
    // while "", "0" and "70000" are refused before the node is contacted.
    const int port = Port.trimmed().toInt(&isNumber);
    if (isNumber && port > 0 && port <= 65535) return true;
    return Fail("\"" + Port + "\" is not valid Port value.", source);
}

// The result is false in every case, so that callers can log and return in one statement.
bool TDCMNetClass::Fail(const QString& reason, const QString& source) {
    m_lastError = reason;
    GetLogger()->Log(LOG_ERROR, source, NodeDescription() + ": " + reason);
    return false;
}

bool TDCMNetClass::Conclude(bool isDone, const QString& source) {
    if (isDone) return true;
    quint32 status = 0;
    const QString reason = TDICOM::GetInstance()->GetRequestError(&status);
    m_lastStatus = status;
    // A stop can also show up as the toolkit's own "Cancelled" with status 0. With any other
    // status the node itself has given the reason, and it counts as a failure unless this object
    // was cancelled.
    const bool isStopped = status == 0 && reason == "Cancelled";
    if (!m_isCancelled && !isStopped) return Fail(reason.isEmpty() ? "The request failed" : reason, source);
    // Once the object is cancelled, this text replaces whatever reason the toolkit gives, and
    // nothing is logged as an error.
    m_lastError = "Cancelled";
    return false;
}

void TDCMNetClass::BeginQuery() {
    FJobsDone = 0;
    FProctype = 6;
    FStartTime = QDateTime::currentDateTime();
    // The rows of the last query were moved out or are left over, so the list must be emptied
    // before the first answer. The series and image queries rely on this when they use index 0.
    FQueryResults.clear();
    m_answered.clear();
    m_rowsDelivered = 0;
    m_lastDelivery.start();
}

bool TDCMNetClass::EndQuery(bool isDone) {
    FSuccess = isDone;
    // The number of answers is not known in advance, so the count is set to what has arrived once
    // the query is over.
    FJobCount = FJobsDone;
    return isDone;
}

// Takes the place of Find when the keys could not be built, so nothing is sent. The status 1 lets
// callers tell this from a network failure, which leaves the 0 that the study and worklist queries
// set at their start.
bool TDCMNetClass::RefuseFilter() {
    FLastStatusFindSCUStudy = 1;
    m_lastError = "The filter does not fit the character set " + DefaultCharacterSet();
    GetLogger()->Log(LOG_WARNING, "The find request to " + FRemoteAET.trimmed() +
                                      " was cancelled because the filter dataset could not be set up "
                                      "appropriately.\r\nPossible reason: The entered filter criteria does "
                                      "not match the specific character set specified for this archive.");
    return false;
}

bool TDCMNetClass::Find(const QueryKeys& keys, const char16_t* model, TolvaneCallback answer) {
    const QString source = "FindSCU";
    const std::unique_ptr<IDcmFindScu, ToolkitDeleter> finder(TDICOM::GetInstance()->CreateFindScu());
    if (!MayStart(finder.get(), source)) return false;
    // Clearing the response also removes a cancel flag that an earlier request may have left in
    // it, which would otherwise carry over into this one.
    FFindResponse = {};
    finder->SetCallback(answer, &FFindResponse, 1);
    finder->SetAbstractSyntax(model);
    finder->SetDataset(keys.Dataset());
    // Must be declared after finder. Objects are destroyed in reverse order, so the request is
    // unregistered before the toolkit object goes, and Cancel can't reach a destroyed one. It must
    // also exist before the request runs, since Callback returns at once when the thread has no
    // client.
    const CurrentRequest current(*this, finder.get());
    return Conclude(ExecuteFindScu(*finder, FlocalAET, FRemoteAET, IP, Port), source);
}

bool TDCMNetClass::FindSCUStudy(const TStudyInfo& Filter, TArrStudyInfo& QueryResult,
                                const QStringList& LocalDB) {
    BeginQuery();
    FLastStatusFindSCUStudy = 0;
    KeepMarks(LocalDB);
    FilterDescription = Filter.StudyDescription;
    // Compiled once here because IsWanted uses it for each answer.
    m_descriptionPattern = wildcardPattern(FilterDescription.trimmed());

    QueryKeys keys(m_exposition.Of("FindSCUStudy"));
    keys.Put(characterSet, DefaultCharacterSet());
    keys.Put(level, "STUDY");
    keys.PutGuarded(studyDate, Filter.StudyDate);
    // An empty key does not narrow the search; it asks the node to return the element with each
    // answer.
    keys.PutExposed(studyTime, {});
    keys.PutGuarded(accessionNumber, Filter.AccessionNumber);
    keys.PutGuarded(physician, Filter.PhysiciansName);
    keys.PutGuarded(studyDescription, Filter.StudyDescription);
    keys.PutExposed(institution, Filter.InstitutionName);
    keys.PutGuarded(patientName, Filter.PatientName);
    keys.PutGuarded(patientId, Filter.PatientID);
    keys.PutGuarded(birthDate, Filter.PatientBD);
    keys.PutExposed(sex, Filter.PatientSex);
    keys.PutExposed(studyId, {});
    keys.Put(studyUid, Filter.StudyInstanceUID);

    // A query can name only one modality. For several, all studies are asked for and IsWanted chooses. Only
    // "DR\DX" gets two queries, and just one when the archive ignores the modality.
    QStringList modalities{FilterModality};
    if (FilterModality == "DR\\DX")
        modalities = FilterModality.split('\\');
    else if (FilterModality.contains('\\'))
        modalities = {QString()};
    // Tells whether a row shows that the archive ignored the modality. After asking for "DR", a
    // row with "DX" proves it, while "DR\SR" or an empty text does not.
    const auto isUnasked = [&](const TStudyInfo& row) {
        return !row.Modalities.isEmpty() && !row.Modalities.contains(modalities.first());
    };
    // Runs the queries in turn and stops at the first failure. Before the first one there are no
    // rows, so it is always sent. If its rows hold an unasked modality, they already cover both,
    // and the second query counts as done without being sent. Rows of both queries gather in
    // FQueryResults. Inside the lambda, modality is the text and hides the tag of the same name.
    const bool isDone = std::all_of(modalities.cbegin(), modalities.cend(), [&](const QString& modality) {
        if (std::any_of(FQueryResults.cbegin(), FQueryResults.cend(), isUnasked)) return true;
        keys.PutGuarded(modalitiesInStudy, modality);
        return keys.HasFailed() ? RefuseFilter()
                                : Find(keys, studyRootFind, Callback<&TDCMNetClass::FindStudyCallback>);
    });
    // Hands over the rest that arrived within the last interval, also after a failure. It must
    // come before the move below, which takes the rows away.
    DeliverNewRows();
    m_localMarks.clear();
    QueryResult = std::move(FQueryResults);
    return EndQuery(isDone);
}

void TDCMNetClass::KeepMarks(const QStringList& LocalDB) {
    m_localMarks.clear();
    m_localMarks.reserve(LocalDB.size());
    // Splits at the first colon: "1.2.3:read" gives the key "1.2.3" and the mark "read". A study
    // may have several entries, and the multi-hash keeps them all.
    for (const QString& entry : LocalDB) m_localMarks.insert(entry.section(':', 0, 0), entry.section(':', 1));
}

void TDCMNetClass::Mark(TStudyInfo& row) const {
    // Entries with the same key lie next to each other in a QMultiHash, so the loop starts at the
    // first and ends where the key changes. The flags are only ever switched on, so the order of
    // the marks does not matter.
    for (auto mark = m_localMarks.constFind(row.StudyInstanceUID);
         mark != m_localMarks.constEnd() && mark.key() == row.StudyInstanceUID; ++mark) {
        row.Locked = row.Locked || *mark == "locked";
        row.Read = row.Read || *mark == "read";
        row.PresState = row.PresState || *mark == "PresState";
        // A study that is locked or read must be in the local database, so these marks imply
        // Local. "PresState" alone does not.
        row.Local = row.Local || *mark == "local" || *mark == "locked" || *mark == "read";
    }
}

// Whether an answer fits the filter: archives may ignore keys, and a query for several modalities names none.
bool TDCMNetClass::IsWanted(const AnswerValues& answer) const {
    const QString modalities = answer.Text(modalitiesInStudy).trimmed();
    // An answer without modalities is kept, since nothing shows that it does not fit.
    if (!FilterModality.isEmpty() && !modalities.isEmpty()) {
        const QStringList parts = modalities.split('\\', Qt::SkipEmptyParts);
        const auto isAskedFor = [&](const QString& part) { return FilterModality.contains(part.trimmed()); };
        // One fitting part is enough: with the filter "CT", a study of "CT\SR" stays and one of
        // "MR\SR" goes.
        if (std::none_of(parts.begin(), parts.end(), isAskedFor)) return false;
    }
    QString description;
    // A row is dropped for its description only when there is a filter and the answer's
    // description can be read and does not match.
    return FilterDescription.isEmpty() || !answer.Read(studyDescription, description) ||
           m_descriptionPattern.match(description.trimmed()).hasMatch();
}

void TDCMNetClass::FindStudyCallback() {
    TDCMCharacterSet::VerifyCharacterSet(*FFindResponse.responsedata, DefaultCharacterSet());
    const AnswerValues answer(*FFindResponse.responsedata, m_exposition.Of("FindSCUStudy"));
    if (!IsWanted(answer)) return;
    // Counted before the check for repeats below, so JobsDone may be higher than the number of
    // rows.
    ++FJobsDone;
    TStudyInfo& row = FQueryResults.emplace_back();
    row.PatientID = answer.Text(patientId);
    row.PatientName = answer.Name(patientName);
    row.PatientSex = answer.Text(sex);
    row.PatientBD = answer.Date(birthDate);
    row.AccessionNumber = answer.Text(accessionNumber);
    row.StudyID = answer.Text(studyId);
    row.StudyDate = answer.Date(studyDate);
    row.StudyTime = answer.Text(studyTime);
    row.StudyInstanceUID = answer.Own(studyUid);
    row.PhysiciansName = answer.Name(physician);
    row.InstitutionName = answer.Text(institution);
    row.Modalities = answer.Text(modalitiesInStudy).trimmed();
    row.StudyDescription = answer.Text(studyDescription);
    row.Server = ServerAlias;
    row.ServerAET = FRemoteAET;
    row.ServerIP = IP;
    row.ServerPort = Port;
    // Needs StudyInstanceUID, which is the key of the marks, so it has to follow the lines that
    // fill the row.
    Mark(row);
    // Some archives list a study once for each place where it is stored.
    const QString identity =
        QStringList{row.StudyInstanceUID, row.PatientID, row.PatientName, row.Modalities}.join('\n');
    // Two answers that differ in one of the four texts, such as "CT" and "CT\SR" for the same
    // study, both stay. Without a UID, studies can't be told apart, so such rows are never
    // dropped. The set lasts for the whole search, so the second query of "DR\DX" does not repeat
    // studies of the first.
    if (!row.StudyInstanceUID.isEmpty() && m_answered.contains(identity)) {
        // The row to remove is still the last one and has not been delivered, because delivery
        // comes after this check. The reference row is invalid from here on.
        FQueryResults.removeLast();
        return;
    }
    m_answered.insert(identity);
    if (m_lastDelivery.elapsed() >= deliveryMs) DeliverNewRows();
}

void TDCMNetClass::DeliverNewRows() {
    // Passes on just the tail: with 12 of 20 rows delivered, mid(12) gives the last 8. Nothing is
    // called when there are no new rows.
    if (OnRows && m_rowsDelivered < FQueryResults.size()) OnRows(FQueryResults.mid(m_rowsDelivered));
    m_rowsDelivered = FQueryResults.size();
    // Restarted after OnRows has returned, so a slow receiver does not shorten the next interval.
    m_lastDelivery.restart();
}

bool TDCMNetClass::FindSCUSeries(const TSeriesInfo& Filter, TStudyInfo& QueryResult) {
    BeginQuery();
    // An empty study that holds the series while the query runs. FindSeriesCallback appends to
    // FQueryResults[0], so it must exist before Find.
    FQueryResults.emplace_back();
    QueryKeys keys(m_exposition.Of("FindSCUSeries"));
    keys.Put(characterSet, DefaultCharacterSet());
    keys.Put(level, "SERIES");
    keys.PutExposed(seriesFields, Filter);
    keys.Put(seriesUid, Filter.SerInstUID);
    keys.Put(studyUid, Filter.StudyInstanceUID);
    const bool isDone = Find(keys, studyRootFind, Callback<&TDCMNetClass::FindSeriesCallback>);
    // Done after a failure too: the caller's series are then replaced by those that arrived before
    // it.
    QueryResult.Series = std::move(FQueryResults[0].Series);
    return EndQuery(isDone);
}

// Also serves FindSUIDsByInstitutionName. Unlike the study callback, it neither checks answers
// against the filter nor looks for repeats: each answer becomes a series.
void TDCMNetClass::FindSeriesCallback() {
    TDCMCharacterSet::VerifyCharacterSet(*FFindResponse.responsedata, DefaultCharacterSet());
    const AnswerValues answer(*FFindResponse.responsedata, m_exposition.Of("FindSCUSeries"));
    ++FJobsDone;
    TSeriesInfo& series = FQueryResults[0].Series.emplace_back();
    answer.Fill(seriesFields, series);
    series.SerInstUID = answer.Own(seriesUid);
    series.StudyInstanceUID = answer.Own(studyUid);
}

bool TDCMNetClass::FindSCUImage(const TImageInfo& Filter, TSeriesInfo& QueryResult) {
    BeginQuery();
    // Creates an empty study with one empty series, because FindImageCallback appends to
    // FQueryResults[0].Series[0].
    FQueryResults.emplace_back().Series.emplace_back();
    QueryKeys keys(m_exposition.Of("FindSCUImage"));
    keys.Put(level, "IMAGE");
    keys.PutExposed(imageFields, Filter);
    // At the image level the query names the levels above it, so the filter should carry the UIDs
    // of both the study and the series.
    keys.Put(studyUid, Filter.StudyInstUID);
    keys.Put(seriesUid, Filter.SerInstUID);
    keys.Put(sopClass, Filter.SopClassUID);
    const bool isDone = Find(keys, studyRootFind, Callback<&TDCMNetClass::FindImageCallback>);
    // As with the series, this also replaces the caller's list after a failure, with the images
    // that had arrived.
    QueryResult.Images = std::move(FQueryResults[0].Series[0].Images);
    return EndQuery(isDone);
}

void TDCMNetClass::FindImageCallback() {
    const AnswerValues answer(*FFindResponse.responsedata, m_exposition.Of("FindSCUImage"));
    ++FJobsDone;
    TImageInfo& image = FQueryResults[0].Series[0].Images.emplace_back();
    answer.Fill(imageFields, image);
    image.StudyInstUID = answer.Own(studyUid);
    image.SerInstUID = answer.Own(seriesUid);
    image.SopClassUID = answer.Own(sopClass);
}

bool TDCMNetClass::FindSUIDsByInstitutionName(const QString& InstitutionName,
                                              QHash<QString, QStringList>& StudyInstanceUIDs) {
    BeginQuery();
    FQueryResults.emplace_back();
    // Uses the rules of the series query because the answers go to FindSeriesCallback, which reads
    // them with those same rules.
    QueryKeys keys(m_exposition.Of("FindSCUSeries"));
    keys.Put(characterSet, DefaultCharacterSet());
    keys.Put(level, "SERIES");
    keys.PutExposed(institution, InstitutionName);
    // The two UIDs are left empty so that the search covers any study while the node still returns
    // them; the study UID is the key of the result.
    keys.Put(seriesUid, {});
    keys.Put(studyUid, {});
    const bool isDone = Find(keys, studyRootFind, Callback<&TDCMNetClass::FindSeriesCallback>);
    // After a failure the caller's hash stays as it was; series that had arrived are not used.
    if (!isDone) return EndQuery(false);
    for (const TSeriesInfo& series : std::as_const(FQueryResults[0].Series)) {
        // Creates the entry for a study seen for the first time. The hash is not cleared, so names
        // add to what the caller already has in it. Three series with "North", "North" and "South"
        // give the study two names.
        QStringList& names = StudyInstanceUIDs[series.StudyInstanceUID];
        if (!names.contains(series.InstitutionName)) names << series.InstitutionName;
    }
    return EndQuery(true);
}

bool TDCMNetClass::FindWorklist(TWorklistItem Filter, TArrStudyInfo& QueryResult) {
    BeginQuery();
    FLastStatusFindSCUStudy = 0;
    // Filter is passed by value, so this changes the copy and not the caller's texts. "SMITH**" is
    // sent as "SMITH*".
    for (QString* text : {&Filter.PatName, &Filter.AccNo, &Filter.PatID}) text->replace("**", "*");

    const TagExposition::Rules& rules = m_exposition.Of("FindSCUWorklist");
    // The worklist model keeps the date, time, modality and station of a step inside a sequence,
    // so these keys form a dataset of their own. It has to be filled before PutItem places it in
    // the query.
    QueryKeys step(rules);
    step.Put(characterSet, DefaultCharacterSet());
    step.PutGuarded(stepAETitle, Filter.SPPAETitle);
    step.PutGuarded(stepDate, Filter.SPPStartDate);
    step.PutGuarded(stepTime, Filter.SPPStartTime);
    step.PutGuarded(modality, Filter.SPPModality);
    step.PutGuarded(stepDescription, Filter.SPPDescription);
    step.PutGuarded(stepStation, Filter.SPPStationName);

    QueryKeys keys(rules);
    keys.Put(characterSet, DefaultCharacterSet());
    keys.PutItem(stepSequence, step);
    keys.Put(studyUid, {});
    keys.PutGuarded(accessionNumber, Filter.AccNo);
    keys.PutGuarded(physician, Filter.ReqPhysician);
    keys.PutGuarded(patientName, Filter.PatName);
    keys.PutGuarded(patientId, Filter.PatID);
    keys.PutGuarded(birthDate, Filter.PatBD);
    keys.PutExposed(sex, Filter.PatSex);

    const bool isDone = keys.HasFailed()
                            ? RefuseFilter()
                            : Find(keys, worklistFind, Callback<&TDCMNetClass::FindWorklistCallback>);
    // Rows reach the caller here and not through OnRows, also those that arrived before a failure.
    QueryResult = std::move(FQueryResults);
    return EndQuery(isDone);
}

void TDCMNetClass::FindWorklistCallback() {
    IDcmDataset& dataset = *FFindResponse.responsedata;
    TDCMCharacterSet::VerifyCharacterSet(dataset, DefaultCharacterSet());
    const TagExposition::Rules& rules = m_exposition.Of("FindSCUWorklist");
    const AnswerValues answer(dataset, rules);
    ++FJobsDone;
    TStudyInfo& row = FQueryResults.emplace_back();
    row.PatientID = answer.Text(patientId);
    row.PatientName = StripTrailingCarets(answer.Text(patientName));
    row.PatientSex = answer.Text(sex);
    row.PatientBD = answer.Date(birthDate);
    row.StudyInstanceUID = answer.Own(studyUid);
    row.AccessionNumber = answer.Text(accessionNumber);
    row.PhysiciansName = StripTrailingCarets(answer.Text(physician));

    // An order with several steps has no one date or modality.
    std::uint32_t steps = 0;
    // The row is already in the list, so returning here keeps it with the patient and order data
    // and leaves the step's fields empty. This also covers an entry without any step.
    if (!dataset.GetSequenceItemCount(stepSequence.Group, stepSequence.Element, steps) || steps != 1) return;
    const DatasetPtr item = NewDataset();
    IDcmDataset* copy = item.get();
    // Index 0 is the one step there is. If it can't be copied, the row stays without the step's
    // values.
    if (!copy || !dataset.FindAndGetSequenceItem(stepSequence.Group, stepSequence.Element, copy, 0)) return;
    const AnswerValues step(*item, rules);
    row.Modalities = step.Text(modality);
    // The study fields take the scheduled start and the description of the step, since a worklist
    // entry stands for a procedure still to be done.
    row.StudyDate = step.Date(stepDate);
    row.StudyTime = step.Text(stepTime);
    row.StudyDescription = step.Text(stepDescription);
}
