/*
 * Keeps a position among the sub-sequences into which the connection splits a series. Only the
 * UID, a weak pointer and a number are stored; the lists are asked for anew each time, after
 * ValidSeries has checked that the cache still holds the same object. SetSerInstUID has to bind a
 * series first, or the lists are empty.
 */
#include "database/MultiSequenceIndex.h"

#include "core/Logger.h"
#include "database/SQLiteConnection.h"
#include "dicom/Frames.h"

TMultiSequenceIndex::TMultiSequenceIndex() : FSQLiteConnection(TSQLiteConnection::GetInstance()) {}

void TMultiSequenceIndex::Reset() {
    FSeries.reset();
    FSerInstUID.clear();
    FCurrentSequenceID = 0;
}

void TMultiSequenceIndex::SetSerInstUID(const QString& Value) {
    const std::shared_ptr<TSeries> series = FSQLiteConnection->GetSeriesBySeriesIUID(Value);
    FSeries = series;
    if (series) FSQLiteConnection->ReadSequences(Value);
    // The same UID keeps its position, on which Refresh relies. An unknown UID leaves the former
    // one in place with an empty pointer, so the next ValidSeries resets everything.
    if (!series || Value == FSerInstUID) return;
    FSerInstUID = Value;
    FCurrentSequenceID = 0;
}

void TMultiSequenceIndex::Refresh() {
    SetSerInstUID(QString(FSerInstUID));
    // With position 4 and three sub-sequences left this gives 2; with none left it gives 0.
    FCurrentSequenceID = int(qBound(0, FCurrentSequenceID, qMax(0, Sequences().size() - 1)));
}

std::shared_ptr<TSeries> TMultiSequenceIndex::ValidSeries() {
    const std::shared_ptr<TSeries> series = FSeries.lock();
    // Compares the objects and not just the UIDs, so a series that was loaded anew counts as gone
    // until Refresh binds it.
    if (series && FSQLiteConnection->GetSeriesBySeriesIUID(FSerInstUID) == series) return series;
    if (FSerInstUID.isEmpty()) return nullptr;
    TLogger::getInstance()->Log("TMultiSequenceIndex: reference to series object " + FSerInstUID +
                                " became invalid. Resetting.");
    Reset();
    return nullptr;
}

QList<QStringList> TMultiSequenceIndex::Sequences() {
    if (!ValidSeries()) return {};
    return FSQLiteConnection->MultiSequences(FSerInstUID, FSQLiteConnection->SelectedSortType);
}

void TMultiSequenceIndex::SetSequenceID(int Value) {
    if (Value >= 0 && Value < Sequences().size()) FCurrentSequenceID = Value;
}

void TMultiSequenceIndex::IncreaseCurrentSequenceID() {
    SetSequenceID(FCurrentSequenceID + 1);
}

void TMultiSequenceIndex::DecreaseCurrentSequenceID() {
    SetSequenceID(FCurrentSequenceID - 1);
}

int TMultiSequenceIndex::Count() {
    return ValidSeries() ? int(Sequences().size()) : 1;
}

int TMultiSequenceIndex::CurrentFileCount() {
    // value() gives an empty list for a position outside the lists, hence 0.
    return int(Sequences().value(FCurrentSequenceID).size());
}

void TMultiSequenceIndex::GetCurrentFileList(QStringList& FileList) {
    FileList = Sequences().value(FCurrentSequenceID);
}

bool TMultiSequenceIndex::IsAutoSplitMultiSequenceEnabled() const {
    return FSQLiteConnection->AutoSplitMultiSequenceEnabled;
}

int TMultiSequenceIndex::GetMultiframeCount() {
    int frames = 0;
    if (const std::shared_ptr<TSeries> series = ValidSeries())
        for (const TImage* image : std::as_const(series->Images))
            if (image->IsMultiFrame()) frames += image->FrameCount();
    return frames;
}

int TMultiSequenceIndex::GetMultiframeOffset() {
    const QStringList entries = Sequences().value(FCurrentSequenceID);
    // Frames count from 1: a sub-sequence that begins at frame 21 has 20 before it.
    return entries.isEmpty() ? 0 : FrameKey::parse(entries.first()).frame - 1;
}
