#pragma once

#include <QPoint>
#include <QString>
#include <QStringList>
#include <memory>
#include <vector>

struct TSeriesInfo;
struct TStudyInfo;

/// Where and how a protocol shows one series.
struct THPArray {
    int FPosition = -1;  ///< number of the view, 1 to 52; anything else: not placed
    QString FTiling;     ///< columns and rows, as "3X2"; empty for one image
    int FMonitor = 1;
    int FZoom = 0;        ///< percent; only for FZoomType 2
    int FRotation = 0;    ///< 0, 90, 180 or 270 degrees
    int FWindowType = 0;  ///< 0 the image's own, 1 auto contrast, 2 FWidth and FCenter
    int FZoomType = 0;    ///< 0 best fit, 1 original size, 2 FZoom
    int FWidth = -1, FCenter = -1;
    QString FSerInstUID;

    void AutocontrastInUse() { FWindowType = 1; }
    void CustomZoomInUse() { FZoomType = 2; }
    void Zoom100inUse() { FZoomType = 1; }
    void SetTiling(const QString& tiling) { FTiling = tiling; }
    QString GetTilingAsString() const { return FTiling.isEmpty() ? QStringLiteral("1X1") : FTiling; }
    QPoint GetTiling() const;  ///< columns, rows; a part without digits counts 0
};

/// Which series determine the kind of a study. `Pictures` leaves out series that the reader or a device adds,
/// such as reports, notes, plans, documents, and captures beside pictures of other modalities. `All` leaves
/// out only presentation states, as older protocols did.
enum class CountedSeries { Pictures, All };

/// Matches a study with the protocols of a file by the descriptions of its series. Holds an entry for each
/// series of the study matched last. Needs no window and reads no file.
class THangingProtocolClass {
public:
    /// The name of the protocol file, "CTMR" for instance, without folder and ending. `modalities` are those
    /// of a study, joined by "\". The name may be empty. It can have any characters, since the modalities
    /// come from files.
    static QString GetHPIniFilename(const QString& modalities);
    /// The name of the protocol file for the study, from the modalities of its series in `counted`.
    static QString GetHPIniFilename(const TStudyInfo& study, CountedSeries counted);
    static bool Counts(const TSeriesInfo& series, const TStudyInfo& study,
                       CountedSeries counted = CountedSeries::Pictures);
    /// A series description as protocols write it: characters other than letters, digits and +-/\ become ".".
    static QString NormalizeSeriesDescription(const QString& description);

    void Clear();  ///< forgets the study matched last; the substrings stay
    /// Replaces the entries: one for each series of the study that is in `counted` and has a description.
    /// When none has one, the modality takes its place.
    void Match(const TStudyInfo& study, CountedSeries counted = CountedSeries::Pictures);

    THPArray* Add(const QString& key, std::unique_ptr<THPArray> entry);
    /// The entry with exactly this key; null when there is none. `before`: how many entries with the same key
    /// to skip.
    THPArray* Find(const QString& key, int before = 0) const;
    int Count() const { return int(FList.size()); }
    QString GetDescrAt(int index, const THPArray*& entry) const;

    /// The last substring that the text contains, in small or capital letters; else the text itself.
    QString SubStringMatch(const QString& text) const;
    /// The name of the study's own section: its series keys, sorted. With FUseSubstrings each of them is
    /// replaced by the substrings that it holds.
    QString StudyDescription() const;

    void SetSubStrings(QStringList texts);
    const QStringList& SubStrings() const { return m_subStrings; }

    bool FUseSubstrings = false;
    QString FStudyDescr;
    int FWindowType = 0, FZoomType = 0;

private:
    struct Item {
        QString key;
        std::unique_ptr<THPArray> entry;
    };
    std::vector<Item> FList;
    QStringList m_subStrings;
};

/// Joins items by commas. An item with a blank, a comma or a quotation mark is put in quotation marks.
QString JoinCommaText(const QStringList& items);
QStringList SplitCommaText(const QString& text);
