#pragma once

#include <QImage>
#include <QObject>
#include <QTimer>

#include "picture/DisplayRules.h"
#include "picture/DisplayedArea.h"
#include "picture/ViewGeometry.h"
#include "picture/pixels/Filters.h"

struct ViewSettings;

/// How one picture is shown: grey scale, turn, zoom, filters and layers above it. It is no widget: each
/// TdView has one, and a picture that is being prepared without any view can have one of its own. UI thread.
///
/// Changes take effect at once and are reported by Changed. Window, colours, turn, zoom and filters are
/// recorded in the presentation state of the image's series when the settings name a container of states.
/// With parts, the tiles of a view, changes are for all of them; turns and filters are for the active one.
///
/// Points are pixels of the area whose size SetClient gives.
class ViewDisplay : public QObject {
    Q_OBJECT
public:
    /// The settings outlive this object and may change at any time.
    explicit ViewDisplay(ViewSettings& settings, QObject* parent = nullptr);

    /// @name What is shown
    /// @{
    const ViewState& State() const { return m_state; }
    const ViewGeometry& Geometry() const { return m_geometry; }
    bool HasImage() const { return m_state.image && m_state.image->frame; }
    /// Shows an image in place of the one before, with all that is recorded for it. `filtered` is its picture
    /// after the filters that RecordedFor returns; null: the picture as it was read. Without an image nothing
    /// is shown, and the series before is forgotten. Emits no signal.
    void Show(const LoadedImagePtr& image, const PixelFramePtr& filtered = nullptr);
    /// The filters that belong to an image, whether it is shown or not yet.
    FilterStrengths RecordedFor(const LoadedImage& image);
    void SetClient(QSize size);
    /// Sets the pixel under the pointer; -1, -1 outside the image.
    void SetPointed(QPoint pixel);
    /// The rules by which other images get the look of this one, in any thread.
    DisplayRules Rules() const;
    /// @}

    /// @name Parts
    /// @{
    /// New parts, row by row, not owned; they take over what the whole view has switched on. `grid`: columns
    /// and rows.
    void SetParts(const QList<ViewDisplay*>& parts, QSize grid);
    void SetActive(bool on) { m_active = on; }  ///< whether turns and filters are for this part
    /// @}

    /// @name Grey scale
    /// @{
    double WindowWidth() const { return m_state.grey.width; }
    double WindowCenter() const { return m_state.grey.center; }
    void SetWindow(double width, double center);
    /// Sets the window while the mouse is down. Only repeats the mapping to greys, and records nothing.
    void DragWindow(double width, double center);
    void ResetWindowValues();
    /// The windows that the reader has chosen here for the series shown. An empty display that gets them with
    /// SetWindows uses them when it shows the series again.
    const WindowMemory& Windows() const { return m_memory.windows; }
    void SetWindows(const WindowMemory& windows) { m_memory.windows = windows; }
    void SetUseVoiLut(bool use);
    bool UseVoiLut() const { return m_memory.useVoiLut; }
    int ColorScheme() const { return m_state.grey.scheme; }
    void SetColorScheme(int scheme);
    /// @}

    /// @name Flips and rotation
    /// @{
    bool ImageFlipRight() const { return turned().flipRight; }
    bool ImageFlipDown() const { return turned().flipDown; }
    double ImageRotationAngle() const { return turned().angle; }
    void SetImageFlipRight(bool flip);
    void SetImageFlipDown(bool flip);
    void SetImageRotationAngle(double degrees);
    void ResetFlipAndAngle();
    /// @}

    /// @name Zoom and position
    /// @{
    int ImageZoomPct() const { return m_state.zoomPct; }
    bool FitInZoom() const { return m_state.fitInZoom; }
    void SetFitInZoom(bool fit);
    void SetCenterImage(bool center);
    void AdjustImageToZoomPct(int percent);  ///< zooms about the middle of the view
    /// Zooms this picture alone by a step of the wheel. Recorded when no further step follows.
    void StepZoom(int percent, QPointF about);
    /// Zooms for a tool. The picture's point under `about` stays there, and nothing is recorded before
    /// StorePRDisplayedArea.
    void ZoomTo(double percent, QPointF about);
    void MoveTo(QPointF position);
    /// Zoom and position, for taking a change back. Setting them records nothing.
    Placement GetPlacement() const { return {m_state.fitInZoom, m_state.zoomPct, m_state.position}; }
    void SetPlacement(const Placement& placement);
    void StorePRDisplayedArea();
    /// @}

    /// @name Filters. `renew` sets a strength instead of adding to it.
    /// @{
    void DCMSoftenImage(int amount, bool renew = false) { applyFilter(Filter::Soften, amount, renew); }
    void DCMSharpenImage(int amount, bool renew = false) { applyFilter(Filter::Sharpen, amount, renew); }
    void DCMEdgeEnhance(int amount, bool renew = false) { applyFilter(Filter::EdgeEnhance, amount, renew); }
    void DCMBlurImage(int amount, bool renew = false) { applyFilter(Filter::Blur, amount, renew); }
    void DCMLowPassFilter(int cutoff, bool renew = false) { applyFilter(Filter::LowPass, cutoff, renew); }
    void DCMHighPassFilter(int cutoff, bool renew = false) { applyFilter(Filter::HighPass, cutoff, renew); }
    void DCMSlightlySoftenImage(int amount, bool renew = false);  ///< this filter is not recorded
    void DCMResetAllFilter();
    /// @}

    /// @name What is drawn above the picture
    /// @{
    bool ShowOverlay() const { return m_state.showTexts; }
    void SetShowOverlay(bool show);             ///< corner texts
    void SetTextStyle(const TextStyle& style);  ///< size and colour of all texts in the picture
    void SetShowBitmapOverlay(bool show);
    void SetShowEmbeddedShutters(bool show);
    void SetShowRuler(bool show);
    void SetCineOverlay(bool cine);
    void SetPrintPreviewMode(bool on);
    void SetOverlayFormats(const TdcmOverlayArray& formats);
    /// @}

    /// @name Presentation state
    /// @{
    /// The state of the shown image's series, which the container owns. Null without a container or image.
    TdcmPRObj* PR() const;
    int Scope() const { return m_memory.forImage ? 1 : 0; }
    void SetScope(int value);  ///< 1: changes hold for the image, 0: for its series
    /// @}

    /// The whole picture at 100 % with its window, without texts, marks and shutters.
    QImage GetOriginalBitmap() const;
    /// Makes a text part of the shown pixels: upper left corner and height in image pixels. The file and
    /// other displays do not change; showing the image again removes the text.
    void BurnAnnotationIntoBuffer(const QString& text, int x, int y, int size);

signals:
    void Changed();
    void Filtered();                ///< a filter has changed the picture; Changed follows
    void Recorded(int updateType);  ///< 1 displayed area, 6 filter
    void SeriesChanged();           ///< a change was recorded for the series, so its other views load again

private:
    ViewDisplay* activePart() const;  ///< null when no part is active
    const ViewState& turned() const { return activePart() ? activePart()->m_state : m_state; }
    template <class... Values, class... Given>
    void inParts(void (ViewDisplay::*change)(Values...), const Given&... values);
    template <class Value>
    void setInAll(Value ViewState::*member, const Value& value);
    template <class Change>
    void record(const Change& change);
    TdcmPRObj* presentationFor(const LoadedImage& image);
    DisplayMemory memoryWithWishes() const;
    void setTurn(bool flipRight, bool flipDown, double degrees);
    void refreshZoom();
    void applyFilter(Filter filter, int strength, bool renew);
    void showFiltered(const PixelFramePtr& picture);

    ViewSettings& m_settings;
    ViewState m_state;
    ViewGeometry m_geometry;
    DisplayMemory m_memory;
    QList<ViewDisplay*> m_parts;
    bool m_active = false;
    QTimer m_zoomTimer;  ///< runs from the last step of a zoom until it is recorded
};
