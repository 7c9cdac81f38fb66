#pragma once

#include <QByteArray>
#include <QDateTime>
#include <QPointF>
#include <QSize>
#include <memory>
#include <optional>
#include <vector>

#include "dicom/Frames.h"
#include "picture/DicomData.h"
#include "picture/states/PresentationState.h"

class TdcmHdrObj;
struct ViewMarks;

/// A file and frame as a view shows it: read by a worker, then read only and shared between threads, cache
/// and views.
struct LoadedImage {
    enum class Kind { Picture, Report, Pdf };

    FrameKey key;
    int frameCount = 1;
    Kind kind = Kind::Picture;
    std::shared_ptr<const TdcmHdrObj> header;  ///< null for plain pictures
    DICOMdata data;
    FrameInfo info;
    PixelFramePtr frame;    ///< stored values; null when there is no picture
    PixelFramePtr picture;  ///< what is shown: the frame, in the colours of its palette when it has one
    QByteArray document;    ///< HTML of a report, or a PDF document
    enum class Problem { None, Missing, NoDicom, NoPicture, FloatValues, Undecodable };
    Problem problem = Problem::None;  ///< why there is nothing to show
    QDateTime fileTime;               ///< the file's time of change when it was read
    qint64 fileSize = 0;
};
using LoadedImagePtr = std::shared_ptr<const LoadedImage>;

/// Passes of each filter, in the order in which they are applied.
struct FilterStrengths {
    int sharpen = 0, blur = 0, edge = 0, soften = 0, lowPass = 0, highPass = 0;
    bool any() const { return *this != FilterStrengths{}; }
    bool operator==(const FilterStrengths&) const = default;
};

/// All that turns a stored value into a colour.
struct GreyScale {
    double slope = 1, intercept = 0;
    std::shared_ptr<const ValueTable> modalityTable;  ///< in place of slope and intercept
    std::shared_ptr<const ValueTable> voiTable;       ///< null when not in use
    /// The table that is applied after the window, from the state of another maker; null when there is none.
    std::shared_ptr<const ValueTable> presentationTable;
    double width = -1, center = 0;  ///< a width of 0 or below is no window
    QString function;               ///< VOI LUT Function
    int scheme = 1;                 ///< colour scheme number, see ColorSchemes.h
    bool operator==(const GreyScale&) const = default;
};

/// How corner texts look; sizes in points.
struct TextStyle {
    int color = 0xC0C0C0;  ///< 0x00BBGGRR
    bool solidBackground = false;
    int divider = 65, minSize = 4, maxSize = 50;
};

/// All that a view shows, as plain values. Copied to a linked view, rendered without a widget, handed to
/// other threads; it keeps nothing of the view it came from.
class ViewState {
public:
    LoadedImagePtr image;   ///< null: an empty view
    PixelFramePtr picture;  ///< the frame after filters; the stored frame itself without any
    DICOMdata data;         ///< the image's data, with what the view has added: pointed pixel, calibration

    GreyScale grey;
    FilterStrengths filters;
    bool flipRight = false, flipDown = false;
    double angle = 0;     ///< degrees clockwise, after the flips
    TPixelSpacing shape;  ///< proportion of a pixel

    bool fitInZoom = true;
    int zoomPct = 50;
    QPointF position;  ///< where the turned picture begins, in pixels of `client`
    QSize client;      ///< size of the view whose state this is; empty for a state made from a file

    bool showTexts = false, showOverlay = true, showShutters = true, showRuler = true;
    bool cineTexts = false, printPreview = false;
    bool realSize = false;  ///< printed in real size, so the picture itself shows lengths
    /// Whether the view shows its select box and the sign of synchronized views. Both are in the upper right
    /// corner, where texts make room for them.
    bool selectBox = false, synchronized = false;
    int tool = 0;
    std::shared_ptr<const TdcmOverlayArray> texts;
    TextStyle textStyle;
    TPatientMixInfo patientMix;
    std::shared_ptr<const ViewMarks> marks;  ///< measurements, scout lines, cursor: ViewMarks.h

    /// The part of the image to show, in a state made from a file. It is placed when the state is rendered.
    std::optional<PRArea> area;

    int rows = 0, columns = 0;     ///< grid of tiles, 0 x 0 when there is none
    std::vector<ViewState> tiles;  ///< row by row

    QString sopInstanceUid() const { return data.SopInstUID; }
    int frameNumber() const { return image ? image->key.frame : 1; }
};
