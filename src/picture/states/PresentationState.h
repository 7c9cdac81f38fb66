#pragma once

#include <QDateTime>
#include <QHash>
#include <QList>
#include <QPoint>
#include <QSet>
#include <QString>
#include <QStringList>
#include <array>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "dicom/Frames.h"
#include "picture/measuring/MeasurementEntry.h"

class TdcmHdrObj;

/// The kinds of values that a presentation state records. A file can carry one of them alone.
enum class PRGroup { None = 0, Measurements = 1, Area = 2, Window = 4, Turn = 8, Filters = 16, All = 31 };
Q_DECLARE_FLAGS(PRGroups, PRGroup)
Q_DECLARE_OPERATORS_FOR_FLAGS(PRGroups)

/// Names one frame of an image, for which a state holds or gets values.
struct PRImage {
    QString sopClassUid, sopInstanceUid;
    int frame = 1;
    QString key = {};  ///< frame key text of the picture
};

struct PRWindow {
    /// The values that width and centre are for. The window of an image with a VOI table applies to the
    /// table's output, or without the table to modality values.
    enum Of { ModalityValues, TableOutput, WhatIsShown };  ///< WhatIsShown: older programs do not say which
    double center = 0, width = 0;
    QString function = {};  ///< (0028,1056), empty for the usual linear one
    Of of = ModalityValues;
    /// What the reader has added to centre and width of each image's own window. Images without a window get
    /// centre and width of this PRWindow.
    struct Change {
        double center = 0, width = 0;
        bool operator==(const Change&) const = default;
    };
    std::optional<Change> change = {};
    bool operator==(const PRWindow&) const = default;
};

/// The part of an image that is shown, and its size on the screen. The corners are pixels of the stored
/// frame, counted from 0, so they stay the same when the picture is turned.
struct PRArea {
    enum Mode { ScaleToFit = 0, TrueSize = 1, Magnify = 2 };
    QPoint topLeft, bottomRight;
    Mode mode = ScaleToFit;
    double magnification = 0;  ///< screen pixels for an image pixel, with Magnify
    bool isTurned = false;     ///< corners in the turned picture, as older programs wrote them
    bool operator==(const PRArea&) const = default;
};

/// Flips and rotation as the view has them: mirrored first, turned clockwise afterwards.
struct PRTurn {
    bool flipRight = false, flipDown = false;
    double angle = 0;
    bool operator==(const PRTurn&) const = default;
};

/// The whole grey scale of a state of another maker, which replaces the image's own.
struct PRGreyScale {
    double slope = 1, intercept = 0;
    std::shared_ptr<const ValueTable> modalityTable, voiTable;
    /// Without window and VOI table the whole range of the stored bits is shown.
    std::optional<PRWindow> window;
    std::shared_ptr<const ValueTable> presentationTable;  ///< applied after the window
    bool inverse = false;
};

/// One grayscale softcopy presentation state: what the user does to the images of a series, and its DICOM
/// form. A value is recorded for the series or for one image; reading takes the image's own first. Look-ups
/// cost the same however long the series is. Not for two threads at once; a copy made with TakeFrom may go to
/// a worker.
class TdcmPRObj {
public:
    explicit TdcmPRObj(const QString& fileName = {});
    ~TdcmPRObj();
    TdcmPRObj(const TdcmPRObj&) = delete;
    TdcmPRObj& operator=(const TdcmPRObj&) = delete;

    QString FFileName;  ///< the file that the state was last read from or written to
    bool FLoadedFromFile = false;
    PRGroups Changed;  ///< the kinds in which the reader has changed something that is in no file yet
    int Changes = 0;   ///< grows with each change
    /// The kinds in which a hanging protocol has set the values of the series. They are no change of the
    /// reader's, and are not stored. A kind leaves this set when the reader records something of it for the
    /// series.
    PRGroups FromProtocol = PRGroup::None;
    int Number = -1;  ///< n of the state's file "PSn.pre", -1 when it has none
    /// SaveToFile gives the file a later time of creation than this, since of two states the later one
    /// counts, and clocks of other stations may be ahead. Invalid: the present time.
    QDateTime LaterThan;

    /// Patient, study and the state's own identity. The recorded values are written into it on saving only.
    std::unique_ptr<TdcmHdrObj> Dataset;

    /// @name Identity
    /// @{
    /// Empties the state and gives it new UIDs.
    void CreateNewPRObject(const QString& label = "UNNAMED", const QString& description = {},
                           const QString& creator = {});
    /// Copies patient and study elements from an image, with the character set that they are in.
    void AssignStudyLevelTags(const TdcmHdrObj& image);
    /// Puts the texts of patient and study into another character set. False, and no change, when that set
    /// lacks one of their characters. Call before saving. Converting the stored file instead would damage our
    /// measurements, which are UTF-8 in any set.
    bool SetCharacterSet(const QString& characterSet);
    QString StudyUID() const;
    void UpdateSOPInstanceUID(const QString& uid);
    void AddPrivateFilename(const QString& name);
    void AddVersionNumber(const QString& version);
    /// @}

    /// @name Files
    /// @{
    /// False when the file is no presentation state.
    bool LoadFromFile(const QString& fileName);
    /// Whether this system has written the state. Other states are shown only when they are given to
    /// StateOfFile.
    bool IsOwn() const { return m_own; }
    /// "PS3.pre", the name that a state has in the folder of its study, and back: -1 for another name.
    static QString FileNameOf(int number);
    static int NumberOf(const QString& fileName);
    /// The groups that the state has values for, as its label says.
    PRGroups Carries() const { return m_label; }
    /// Writes a complete Part 10 file. Grey scale and windows that nobody changed are taken from the headers
    /// of the referenced images, and copied measurements that no view has shown are measured: use a worker.
    /// False when the file was not written.
    bool SaveToFile(const QString& fileName);
    /// @}

    /// @name Groups
    /// @{
    void Clear(PRGroups groups);
    /// Becomes a copy of the other state with these groups alone, labelled accordingly; identity and
    /// references are copied, too.
    void TakeFrom(const TdcmPRObj& other, PRGroups groups);
    /// Runs `set`. What it records for the series counts as set by a hanging protocol. Single images keep
    /// their values.
    void RecordForProtocol(const std::function<void()>& set);
    void ForgetProtocol();  ///< removes what a hanging protocol has set
    /// Replaces the groups that a later state carries by its values, for the images of a series.
    void Override(const TdcmPRObj& later, const QString& seriesUid);
    /// Takes over the values of a stored state, except findings and the kinds that the reader has changed.
    void Follow(const TdcmPRObj& stored);
    /// @}

    /// 1: values are recorded for images; 0: for the series, in place of the images' own. Changes no value.
    int Scope() const { return m_scope; }
    void SetScope(int value) { m_scope = value == 1 ? 1 : 0; }

    /// @name Referenced images, in display order; numbers from 1
    /// @{
    static PRImage CreateRefImgSeqItem(const TdcmHdrObj& image, int frame = 1);
    static PRImage CreateRefImgSeqItem(const QString& sopClassUid, const QString& sopInstanceUid, int frame,
                                       const QString& frameKey);
    /// Without effect when the image is referenced already.
    void AddImageReference(const PRImage& image, const QString& seriesUid);
    void DeleteRefSerSeqItem(const QString& seriesUid);
    QStringList ReferencedSeries() const;
    int GetRefFileCount(const QString& seriesUid) const;
    QString GetRefSOPInstance(const QString& seriesUid, int index) const;  ///< empty outside the list
    QString GetRefFilename(const QString& seriesUid, int index) const;     ///< frame key text
    int GetIndexOfRefFile(const QString& seriesUid, const FrameKey& picture) const;  ///< 0 when absent
    bool isReferringSOPInstance(const QString& sopInstanceUid) const;
    /// The first reference to the image; nothing when there is none.
    std::optional<PRImage> FindReference(const QString& sopInstanceUid) const;
    /// @}

    /// @name Values
    /// @{
    std::optional<PRWindow> GetWindow(const PRImage& image) const;
    /// The window recorded for this very image, not for the series.
    std::optional<PRWindow> GetOwnWindow(const PRImage& image) const;
    void SetWindow(const PRImage& image, const PRWindow& window);
    /// Removes the window for the present scope, so that each image has its own again.
    void ResetWindow(const PRImage& image);

    static constexpr int NoColorScheme = -666;
    int GetColorScheme(const PRImage& image) const;
    void SetColorScheme(const PRImage& image, int scheme);

    std::optional<PRArea> GetFieldOfView(const PRImage& image) const;
    void SetFieldOfView(const PRImage& image, const PRArea& area);

    std::optional<PRTurn> GetTurn(const PRImage& image) const;
    void SetTurn(const PRImage& image, const PRTurn& turn);

    /// Kinds: 0 sharpen, 1 soften, 2 edge enhance, 3 blur, 4 low pass, 5 high pass. With scope 0 a strength
    /// is recorded for every image of the series.
    int GetFilterInt(const PRImage& image, int kind) const;
    void SetFilter(const PRImage& image, int kind, int strength);

    /// The findings on the images that the state refers to. Findings on other images are left out.
    const QList<MeasurementEntry>& Measurements() const { return m_measurements; }
    void SetMeasurements(const QList<MeasurementEntry>& entries);
    /// @}

    /// @name States of other makers
    /// @{
    PRGreyScale GreyScale(const PRImage& image) const;
    /// Vertical over horizontal size of a pixel, 1 when the state does not say.
    double PixelAspect(const PRImage& image) const;
    /// @}

private:
    struct Record {  ///< what is recorded for the series, or for one image
        std::optional<PRWindow> window;
        std::optional<int> scheme;
        std::optional<PRArea> area;
        std::optional<PRTurn> turn;
        std::array<int, 6> filters{};

        void Clear(PRGroups groups);
        void Take(const Record& other, PRGroups groups);
        PRGroups Groups() const;
    };
    using ImageId = std::pair<QString, int>;  ///< SOP Instance UID and frame; frame 0: all frames
    struct Series {
        QString uid;
        QList<PRImage> images;
        QHash<ImageId, int> byKey;  ///< file and frame to the place in the list, from 1
    };
    friend class PRFileReader;
    friend class PRFileWriter;

    template <class Value>
    std::optional<Value> OwnValue(std::optional<Value> Record::*member, const PRImage& image) const;
    template <class Value>
    std::optional<Value> Recorded(std::optional<Value> Record::*member, const PRImage& image) const;
    void NoteChange(PRGroups groups);
    template <class Value>
    void Store(PRGroup group, std::optional<Value> Record::*member, const PRImage& image,
               const std::optional<Value>& value);
    void Forget();  ///< forgets everything but the dataset
    PRGroups RecordedGroups() const;
    Series* FindSeries(const QString& uid);
    const Series* FindSeries(const QString& uid) const;

    bool m_own = true;
    int m_scope = 0;
    PRGroups m_label = PRGroup::All;
    Record m_forSeries;
    QHash<ImageId, Record> m_forImages;
    std::vector<Series> m_series;
    QSet<ImageId> m_references;
    QHash<QString, PRImage> m_firstReference;  ///< by SOP Instance UID
    QList<MeasurementEntry> m_measurements;    ///< findings on referenced images
};
