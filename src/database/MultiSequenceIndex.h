#pragma once

#include <QString>
#include <QStringList>
#include <memory>

struct TSeries;
class TSQLiteConnection;

/// The current sub-sequence of the series that a view shows. Follows the cache: when the series has gone from
/// it, the index unbinds itself. For the UI thread.
class TMultiSequenceIndex {
public:
    TMultiSequenceIndex();

    void Reset();
    /// Binds a series. A series other than before starts at sub-sequence 0. An unknown UID binds nothing.
    void SetSerInstUID(const QString& Value);
    QString SerInstUID() const { return FSerInstUID; }
    /// Looks the series up again. When it has fewer sub-sequences now, the last one becomes current.
    void Refresh();

    int CurrentSequenceID() const { return FCurrentSequenceID; }
    void SetSequenceID(int Value);  ///< ignored outside the sub-sequences
    void IncreaseCurrentSequenceID();
    void DecreaseCurrentSequenceID();

    int Count();             ///< the number of sub-sequences; 1 without a series, 0 while splitting is off
    int CurrentFileCount();  ///< the length of GetCurrentFileList; 0 while splitting is off
    /// The content of the current sub-sequence: images by their UIDs, or frames of one image.
    void GetCurrentFileList(QStringList& FileList);

    bool IsAutoSplitMultiSequenceEnabled() const;
    /// The number of frames in all multi-frame images of the series.
    int GetMultiframeCount();
    /// The number of frames that precede the current sub-sequence in its file.
    int GetMultiframeOffset();

private:
    std::shared_ptr<TSeries> ValidSeries();
    QList<QStringList> Sequences();

    int FCurrentSequenceID = 0;
    std::weak_ptr<TSeries> FSeries;
    QString FSerInstUID;
    TSQLiteConnection* FSQLiteConnection;
};
