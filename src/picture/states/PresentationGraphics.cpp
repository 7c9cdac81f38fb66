/*
 * Writes measurements into a presentation state's dataset in the standard form of graphic
 * annotations. WriteGraphics first writes a shutter if every referenced image has the same one,
 * then adds one annotation item for each graphic that a measurement's kind supplies, with its
 * image reference, figure and text. The items name one shared graphic layer, which is written last
 * and only if an annotation exists. The dataset needs its character set before the call, because
 * the texts are encoded to match it.
 */
#include "picture/states/PresentationGraphics.h"

#include <algorithm>
#include <optional>
#include <set>

#include "dicom/DcmHdrObj.h"
#include "picture/measuring/Kind.h"
#include "picture/states/PresentationElements.h"

namespace {

// Annotations and the layer's own item are tied together by this name, so both must use the same
// text.
const char LayerName[] = "LAYER";
// Size of a letter in image pixels. Other programs choose the font; the box only gives the text's place.
constexpr int letterWidth = 8, letterHeight = 16;

QByteArray pairText(double x, double y) {
    return PRNumberText(x) + '\\' + PRNumberText(y);
}

TdcmHdrObj& addAnnotation(TdcmHdrObj& annotations, const QByteArray& label, const MeasurementEntry& entry,
                          const PRImage& image) {
    TdcmHdrObj& item = *annotations.AddItem();
    TdcmHdrObj& named = *item.AddSequence(PRTag::ReferencedImageSequence)->AddItem();
    named.AddTag(PRTag::ReferencedSopClassUid, image.sopClassUid.toLatin1());
    named.AddTag(PRTag::ReferencedSopInstanceUid, entry.sopUid.toLatin1());
    // Without a frame number, the reference of a single-frame image means the whole image.
    if (IsFrameOfMany(image)) named.AddTag(PRTag::ReferencedFrameNumber, QByteArray::number(entry.frame));
    item.AddTag(PRTag::GraphicLayer, LayerName);
    item.AddTag(PRTag::PrivateCreator71, PRCreator);
    item.AddTag(PRTag::MeasurementDescriptor, label);
    return item;
}

void addFigure(TdcmHdrObj& item, const QPolygonF& points, bool isEllipse) {
    if (points.isEmpty()) return;
    TdcmHdrObj& graphic = *item.AddSequence(PRTag::GraphicObjectSequence)->AddItem();
    // DICOM separates values by backslashes: the points (10, 20) and (30, 40) become 10\20\30\40,
    // with a point count of 2.
    QByteArrayList data;
    for (const QPointF& point : points) data += pairText(point.x(), point.y());
    graphic.AddTag(PRTag::GraphicUnits, "PIXEL");
    graphic.AddTag(PRTag::GraphicDimensions, "2");
    graphic.AddTag(PRTag::NumberOfGraphicPoints, QByteArray::number(points.size()));
    graphic.AddTag(PRTag::GraphicData, data.join('\\'));
    graphic.AddTag(PRTag::GraphicType, isEllipse ? "ELLIPSE" : "POLYLINE");
    // Only a closed figure has an inside that could be filled. Two equal points also count as
    // closed but enclose nothing, hence the size test.
    if (isEllipse || (points.size() > 2 && points.isClosed())) graphic.AddTag(PRTag::GraphicFilled, "N");
}

// Uses the state's character set if it has all letters: not every program looks for another character set in
// an item.
void addText(TdcmHdrObj& item, const QString& text, QPointF anchor, const QString& characterSet) {
    if (text.isEmpty()) return;
    const QStringList lines = text.split(QLatin1String("\r\n"));
    qsizetype longest = 0;
    for (const QString& line : lines) longest = std::max(longest, line.size());
    TdcmHdrObj& object = *item.AddSequence(PRTag::TextObjectSequence)->AddItem();
    object.AddTag(PRTag::BoundingBoxUnits, "PIXEL");
    object.AddTag(PRTag::AnchorPointUnits, "PIXEL");
    if (!object.AddTagUnicode(PRTag::TextValue, text, characterSet)) {
        // The item's own character set, UTF-8, holds for this text object alone.
        object.AddTag(PRTag::SpecificCharacterSet, "ISO_IR 192");
        object.AddTag(PRTag::TextValue, text.toUtf8());
    }
    object.AddTag(PRTag::BoundingBoxTopLeft, pairText(anchor.x(), anchor.y()));
    // Two lines of which the longer has 4 letters give a box of 32 by 32 pixels, for example from
    // 10\20 to 42\52.
    object.AddTag(PRTag::BoundingBoxBottomRight, pairText(anchor.x() + double(longest) * letterWidth,
                                                          anchor.y() + double(lines.size()) * letterHeight));
    object.AddTag(PRTag::BoundingBoxJustification, "LEFT");
    object.AddTag(PRTag::AnchorPoint, pairText(anchor.x(), anchor.y()));
    object.AddTag(PRTag::AnchorPointVisibility, "Y");
}

// The shutter that all images of the state have in common, if there is one.
std::optional<QRect> commonShutter(const QList<MeasurementEntry>& entries, const TdcmPRObj& state) {
    int images = 0;
    for (const QString& uid : state.ReferencedSeries()) images += state.GetRefFileCount(uid);
    // A set, so that two shutters on the same frame count as one image.
    std::set<std::pair<QString, int>> shuttered;
    std::optional<QRect> common;
    for (const MeasurementEntry& entry : entries) {
        if (entry.kind != Measurement::Shutter) continue;
        // The two points may be any opposite corners; normalized makes width and height positive
        // before rounding.
        const QRect shutter = QRectF(entry.points[0], entry.points[1]).normalized().toRect();
        if (common && *common != shutter) return std::nullopt;
        common = shutter;
        shuttered.insert({entry.sopUid, entry.frame});
    }
    // One image without a shutter is enough to write none: with three images and two shuttered
    // ones, the counts differ.
    return images > 0 && int(shuttered.size()) == images ? common : std::nullopt;
}

void writeShutter(TdcmHdrObj& dataset, const QRect& shutter) {
    dataset.AddTag(PRTag::ShutterShape, "RECTANGULAR");
    // From edges that count from 0 to edges that count from 1: x 10 and width 100 give the columns
    // 11 to 110.
    dataset.AddTag(PRTag::ShutterLeft, QByteArray::number(shutter.x() + 1));
    dataset.AddTag(PRTag::ShutterRight, QByteArray::number(shutter.x() + shutter.width()));
    dataset.AddTag(PRTag::ShutterUpper, QByteArray::number(shutter.y() + 1));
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

void WriteGraphics(TdcmHdrObj& dataset, const QList<MeasurementEntry>& measurements, const TdcmPRObj& state) {
    if (const auto shutter = commonShutter(measurements, state)) writeShutter(dataset, *shutter);

    const QString characterSet = dataset.ReadTagValue(PRTag::SpecificCharacterSet);
    TdcmHdrObj* annotations = nullptr;
    for (const MeasurementEntry& entry : measurements) {
        const auto image = state.FindReference(entry.sopUid);
        // A measurement on an image that the state does not refer to cannot be named in an
        // annotation.
        if (!image) continue;
        for (const AnnotationGraphic& graphic : KindOf(entry).Graphics(entry)) {
            if (!annotations) annotations = dataset.AddSequence(PRTag::GraphicAnnotationSequence);
            TdcmHdrObj& item = addAnnotation(*annotations, graphic.label, entry, *image);
            addFigure(item, graphic.points, graphic.isEllipse);
            addText(item, graphic.text, graphic.anchor, characterSet);
        }
    }
    if (annotations) writeLayer(dataset);
}
