#pragma once

#include <QMouseEvent>
#include <QWheelEvent>
#include <QWidget>
#include <functional>
#include <memory>
#include <optional>

#include "imageview/Tool.h"
#include "picture/DicomData.h"
#include "picture/Layer.h"
#include "picture/ViewDisplay.h"
#include "picture/ViewSettings.h"

class DocumentPanel;
class FrameSource;
class QScrollBar;
class QTimer;
class SeriesFiles;
class TdcmHdrObj;
class TdcmPRObj;
class TileGrid;
class ViewMarking;

/// Shows one image, report or document, or a grid of tiles that are views themselves.
///
/// The widget offers each event to the active tool, paints the layers in order and reports by signals. Other
/// classes do the rest: FrameSource brings pictures from workers, ViewGeometry maps points, the layers paint,
/// the tools measure.
///
///   +----------------------------------+---+
///   | layers                           | S |   S  ScrollBar, shown for series and multi-frame images
///   |   or DocumentPanel               | c |
///   |   or TileGrid: views of 1 tile   | r |
///   +----------------------------------+---+
///
/// Coordinates are device pixels of this area unless a name says otherwise. All of it belongs to the UI
/// thread.
///
/// SetFilename returns at once, and the picture comes when a worker has read it. Until then State(),
/// DicomData() and the painted picture belong to the former image. Painted tells when the new one is on the
/// screen.
class TdView : public QWidget, public ViewSettings {
    Q_OBJECT
public:
    explicit TdView(QWidget* parent = nullptr);
    ~TdView() override;

    /// @name What is shown
    /// @{
    /// Loads a file, or one frame of it ("FILE#FRMn"). Reports, PDF documents and plain pictures are shown,
    /// too. An empty name empties the view: no texts, no tiles, no synchronisation.
    void SetFilename(const QString& name);
    QString Filename() const { return m_key.file; }  ///< the file asked for last, without frame suffix
    QString getFilenameWithFRMSuffix() const;
    const FrameKey& Key() const { return m_key; }
    int ImageSlice() const { return m_key.frame; }
    int ImageMultiFrameCount() const;

    /// Sets the images of the series in this view, for steps, tiles, scroll bar and reading ahead.
    void SetFiles(std::shared_ptr<const SeriesFiles> files);
    std::shared_ptr<const SeriesFiles> Files() const { return m_files; }
    int GetRefImageCount() const;
    /// The image of this number, counted from 1; empty outside the list. Without a list the view's own file.
    QString GetRefImgFilename(int number) const;
    int LoadedImageNumber() const { return m_loadedImageNumber; }
    void SetLoadedImageNumber(int index);  ///< counted from 0; also moves the scroll bar
    void UpdateScrollBar();

    /// Reads and shows the present frame anew, with all that is recorded for it.
    void UpdateView();
    void ReloaddView();
    void UnloadPixelData();
    /// Removes the picture, also those of the tiles, until the next one is loaded.
    void ClearPicture();
    bool IsLoading() const { return m_loading; }
    void SetEmptyText(const QString& text);  ///< shown in the middle while the view is empty

    const ViewState& State() const { return m_display.State(); }
    const ViewGeometry& Geometry() const { return m_display.Geometry(); }
    const DICOMdata& DicomData() const { return State().data; }
    std::shared_ptr<const TdcmHdrObj> HdrObj() const;  ///< null without an image
    bool HasImage() const { return m_display.HasImage(); }
    /// The presentation state of the image's series; null without PresState or image. Belongs to PresState.
    TdcmPRObj* PR() const { return m_display.PR(); }
    /// Modality value at a pixel of the stored frame; 0 on colour images and outside.
    int GetPixelValue(int x, int y) const;
    /// @}

    /// Grey scale, turn, zoom, filters and what is drawn above the picture.
    ViewDisplay& Display() { return m_display; }
    const ViewDisplay& Display() const { return m_display; }

    /// @name Zoom
    /// @{
    /// Zoom about the pointer with FUseScrollZoom, else about the middle.
    void dcmZoomIn() { zoomStep(5); }
    void dcmZoomOut() { zoomStep(-5); }
    /// The upper left corner of a field around the point `x`, `y` of the view, in pixels of the turned
    /// picture. The field is kept inside the picture; `width` and `height` are reduced when they are larger.
    QPoint CalculateFOVDimension(int x, int y, int& width, int& height) const;
    /// The picture around a point of the view, with its shutters, at another zoom.
    QImage GetFOVBitmap(int zoomPct, int x, int y, int width, int height) const;
    /// @}

    /// @name Tools
    /// @{
    int Tool() const { return m_toolNumber; }
    int OldTool() const { return m_oldTool; }
    void Set_DCMtool(int number);  ///< chooses the mouse tool, also for the tiles
    void CancelTool();             ///< for Escape: an unfinished gesture leaves no trace
    /// Sets a pointer by its slot in Cursors.h. Without an image and on the select box it is the arrow.
    void SetCursor(int slot);
    void SetToolCursor();  ///< sets the pointer that belongs to the tool
    /// @}

    /// @name Tiles
    /// @{
    /// Divides the view into tiles. False, and no tiles, for 1 x 1, for reports and documents and for an
    /// impossible grid.
    bool SetTiling(int columns, int rows);
    QPoint GetTiling() const;  ///< columns, rows; 0 x 0 without tiles
    QString GetTilingAsString() const;
    QList<TdView*> Tiles() const;
    TdView* GetActiveView();
    std::shared_ptr<const TdcmHdrObj> GetActiveHdrObj() const;
    void ActivateFirstChildView();
    void DisableTileViewFrames();
    bool isTileView() const { return m_parentView != nullptr; }
    TdView* ParentView() const { return m_parentView; }
    /// @}

    /// @name Frame, selection and marks of the view itself
    /// @{
    bool isActive() const { return m_active; }
    void SetActive(bool on);
    void SetShowSelectBox(bool show);
    bool Synchronize() const { return m_synchronized; }
    void SetSynchronize(bool on);
    /// @}

    /// @name Documents
    /// @{
    bool IsPDFViewerActive() const;
    bool IsReportActive() const;
    DocumentPanel* Document() const { return m_document; }  ///< null before the first document
    /// @}

    /// Measurements, calibration, scout lines and 3D cursor.
    ViewMarking& Marking() const { return *m_marking; }

    /// Saves what is shown: ".htm" and ".html" the report, ".jpg", ".jpeg" and ".bmp" the picture, any other
    /// extension the stored pixels. Throws when the file cannot be written; an empty view writes nothing.
    void SaveToFile(const QString& fileName) const;
    QScrollBar* ScrollBar = nullptr;

    int FLoadedStudyNumber = 0, FLoadedSeriesNumber = 0;
    int FSyncOffset = 0;  ///< the image at which a coupled view without positions has begun

    /// When set, the shutter tool passes its rectangle (image pixels) to this function and adds no shutter to
    /// the image.
    std::function<void(const QRect&)> FShutterNotify;

signals:
    /// In a tiled view `view` is the tile.
    void OnMouseDown(TdView* view, QMouseEvent* event);
    void OnMouseMove(TdView* view, QMouseEvent* event);
    void OnMouseUp(TdView* view, QMouseEvent* event);
    void OnDblClick(TdView* view);
    void OnMouseWheel(TdView* view, QWheelEvent* event);
    void OnMouseEnter(TdView* view);
    void OnMouseLeave(TdView* view);
    void OndViewMouseUp(TdView* view);  ///< a gesture of the tool is complete
    void OnSelectImage(TdView* view, bool range);
    void OnDeselectImage(TdView* view, bool range);
    void OnFilenameChange(TdView* view);
    void OnScrollbarChange(TdView* view);
    void OnPRUpdate(TdView* view, int updateType);  ///< what was recorded: 1 displayed area, 6 filters
    /// `lock`: true while a tool is in use, also between the clicks of a measurement.
    void OnLockSidebars(bool lock);
    void OnCalibEnd(TdView* view);
    void OnUpdateTool(int tool);
    void OnPDFiumViewerCreate(TdView* view);
    void OnROICreate(TdView* view);
    void OnROIDelete(const QString& measurement);
    void OnROIModify(const QString& measurement);
    /// The picture with this key is on the screen, with its texts and marks.
    void Painted(TdView* view, const FrameKey& key);
    /// Window, zoom, turn or another value of the state has changed.
    void StateChanged(TdView* view);

protected:
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;
    void enterEvent(QEnterEvent* event) override;
    void leaveEvent(QEvent* event) override;

private:
    friend class TileGrid;

    void showLoaded(const LoadedImagePtr& image);
    void showFiltered(const LoadedImagePtr& image);
    void present(const LoadedImagePtr& image, const PixelFramePtr& picture);
    void showDocument(const LoadedImagePtr& image);
    void clearLatePicture();
    void leaveImage(const LoadedImage* next);
    void zoomStep(int percent);

    QSize clientSize() const;  ///< device pixels without the scroll bar
    QPoint devicePoint(QPointF position) const;
    ToolEvent toolEvent(const QMouseEvent& event) const;
    void followPointer(const ToolEvent& event);
    bool startsGesture(const QMouseEvent& event, const ToolEvent& place) const;
    QRect selectBoxRect() const;
    bool isInSelectBox(QPoint screen) const;
    void clickSelectBox(Qt::KeyboardModifiers modifiers);
    void lockSidebars();
    ViewState paintedState() const;  ///< State() with marks, tool and the signs in the upper right corner
    void paintFrame(QPainter& painter) const;
    void paintNotice(QPainter& painter) const;
    void layOut();

    FrameKey m_key;  ///< the picture asked for last; State().image is the picture shown
    bool m_loading = false;
    QString m_emptyText;
    ViewDisplay m_display;
    std::shared_ptr<const SeriesFiles> m_files;
    int m_loadedImageNumber = 0;
    std::optional<FrameKey> m_announced;  ///< the picture whose first paint has yet to send Painted
    quint64 m_generation = 0;             ///< counts the loads; late results have an earlier number

    std::unique_ptr<FrameSource> m_source;
    std::vector<std::unique_ptr<Layer>> m_layers;
    std::unique_ptr<ViewMarking> m_marking;
    std::unique_ptr<::Tool> m_tool;
    std::unique_ptr<::Tool> m_middleTool;  ///< windowing with the middle button, whatever the tool is
    ::Tool* m_gesture = nullptr;           ///< the tool that used the press; gets moves and release
    int m_toolNumber = 0, m_oldTool = 0;
    std::unique_ptr<TileGrid> m_tiles;
    TdView* m_parentView = nullptr;
    DocumentPanel* m_document = nullptr;
    QTimer* m_lateTimer = nullptr;  ///< runs out when a picture of another series has to disappear
    bool m_active = false, m_synchronized = false;
    bool m_sidebarsLocked = false;
    QPoint m_pointer;
    quint64 m_figureBefore = 0;  ///< the newest measurement when the button went down last
};

/// What a view shows right now, tiles included. UI thread only.
ViewState StateOf(const TdView& view);
