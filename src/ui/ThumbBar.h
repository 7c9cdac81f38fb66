#pragma once

#include <QImage>
#include <QPoint>
#include <QString>
#include <QStringList>
#include <QWidget>

class QProgressBar;
class ThumbList;

/// One thumbnail of a TThumbBar.
///
/// Its ID is the series number, "/" and the number of the sequence within the series: "1/0", "1/1", "2/0".
struct TThumbImage {
    QString ID{};
    QImage Picture{};       ///< any size; fitted once when added. Null: a series that is still being fetched
    QString Description{};  ///< tool tip
    QString Count{};        ///< drawn in the corner: "12", "1/40"
    QString SeriesInstanceUID{};
    bool IsMemberOfSequenceGroup = false;  ///< gets the multi-phase button
    int Monitor = 0;                       ///< 1 or 2: a small monitor is drawn in front of Count
    bool IsPale = false;                   ///< the series is in no view
};

/// The strip of pictures of a study's series: an orange frame around the current one, a turning ring in those
/// that are still being fetched. Pictures can be dragged (ThumbDrag) and opened by double click or Enter.
///
/// Filled by Clear, SetNumberOfThumbs, AddThumbnail for each, RefreshThumbs. It asks no database.
class TThumbBar : public QWidget {
    Q_OBJECT
public:
    explicit TThumbBar(QWidget* parent = nullptr);
    ~TThumbBar() override;

    /// Empties the bar, ID and StudyInstanceUID too.
    void Clear();
    /// How many thumbnails follow: their size depends on it.
    void SetNumberOfThumbs(int NumberOfThumbs);
    void AddThumbnail(const TThumbImage& thumb);
    /// Shows what was added since the last call.
    void RefreshThumbs();
    /// Gives a shown thumbnail its picture when that has come later. Without effect for an unknown ID.
    void SetPicture(const QString& ID, const QImage& picture);
    /// Edge of one cell, frame included, in pixels.
    int GetThumbSize() const;

    /// Frames the thumbnail and scrolls to it. Sequence parts are counted from the thumbnail "n/0" of their
    /// series. An unknown ID takes the frame away, and FullFocusedThumbID stays.
    void FocusThumb(const QString& ID);
    /// The series number in the ID of the focused thumbnail: "2" for "2/1". For an ID without "/", the place
    /// of the thumbnail in the bar, from 0, or "-1" when the bar does not have it.
    QString FocusedThumbID() const;
    QString FullFocusedThumbID() const { return FFocusedThumbID; }

    /// The values of a thumbnail by its ID; an unknown ID gives a null image, an empty text or 0.
    QImage GetThumb(const QString& ID) const;
    QString GetThumbDescription(const QString& ID) const;
    QString GetSerInstUID(const QString& ID) const;
    int GetThumbSequenceID(const QString& ID) const;
    /// The series number of the last thumbnail with that UID; -1 when none has it.
    int GetThumbSeriesID(const QString& SerInstUID) const;
    int GetThumbCount() const;
    QStringList GetAllSeriesDescriptions() const;
    QStringList GetAllSeriesThumbIDs() const;

    /// Shows or hides the thin bar at the lower edge, for a retrieve that brings another study. It keeps
    /// moving until SetProgress is called.
    void ShowProgressBar(bool Enable);
    void SetProgress(int position, int maximum);

    void SetShowNumberOfImages(bool Value);
    void SetShowSeriesDescription(bool Value);  ///< shows the description as a tool tip
    void SetShowCaptions(bool Value);           ///< the description in a line below each picture
    /// The bar of the active view is a little lighter.
    void SetActive(bool Value);
    bool Active() const { return FActive; }

    QString ID, StudyInstanceUID;  ///< the study shown here; dragged thumbnails carry its UID

    QSize sizeHint() const override;

signals:
    /// The thumbnail is focused before the signal: FullFocusedThumbID tells which one it was.
    void OnDblClick();
    void OnMultiphaseButtonClick();
    /// Another thumbnail has become the current one: by the mouse, the arrow keys or FocusThumb.
    void ThumbReached(const QString& ThumbID);
    /// A press of any button on a thumbnail; does not focus it.
    void OnMouseDown(const QString& ThumbID, Qt::MouseButton button);
    /// The user asked for a menu, on a thumbnail or beside them.
    void ContextMenuRequested(const QPoint& globalPosition);

protected:
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    friend class ThumbList;
    int IndexOf(const QString& ID) const;

    ThumbList* m_list;
    QProgressBar* FProgBar;
    QString FFocusedThumbID;
    int FNumberOfThumbs = 0;
    bool FActive = false;
};
