#include "picture/states/PresentationGraphics.h"

#include <QPolygon>
#include <algorithm>
#include <cmath>
#include <optional>
#include <set>
#include <utility>

#include "dicom/DcmHdrObj.h"
#include "picture/layers/CornerTextTemplate.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/states/PresentationElements.h"

namespace {

const char LayerName[] = "LAYER";
// Size of a letter in image pixels: other programs choose the font, the box only tells them where the text
// stands.
constexpr int letterWidth = 8, letterHeight = 16;

QByteArray pairText(double x, double y) {
    return PRNumberText(x) + '\\' + PRNumberText(y);
}

// The annotation items of one measurement.
class MeasurementGraphics {
public:
    MeasurementGraphics(TdcmHdrObj& annotations, const MeasurementEntry& entry, const PRImage& image)
        : m_annotations(annotations), m_entry(entry), m_image(image) {}

    static bool Knows(const MeasurementEntry& entry) {
        return entry.norbergPart == 0 && entry.kind != Measurement::Polygon &&
               entry.kind != Measurement::Shutter && !entry.IsCalibration();
    }

    void Write() {
        const QList<QPoint>& p = m_entry.points;
        switch (m_entry.kind) {
            case Measurement::Distance:
                AddPolyLine("LENGHT", {p[0], p[1]}, m_entry.text, p[1]);
                break;
            case Measurement::Annotation:
                AddPolyLine("ANNOTATION", p[0] == p[1] ? QPolygon() : QPolygon({p[0], p[1]}), m_entry.text,
                            p[0]);
                break;
            case Measurement::Rectangle:
            case Measurement::Ellipse:
                WriteRegion(QRect(p[0], p[1]));
                break;
            case Measurement::Angle:
            case Measurement::InteriorAngle:
                WriteLines("ANGLE");
                break;
            case Measurement::Ratio:
                WriteLines("RATIO");
                break;
            case Measurement::Perpendicular:
                WriteLines("PERPEND");
                break;
            case Measurement::CobbAngle:
                WriteCobbAngle();
                break;
            default:
                break;
        }
    }

private:
    void WriteRegion(const QRect& corners) {
        const QString text = m_entry.text.isEmpty() ? QString()
                                                    : QStringLiteral("Mean: %1\r\nMin\\Max: %2\\%3")
                                                          .arg(m_entry.text, GeneralNumber(m_entry.minimum),
                                                               GeneralNumber(m_entry.maximum));
        const int x1 = corners.left(), y1 = corners.top(), x2 = m_entry.points[1].x(),
                  y2 = m_entry.points[1].y();
        if (m_entry.kind == Measurement::Rectangle) {
            AddPolyLine("RECTROI", QPolygon({{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}, {x1, y1}}), text,
                        {x2, y2});
            return;
        }
        // Ends of the longer axis first, then those of the shorter one.
        const double cx = (x1 + x2) / 2.0, cy = (y1 + y2) / 2.0;
        const QList<QPointF> across{{double(x1), cy}, {double(x2), cy}},
            upright{{cx, double(y1)}, {cx, double(y2)}};
        const bool wide = std::abs(x2 - x1) >= std::abs(y2 - y1);
        TdcmHdrObj& item = AddAnnotation("ROUNDROI");
        AddGraphic(item, "ELLIPSE", wide ? across + upright : upright + across);
        AddText(item, text, {x2, y2});
    }

    void WriteLines(const QByteArray& name) {
        const QList<QPoint>& p = m_entry.points;
        AddPolyLine(name + "-L1", {p[0], p[1]}, m_entry.text, p[1]);
        AddPolyLine(name + "-L2", {p[2], p[3]});
        if (m_entry.kind == Measurement::Angle && p[4] != QPoint()) WriteCutPoint(p[4]);
    }

    void WriteCobbAngle() {
        const QList<QPoint>& p = m_entry.points;
        AddPolyLine("COBBANGLE-L1", {p[0], p[1]});
        AddPolyLine("COBBANGLE-L2", {p[2], p[3]});
        AddPolyLine("COBBANGLE-L3", {p[5], p[6]});
        AddPolyLine("COBBANGLE-L4", {p[7], p[8]}, m_entry.text, p[8]);
    }

    // From the nearer end of each line to where the lines meet.
    void WriteCutPoint(QPoint cut) {
        const auto nearer = [&](QPoint a, QPoint b) {
            return (a - cut).manhattanLength() < (b - cut).manhattanLength() ? a : b;
        };
        const QList<QPoint>& p = m_entry.points;
        AddPolyLine("CUTPOINT", {nearer(p[0], p[1]), cut, nearer(p[2], p[3])});
    }

    void AddPolyLine(const QByteArray& label, const QPolygon& line, const QString& text = {},
                     QPoint anchor = {}) {
        TdcmHdrObj& item = AddAnnotation(label);
        if (!line.isEmpty()) AddGraphic(item, "POLYLINE", QPolygonF(line));
        AddText(item, text, anchor);
    }

    TdcmHdrObj& AddAnnotation(const QByteArray& label) {
        TdcmHdrObj& item = *m_annotations.AddItem();
        TdcmHdrObj& named = *item.AddSequence(PRTag::ReferencedImageSequence)->AddItem();
        named.AddTag(PRTag::ReferencedSopClassUid, m_image.sopClassUid.toLatin1());
        named.AddTag(PRTag::ReferencedSopInstanceUid, m_entry.sopUid.toLatin1());
        if (IsFrameOfMany(m_image))
            named.AddTag(PRTag::ReferencedFrameNumber, QByteArray::number(m_entry.frame));
        item.AddTag(PRTag::GraphicLayer, LayerName);
        item.AddTag(PRTag::PrivateCreator71, PRCreator);
        item.AddTag(PRTag::MeasurementDescriptor, label);
        return item;
    }

    static void AddGraphic(TdcmHdrObj& item, const QByteArray& type, const QList<QPointF>& points) {
        TdcmHdrObj& graphic = *item.AddSequence(PRTag::GraphicObjectSequence)->AddItem();
        QByteArrayList data;
        for (const QPointF& point : points) data += pairText(point.x(), point.y());
        graphic.AddTag(PRTag::GraphicUnits, "PIXEL");
        graphic.AddTag(PRTag::GraphicDimensions, "2");
        graphic.AddTag(PRTag::NumberOfGraphicPoints, QByteArray::number(points.size()));
        graphic.AddTag(PRTag::GraphicData, data.join('\\'));
        graphic.AddTag(PRTag::GraphicType, type);
        const bool closed = type == "ELLIPSE" || (points.size() > 2 && points.first() == points.last());
        if (closed) graphic.AddTag(PRTag::GraphicFilled, "N");
    }

    static void AddText(TdcmHdrObj& item, const QString& text, QPoint anchor) {
        if (text.isEmpty()) return;
        const QStringList lines = text.split(QLatin1String("\r\n"));
        qsizetype longest = 0;
        for (const QString& line : lines) longest = std::max(longest, line.size());
        TdcmHdrObj& object = *item.AddSequence(PRTag::TextObjectSequence)->AddItem();
        object.AddTag(PRTag::SpecificCharacterSet, "ISO_IR 192");
        object.AddTag(PRTag::BoundingBoxUnits, "PIXEL");
        object.AddTag(PRTag::AnchorPointUnits, "PIXEL");
        object.AddTag(PRTag::TextValue, text.toUtf8());
        object.AddTag(PRTag::BoundingBoxTopLeft, pairText(anchor.x(), anchor.y()));
        object.AddTag(PRTag::BoundingBoxBottomRight,
                      pairText(anchor.x() + double(longest) * letterWidth,
                               anchor.y() + double(lines.size()) * letterHeight));
        object.AddTag(PRTag::BoundingBoxJustification, "LEFT");
        object.AddTag(PRTag::AnchorPoint, pairText(anchor.x(), anchor.y()));
        object.AddTag(PRTag::AnchorPointVisibility, "Y");
    }

    TdcmHdrObj& m_annotations;
    const MeasurementEntry& m_entry;
    const PRImage& m_image;
};

// The rectangle that hides the same of every picture, if there is one.
std::optional<QRect> commonShutter(const QList<MeasurementEntry>& entries, const TdcmPRObj& state) {
    int images = 0;
    for (const QString& uid : state.ReferencedSeries()) images += state.GetRefFileCount(uid);
    std::set<std::pair<QString, int>> shuttered;
    std::optional<QRect> common;
    for (const MeasurementEntry& entry : entries) {
        if (entry.kind != Measurement::Shutter) continue;
        const QPoint a = entry.points[0], b = entry.points[1];
        const QRect shutter(QPoint(std::min(a.x(), b.x()), std::min(a.y(), b.y())),
                            QSize(std::abs(a.x() - b.x()), std::abs(a.y() - b.y())));
        if (common && *common != shutter) return std::nullopt;
        common = shutter;
        shuttered.insert({entry.sopUid, entry.frame});
    }
    return images > 0 && int(shuttered.size()) == images ? common : std::nullopt;
}

void writeShutter(TdcmHdrObj& dataset, const QRect& shutter) {
    dataset.AddTag(PRTag::ShutterShape, "RECTANGULAR");
    dataset.AddTag(PRTag::ShutterLeft, QByteArray::number(shutter.x()));
    dataset.AddTag(PRTag::ShutterRight, QByteArray::number(shutter.x() + shutter.width()));
    dataset.AddTag(PRTag::ShutterUpper, QByteArray::number(shutter.y()));
    dataset.AddTag(PRTag::ShutterLower, QByteArray::number(shutter.y() + shutter.height()));
    dataset.AddTag(PRTag::ShutterValue, "0");
}

void writeLayer(TdcmHdrObj& dataset) {
    TdcmHdrObj& layer = *dataset.AddSequence(PRTag::GraphicLayerSequence)->AddItem();
    layer.AddTag(PRTag::GraphicLayer, LayerName);
    layer.AddTag(PRTag::GraphicLayerOrder, "1");
    layer.AddTag(PRTag::GraphicLayerGrayscale, "56535");
}

}  // namespace

void WriteGraphics(TdcmHdrObj& dataset, const QStringList& measurements, const TdcmPRObj& state) {
    QList<MeasurementEntry> entries;
    for (const QString& text : measurements)
        if (const auto entry = ReadEntry(text)) entries += *entry;
    if (const auto shutter = commonShutter(entries, state)) writeShutter(dataset, *shutter);

    TdcmHdrObj* annotations = nullptr;
    for (const MeasurementEntry& entry : entries) {
        const auto image = state.FindReference(entry.sopUid);
        if (!image || !MeasurementGraphics::Knows(entry)) continue;
        if (!annotations) annotations = dataset.AddSequence(PRTag::GraphicAnnotationSequence);
        MeasurementGraphics(*annotations, entry, *image).Write();
    }
    if (annotations) writeLayer(dataset);
}
