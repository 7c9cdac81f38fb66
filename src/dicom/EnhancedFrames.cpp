// What a header says of each frame: from the functional groups of enhanced objects, else from its top level.
#include <QLocale>
#include <algorithm>
#include <cmath>

#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderState.h"
#include "dicom/SlicePosition.h"
#include "dicom/ValueTables.h"
#include "dicom/Vec3.h"

namespace {

constexpr TTagArray perFrameGroups{0x5200, 0x9230}, sharedGroups{0x5200, 0x9229};
constexpr TTagArray planeOrientation{0x0020, 0x9116}, planePosition{0x0020, 0x9113},
    pixelMeasures{0x0028, 0x9110};
constexpr TTagArray frameContent{0x0020, 0x9111}, frameWindow{0x0028, 0x9132},
    valueTransformation{0x0028, 0x9145};
constexpr TTagArray frameGeometry{0x0020, 0x9171}, pixelDataProperties{0x0028, 0x9443};
constexpr TTagArray orientationTag{0x0020, 0x0037}, positionTag{0x0020, 0x0032}, spacingTag{0x0028, 0x0030};
constexpr TTagArray thicknessTag{0x0018, 0x0050}, locationTag{0x0020, 0x1041};
constexpr TTagArray centerTag{0x0028, 0x1050}, widthTag{0x0028, 0x1051}, functionTag{0x0028, 0x1056};
constexpr TTagArray slopeTag{0x0028, 0x1053}, interceptTag{0x0028, 0x1052}, typeTag{0x0028, 0x1054};
constexpr TTagArray modalityTables{0x0028, 0x3000}, voiTables{0x0028, 0x3010};
constexpr TTagArray gridFrameOffsets{0x3004, 0x000C}, doseGridScaling{0x3004, 0x000E};

// The first item of a functional group: the frame's own, else the one that all frames share.
const TdcmHdrObj* functionalGroup(const TdcmHdrObj& header, int frame, TTagArray group) {
    // The order of this list is the order of precedence. A frame's own item that lacks the group
    // falls through to the shared item, which is always item 1 whatever the frame. Frames count
    // from 1 here.
    for (const TdcmHdrObj* item :
         {header.GetSubSequenceItem(perFrameGroups, frame), header.GetSubSequenceItem(sharedGroups, 1)})
        if (const TdcmHdrObj* found = item ? item->GetSubSequenceItem(group, 1) : nullptr) return found;
    return nullptr;
}

// A missing group, a missing element and an empty element all give an empty text. Once the frame's
// own item has the group, the shared one is not consulted, even for an element that the frame's
// group lacks.
QString groupValue(const TdcmHdrObj& header, int frame, TTagArray group, TTagArray tag) {
    const TdcmHdrObj* item = functionalGroup(header, frame, group);
    return item ? item->ReadTagValue(tag) : QString();
}

// All or nothing: "1\2\x" gives an empty list, and so does an empty text, because splitting it
// yields one part that is not a number. Callers therefore only need to check the size.
std::vector<double> numbers(const QString& text) {
    std::vector<double> values;
    for (const QString& part : text.split('\\')) {
        bool isNumber = false;
        const double value = part.trimmed().toDouble(&isNumber);
        if (!isNumber) return {};
        values.push_back(value);
    }
    return values;
}

// The normal of a plane; zero unless there are exactly six direction cosines.
Vec3 planeNormal(const QString& orientation) {
    const std::vector<double> v = numbers(orientation);
    // The first three cosines run along one image axis, the last three along the other.
    // 1\0\0\0\1\0 gives the normal (0, 0, 1). The product is not scaled to length 1.
    return v.size() == 6 ? Vec3{v[0], v[1], v[2]}.cross({v[3], v[4], v[5]}) : Vec3{};
}

// Unreadable input gives 0, which cannot be told from a plane through the origin.
double planeDistance(const QString& orientation, const QString& position) {
    const std::vector<double> p = numbers(position);
    return p.size() == 3 ? planeNormal(orientation).dot({p[0], p[1], p[2]}) : 0;
}

QString calculatedLocation(const FrameInfo& info) {
    const std::vector<double> d = numbers(info.orientation), p = numbers(info.position);
    // A normal other than zero proves that the orientation has six numbers, so this check has to
    // come before d is indexed below.
    if (planeNormal(info.orientation) == Vec3{} || p.size() != 3) return {};
    const double exact = SlicePositionOf({d[0], d[1], d[2]}, {d[3], d[4], d[5]}, {p[0], p[1], p[2]});
    const double location = std::round(exact * 1000) / 1000;
    // Rounding can leave a negative zero: -0.0002 becomes -0, which would be shown as "-0". The
    // comparison turns it into plain 0. The shortest form writes 12.5, not 12.500.
    return QString::number(location == 0 ? 0 : location, 'f', QLocale::FloatingPointShortest);
}

void readWindow(const TdcmHdrObj& object, FrameInfo& info) {
    // Several windows can be listed; only the first is taken. A text that is not a number counts
    // as 0.
    info.windowCenter = object.ReadTagValue(centerTag, 1).toDouble();
    info.windowWidth = object.ReadTagValue(widthTag, 1).toDouble();
    info.voiFunction = object.ReadTagValue(functionTag);
}

void readRescale(const TdcmHdrObj& object, FrameInfo& info) {
    bool isNumber = false;
    const double slope = object.ReadTagValue(slopeTag).toDouble(&isNumber);
    // A slope that is missing, unreadable or 0 becomes 1, since 0 would map every stored value to
    // the intercept. All three fields are overwritten, so an object without an intercept sets it
    // to 0.
    info.slope = isNumber && slope != 0 ? slope : 1;
    info.intercept = object.ReadTagValue(interceptTag).toDouble();
    info.rescaleType = object.ReadTagValue(typeTag).trimmed();
}

// Moves the position along the normal of the plane.
void moveAcross(double distance, FrameInfo& info) {
    const std::vector<double> from = numbers(info.position);
    const Vec3 normal = planeNormal(info.orientation);
    // Without three coordinates or a usable plane the old position stays as it is.
    if (from.size() != 3 || normal == Vec3{}) return;
    const Vec3 place = Vec3{from[0], from[1], from[2]} + normal * distance;
    const auto text = [](double value) { return QString::number(value, 'g', 12); };
    // Written back as header text, since later steps parse the position again. From 0\0\10 with
    // the normal (0, 0, 1), a distance of 5 gives 0\0\15.
    info.position = text(place.x) + '\\' + text(place.y) + '\\' + text(place.z);
}

// Sets the position of a plane of a dose grid, whose header only has its distance from the first plane.
void placeOnGrid(const std::vector<double>& offsets, size_t frame, FrameInfo& info) {
    // Offsets count relative to the first, so the first frame stays where the header puts it: with
    // 10\12.5\15 the third frame moves by 5. Frames beyond the list keep their position.
    if (frame < offsets.size()) moveAcross(offsets[frame] - offsets[0], info);
}

// Places the slices that were reconstructed from a gamma camera's pictures. The first one's plane is that of
// its detector. In pictures from outside, devices may write any orientation there, so those get no plane.
void placeReconstructed(const TdcmHdrObj& header, std::vector<FrameInfo>& frames) {
    // The third value of the image type decides, as in ORIGINAL\PRIMARY\RECON TOMO\EMISSION.
    if (!header.ReadTagValue(0x0008, 0x0008).section('\\', 2, 2).trimmed().startsWith("RECON")) return;
    const std::vector<double> detectors = numbers(header.ReadTagValue(0x0054, 0x0020)),
                              slices = numbers(header.ReadTagValue(0x0054, 0x0080));
    const double spacing = header.ReadTagValue(0x0018, 0x0088).toDouble();
    // Several frames can only be told apart with a slice number for each and a distance between
    // slices. If either is missing, none is placed. A single frame needs neither.
    if (frames.size() > 1 && (slices.size() != frames.size() || spacing == 0)) return;
    for (size_t i = 0; i < frames.size(); ++i) {
        // Frames beyond the end of the detector list use detector 1; item numbers count from 1.
        const int number = i < detectors.size() ? int(detectors[i]) : 1;
        const TdcmHdrObj* detector = header.GetSubSequenceItem({0x0054, 0x0022}, number);
        if (!detector || detector->ReadTagValue(positionTag).isEmpty()) continue;
        frames[i].orientation = detector->ReadTagValue(orientationTag);
        frames[i].position = detector->ReadTagValue(positionTag);
        // Works on the plane assigned just above, so it has to come last. With slice numbers 1\2\3
        // and a spacing of 4, the third frame moves by 8 along the normal.
        if (i < slices.size()) moveAcross((slices[i] - slices[0]) * spacing, frames[i]);
    }
}

FrameInfo topLevelInfo(const TdcmHdrObj& header) {
    FrameInfo info;
    info.orientation = header.ReadTagValue(orientationTag);
    info.position = header.ReadTagValue(positionTag);
    info.pixelSpacing = header.ReadTagValue(spacingTag);
    info.sliceThickness = header.ReadTagValue(thicknessTag);
    info.sliceLocation = header.ReadTagValue(locationTag);
    info.acquisitionTime = header.ReadTagValue(0x0008, 0x002A);
    // Date and time are joined without a separator, which gives the same form as the combined
    // element that is tried first.
    if (info.acquisitionTime.isEmpty())
        info.acquisitionTime = header.ReadTagValue(0x0008, 0x0022) + header.ReadTagValue(0x0008, 0x0032);
    readWindow(header, info);
    readRescale(header, info);
    // Dose grids scale their values with an element of their own, which takes the place of the
    // slope. This has to follow readRescale, which would overwrite it.
    if (const double dose = header.ReadTagValue(doseGridScaling).toDouble(); dose > 0) info.slope = dose;
    const bool isSigned = header.ReadTagValue(0x0028, 0x0103) == "1";
    info.modalityTable = ReadValueTable(header, modalityTables, isSigned);
    // The second table receives rescaled values. They can be negative when the pixels are signed
    // or the rescale goes below zero, as for unsigned pixels with an intercept of -1024. After a
    // modality table the flag is false. Both the rescale and the modality table must therefore be
    // read first.
    info.voiTable = ReadValueTable(header, voiTables,
                                   !info.modalityTable && (isSigned || info.intercept < 0 || info.slope < 0));
    return info;
}

// Values in the functional groups replace those of the top level.
void readGroups(const TdcmHdrObj& header, int frame, FrameInfo& info) {
    // An empty value in a group does not erase what the top level gave.
    const auto take = [&](QString& field, TTagArray group, TTagArray tag) {
        const QString value = groupValue(header, frame, group, tag);
        if (!value.isEmpty()) field = value;
    };
    take(info.orientation, planeOrientation, orientationTag);
    take(info.position, planePosition, positionTag);
    take(info.pixelSpacing, pixelMeasures, spacingTag);
    take(info.sliceThickness, pixelMeasures, thicknessTag);
    take(info.sliceLocation, frameGeometry, locationTag);
    take(info.acquisitionTime, frameContent, {0x0018, 0x9074});
    // Window and rescale are replaced as a whole, unlike the fields above: an element missing from
    // the group takes its default instead of the top level's value.
    if (const TdcmHdrObj* window = functionalGroup(header, frame, frameWindow)) readWindow(*window, info);
    if (const TdcmHdrObj* rescale = functionalGroup(header, frame, valueTransformation))
        readRescale(*rescale, info);
    if (const TdcmHdrObj* content = functionalGroup(header, frame, frameContent)) {
        const auto number = [&](int element) {
            const QString text = content->ReadTagValue(0x0020, element);
            // -1 stands for a number that the header does not give, so that it differs from a
            // stored 0.
            return text.isEmpty() ? -1 : text.toInt();
        };
        info.stackId = content->ReadTagValue(0x0020, 0x9056);
        info.inStackPosition = number(0x9057);
        info.temporalPosition = number(0x9128);
    }
}

}  // namespace

// Passes the number in the header to BelievableFrames, together with what the pixel data has room
// for, counted in fragments, bytes or bits. A missing, unreadable or small number means one frame.
int TdcmHdrObj::FrameCount() const {
    const auto number = [this](int element) { return ReadTagValue(0x0028, element).toLongLong(); };
    const qint64 claimed = number(0x0008);
    if (claimed < 2) return 1;
    const ElementRef pixels = GetObject({0x7FE0, 0x0010});
    // Each compressed frame has at least one fragment, behind the table of their offsets.
    if (pixels.sequence && pixels.sequence->HasItems())
        return BelievableFrames(claimed, pixels.sequence->ItemsCount() - 1, 1);
    // Here reading stopped before the fragments, so they cannot be counted; the bytes from the
    // pixels to the end of the file are the measure instead.
    if (pixels.sequence && m_file && m_file->options.endsAtPixels)
        return BelievableFrames(claimed, m_file->age.Size - ImageOffset());
    // Rows, columns, samples and allocated bits of one frame: 512 x 512 x 1 x 16 gives 4194304.
    // Counting in bits keeps frames of single bits exact.
    const qint64 bits = number(0x0010) * number(0x0011) * number(0x0002) * number(0x0100);
    if (ImageSize() == 0 || bits <= 0) return BelievableFrames(claimed);
    // A file can end before the length that its pixel element states, so the smaller of the two
    // counts below.
    const qint64 inFile = m_file->age.Size > 0 ? m_file->age.Size - ImageOffset() : ImageSize();
    // Colours can be stored for two pixels at a time; frames of single bits follow each other within a byte.
    const qint64 smallest = ReadTagValue(0x0028, 0x0004) == "YBR_FULL_422" ? bits / 3 * 2 : bits;
    // The byte count is turned into bits to match the frame size: 1048576 bytes are 8388608 bits,
    // room for two frames of 4194304.
    return BelievableFrames(claimed, 8 * std::min(ImageSize(), inFile), smallest);
}

// Builds the table on the first call and keeps it in the file's state; later calls return the same
// table without reading the header again. Each frame starts as a copy of the top level, and the
// steps that follow refine it in a fixed order.
FrameTable TdcmHdrObj::Frames() const {
    FileState& state = State();
    if (state.frames) return state.frames;
    const FrameInfo common = topLevelInfo(*this);
    const bool hasGroups = TagExists(perFrameGroups) || TagExists(sharedGroups);
    const std::vector<double> offsets = numbers(ReadTagValue(gridFrameOffsets));
    std::vector<FrameInfo> frames(size_t(FrameCount()), common);
    // Comes before the functional groups, so that a plane given there replaces the one derived
    // from the detector.
    placeReconstructed(*this, frames);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (hasGroups) readGroups(*this, int(i) + 1, frames[i]);
        placeOnGrid(offsets, i, frames[i]);
        // Last, because it needs the final orientation and position. A location that the header
        // states is kept.
        if (frames[i].sliceLocation.isEmpty()) frames[i].sliceLocation = calculatedLocation(frames[i]);
    }
    state.frames = std::make_shared<std::vector<FrameInfo>>(std::move(frames));
    return state.frames;
}

bool TdcmHdrObj::IsEnhSOPC() const {
    return IsEnhSOPC(ReadTagValue(0x0008, 0x0016));
}

bool TdcmHdrObj::IsEnhSOPC(const QString& sopClassUid) {
    static constexpr const char* classes[] = {"2.1",    "2.2",    "4.1",    "4.3",    "4.4",    "6.2",
                                              "12.1.1", "12.2.1", "13.1.1", "13.1.2", "13.1.3", "13.1.4",
                                              "13.1.5", "30",     "128.1",  "130"};
    constexpr QLatin1StringView root("1.2.840.10008.5.1.4.1.1.");
    // The part behind the root must match a whole entry. So "4.1", enhanced MR, is found, while
    // "4", plain MR, is not.
    return sopClassUid.startsWith(root) &&
           std::any_of(std::begin(classes), std::end(classes),
                       [rest = QStringView(sopClassUid).mid(root.size())](const char* c) {
                           return rest == QLatin1StringView(c);
                       });
}

// Like its siblings below, it looks only in the functional groups and not at the top level, counts
// frames from 1, and empties the output when it returns false.
bool TdcmHdrObj::GetEnhIOP(int frame, QString& orientation) const {
    orientation = groupValue(*this, frame, planeOrientation, orientationTag);
    return !orientation.isEmpty();
}

bool TdcmHdrObj::GetEnhIPP(int frame, QString& position) const {
    position = groupValue(*this, frame, planePosition, positionTag);
    return !position.isEmpty();
}

bool TdcmHdrObj::GetEnhPixSpacing(int frame, TTagArray tag, QString& value) const {
    value = groupValue(*this, frame, pixelMeasures, tag);
    // Only the imager pixel spacing has a second place to look, the group of pixel data
    // properties.
    if (value.isEmpty() && tag == TTagArray{0x0018, 0x1164})
        value = groupValue(*this, frame, pixelDataProperties, tag);
    return !value.isEmpty();
}

bool TdcmHdrObj::GetEnhSliceLocation(int frame, QString& value) const {
    value = groupValue(*this, frame, frameGeometry, locationTag);
    return !value.isEmpty();
}

bool TdcmHdrObj::GetEnhSliceThickness(int frame, QString& value) const {
    value = groupValue(*this, frame, pixelMeasures, thicknessTag);
    return !value.isEmpty();
}

// Both outputs are written even on failure, with the defaults of FrameInfo or, for an unreadable
// number, 0. The result is true only when the group states a width.
bool TdcmHdrObj::GetEnhWinCen(int frame, double& width, double& center) const {
    FrameInfo info;
    const TdcmHdrObj* window = functionalGroup(*this, frame, frameWindow);
    if (window) readWindow(*window, info);
    width = info.windowWidth;
    center = info.windowCenter;
    return window && !window->ReadTagValue(widthTag).isEmpty();
}

bool TdcmHdrObj::GetEnhSlopeInt(int frame, double& slope, double& intercept) const {
    FrameInfo info;
    const TdcmHdrObj* rescale = functionalGroup(*this, frame, valueTransformation);
    if (rescale) readRescale(*rescale, info);
    slope = info.slope;
    intercept = info.intercept;
    // A group without a slope still delivers a slope of 1, but the result is false, so callers can
    // tell it from a stated one.
    return rescale && !rescale->ReadTagValue(slopeTag).isEmpty();
}

double TdcmHdrObj::CalcDistanceBetweenSlices(const QString& orientation1, const QString& orientation2,
                                             const QString& position1, const QString& position2,
                                             double& distance1, double& distance2) {
    distance1 = planeDistance(orientation1, position1);
    distance2 = planeDistance(orientation2, position2);
    return std::abs(distance2 - distance1) * 10;
}
