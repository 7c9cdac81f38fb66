/*
 * Changes the pixels of staged DICOM files and keeps earlier contents beside them, so that steps
 * can be undone. An edit passes through changeFile, which first keeps the present file as the next
 * ".lvbak" version, reads the object, lets a callback change it in memory and writes it back. The
 * callbacks take the decoded picture from the file on disk, work on it and put it back with
 * PutPicture, which also brings the describing elements into line. StepBack and SetBackToOrigin
 * work on whole files by renaming. No state is held in memory: the directory listing tells which
 * versions exist.
 */
#include "import/StagedPicture.h"

#include <QDir>
#include <QFileInfo>
#include <QPainter>
#include <algorithm>
#include <cstring>
#include <filesystem>

#include "core/Logger.h"
#include "core/Texts.h"
#include "dicom/Tags.h"
#include "picture/HeaderData.h"
#include "picture/layers/MarkLayers.h"
#include "picture/pixels/ImageReader.h"

namespace {

// "a.dcm" and 2 give "a.dcm.lvbak2". HighestVersion searches for this pattern and takes the number
// after the last dot, so both must change together.
QString versionName(const QString& file, int number) {
    return file + ".lvbak" + QString::number(number);
}

// Keeps the present content of a staged file under another name. Staged files are replaced, never written
// into, so a second name for the same data is enough.
bool keepAs(const QString& file, const QString& name) {
    std::error_code problem;
    const std::filesystem::path from = file.toStdString(), to = name.toStdString();
    // A hard link cannot be made over an existing name, so an old file of that name goes first. If
    // there is none, that is no error.
    std::filesystem::remove(to, problem);
    std::filesystem::create_hard_link(from, to, problem);
    // Some file systems have no hard links; then the content is copied. Success clears `problem`,
    // so the test below sees only the last attempt.
    if (problem) std::filesystem::copy_file(from, to, problem);
    if (problem)
        TLogger::getInstance()->LogError(name + ": " + QString::fromStdString(problem.message()), "Import");
    return !problem;
}

// The rename puts the version in the file's place in one step and uses it up: afterwards the
// version's name is gone. StepBack relies on this to reach the next older version on its next
// call.
bool replaceBy(const QString& file, const QString& version) {
    std::error_code problem;
    std::filesystem::rename(version.toStdString(), file.toStdString(), problem);
    if (problem)
        TLogger::getInstance()->LogError(file + ": " + QString::fromStdString(problem.message()), "Import");
    return !problem;
}

// Runs `change` on the object in memory. Until WriteDCMHeader the file on disk still has its
// former content, so a callback may call pictureOf(file) and gets the picture from before the
// change. A callback that returns false, a failed write and an exception all end at the removal of
// the version.
template <class Change>
bool changeFile(const QString& file, const Change& change) {
    if (!KeepVersion(file)) return false;
    try {
        TdcmHdrObj object;
        // The whole object is written back later, so its pixels must be read too, even for a
        // change that touches only one element.
        object.SetReadPixelData(true);
        object.SetWriteWithPreamble(true);
        object.ReadDCMHeader(file);
        if (object.IsValid() && change(object) && object.WriteDCMHeader(file, true)) return true;
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Import", e, file);
    }
    // The version kept above has the highest number, so exactly that one is removed. If it stayed,
    // the next StepBack would use it up without any visible change.
    QFile::remove(versionName(file, HighestVersion(file)));
    return false;
}

// The picture as it is shown, in colours when it has a palette. Null when its values need over 16 bits.
PixelFramePtr pictureOf(const QString& file) {
    const PixelFramePtr picture = ImageReader().Read({file})->picture;
    return picture && picture->shift == 0 ? picture : nullptr;
}

QByteArray interpretationOf(const TdcmHdrObj& object) {
    return object.ReadTagValue(Tag::PhotometricInterpretation).toLatin1();
}

bool isQuarter(PictureTurn turn) {
    return turn == PictureTurn::Clockwise || turn == PictureTurn::Anticlockwise;
}

// Fills the target row by row, while `pixel` fetches the source pixel that belongs there. A source
// of 3 columns and 2 rows, turned clockwise, gets 2 columns and 3 rows; its target pixel (0, 0)
// comes from source (0, 1), the lower left corner.
PixelFrame turned(const PixelFrame& source, PictureTurn turn) {
    // The copy brings along depth, sign and a buffer of the right length, since turning changes
    // the order of the pixels but not their number.
    PixelFrame target = source;
    if (isQuarter(turn)) std::swap(target.columns, target.rows);
    // Bytes of a whole pixel: 3 for three samples of 8 bits, 2 for one sample of 16 bits. The
    // samples of a pixel must lie side by side, as they are moved together.
    const int size = source.samples * source.bitsAllocated / 8;
    const int right = source.columns - 1, bottom = source.rows - 1;
    char* to = target.bytes.data();
    const auto pixel = [&](int x, int y) {
        // The offset is calculated in qsizetype because it can exceed an int in large pictures.
        std::memcpy(to, source.bytes.constData() + (qsizetype(y) * source.columns + x) * size, size_t(size));
        to += size;
    };
    for (int y = 0; y < target.rows; ++y)
        for (int x = 0; x < target.columns; ++x) switch (turn) {
                case PictureTurn::UpsideDown:
                    pixel(x, bottom - y);
                    break;
                case PictureTurn::LeftToRight:
                    pixel(right - x, y);
                    break;
                case PictureTurn::Clockwise:
                    pixel(y, bottom - x);
                    break;
                case PictureTurn::Anticlockwise:
                    pixel(right - y, x);
                    break;
            }
    return target;
}

// The new place of a point when a picture of this size is turned.
QPoint turned(QPoint point, QSize size, PictureTurn turn) {
    // In a picture of 100 by 50, the point (10, 20) goes to (30, 10) clockwise and to (20, 90)
    // anticlockwise. A point on the far edge becomes 0, which the callers raise to 1.
    switch (turn) {
        case PictureTurn::UpsideDown:
            return {point.x(), size.height() - point.y()};
        case PictureTurn::LeftToRight:
            return {size.width() - point.x(), point.y()};
        case PictureTurn::Clockwise:
            return {size.height() - point.y(), point.x()};
        case PictureTurn::Anticlockwise:
            break;
    }
    return {point.y(), size.width() - point.x()};
}

void putNumber(TdcmHdrObj& object, TTagArray tag, int value) {
    object.AddTag(tag, QByteArray::number(value));
}

// Adds a rectangular shutter with the corners `a` and `b`. Its edges count from 1.
void putShutter(TdcmHdrObj& object, QPoint a, QPoint b) {
    // Turning can exchange the corners, so they are sorted again. Edges 10 and 60 in a width of
    // 100 become 90 and 40 when mirrored; left is then 40 and right 90.
    putNumber(object, Tag::ShutterLeftVerticalEdge, std::max(1, std::min(a.x(), b.x())));
    putNumber(object, Tag::ShutterRightVerticalEdge, std::max(1, std::max(a.x(), b.x())));
    putNumber(object, Tag::ShutterUpperHorizontalEdge, std::max(1, std::min(a.y(), b.y())));
    putNumber(object, Tag::ShutterLowerHorizontalEdge, std::max(1, std::max(a.y(), b.y())));
}

// Turns the shutters with the picture, so that what they hid stays hidden.
void turnShutters(TdcmHdrObj& object, QSize size, PictureTurn turn) {
    const auto number = [&](TTagArray tag) { return object.ReadTagValue(tag).toInt(); };
    // The left edge stands for the whole rectangle: without it none of the four edges is written.
    if (object.TagExists(Tag::ShutterLeftVerticalEdge)) {
        const QPoint a(number(Tag::ShutterLeftVerticalEdge), number(Tag::ShutterUpperHorizontalEdge));
        const QPoint b(number(Tag::ShutterRightVerticalEdge), number(Tag::ShutterLowerHorizontalEdge));
        putShutter(object, turned(a, size, turn), turned(b, size, turn));
    }
    // These values are pairs of row and column.
    for (TTagArray tag : {Tag::CenterOfCircularShutter, Tag::VerticesOfThePolygonalShutter}) {
        const QStringList values = object.ReadTagValue(tag).split('\\', Qt::SkipEmptyParts);
        QByteArrayList moved;
        // "20\10" is row 20, column 10, thus the point (10, 20). Clockwise in a picture of 100 by
        // 50 it becomes (30, 10) and is written as "10\30". A last value without a partner is
        // dropped, and a missing element stays missing.
        for (int i = 0; i + 1 < values.size(); i += 2) {
            const QPoint point = turned({values[i + 1].toInt(), values[i].toInt()}, size, turn);
            moved << QByteArray::number(std::max(1, point.y())) << QByteArray::number(std::max(1, point.x()));
        }
        if (!moved.isEmpty()) object.AddTag(tag, moved.join('\\'));
    }
}

// Exchanges height and width of a pixel, for a picture that was turned by 90 degrees.
void turnSpacing(TdcmHdrObj& object) {
    // The vertical value comes first in these elements, so "0.2\0.1" becomes "0.1\0.2". Elements
    // that are missing or do not have two values are left alone.
    for (TTagArray tag : {Tag::PixelSpacing, Tag::ImagerPixelSpacing, Tag::NominalScannedPixelSpacing,
                          Tag::PixelAspectRatio}) {
        const QStringList values = object.ReadTagValue(tag).split('\\');
        if (values.size() == 2) object.AddTag(tag, (values[1] + '\\' + values[0]).toLatin1());
    }
}

// The stored value of black for each sample; empty when black has no fixed value, as in a colour table.
QList<int> blackOf(const TdcmHdrObj& object) {
    const QByteArray interpretation = interpretationOf(object);
    if (interpretation == "RGB") return {0, 0, 0};
    // Black has no brightness, and 128 is the neutral middle of both colour differences.
    if (interpretation == "YBR_FULL") return {0, 128, 128};
    if (!interpretation.startsWith("MONOCHROME")) return {};
    const int stored = object.ReadTagValue(Tag::BitsStored).toInt();
    const bool isSigned = object.ReadTagValue(Tag::PixelRepresentation).toInt() == 1;
    // With 12 bits stored there are 4096 values, from 0 or, signed, from -2048. MONOCHROME1 shows
    // its lowest value as white, so its black is the highest one: 4095, or 2047 when signed.
    const int values = 1 << stored, lowest = isSigned ? -values / 2 : 0;
    return {interpretation == "MONOCHROME1" ? lowest + values - 1 : lowest};
}

}  // namespace

// Works in three stages: a picture without a fixed black is first converted, then a mask of the
// covered pixels is painted, and last black is written into these pixels in all frames. The object
// changes only in memory; writing it is up to the caller.
void BlackenCoveredPixels(TdcmHdrObj& object, const QString& file) {
    DICOMdata record;
    ReadShutters(object, record);
    const std::vector<QPainterPath> windows = ShutterWindows(record);
    if (windows.empty()) return;
    if (blackOf(object).isEmpty()) {
        // The decoded picture has its palette applied, so PutPicture turns the object into RGB,
        // for which blackOf knows a value. This is done for a single frame only, since PutPicture
        // replaces all pixel data by one picture.
        const PixelFramePtr picture = object.FrameCount() > 1 ? nullptr : pictureOf(file);
        if (!picture) return;
        PutPicture(object, *picture, interpretationOf(object));
    }
    const auto number = [&object](TTagArray tag) { return object.ReadTagValue(tag).toInt(); };
    const int columns = number(Tag::Columns), rows = number(Tag::Rows);
    const int bytes = number(Tag::BitsAllocated) / 8, samples = std::max(1, number(Tag::SamplesPerPixel));
    // Asked again, like the sizes above, because PutPicture may have changed the object.
    const QList<int> black = blackOf(object);
    const qsizetype plane = qsizetype(columns) * rows;
    // Below, `black` is indexed by sample and pixel data is divided by the frame size, so the
    // counts must agree and a frame must not be empty.
    if (black.size() != samples || (bytes != 1 && bytes != 2) || plane < 1) return;

    QImage covered(columns, rows, QImage::Format_Grayscale8);
    covered.fill(Qt::black);
    QPainter painter(&covered);
    QPainterPath whole;
    whole.addRect(covered.rect());
    // Each window marks all that lies outside of it. With several shutters a pixel therefore stays
    // visible only where it lies inside every window.
    for (const QPainterPath& window : windows) painter.fillPath(whole.subtracted(window), Qt::white);
    painter.end();

    QByteArray pixels = object.ReadTagValueAsANSIString(Tag::PixelData);
    // The division drops a remainder such as a padding byte: 10 bytes for a picture of 3 by 3 at 8
    // bits are one frame of 9. With less data than one frame nothing is blackened.
    const qsizetype frame = plane * samples * bytes, frames = pixels.size() / frame;
    const bool isPlanar = samples > 1 && number(Tag::PlanarConfiguration) == 1;
    for (int y = 0; y < rows; ++y) {
        const uchar* line = covered.constScanLine(y);
        for (int x = 0; x < columns; ++x) {
            if (line[x] == 0) continue;
            const qsizetype pixel = qsizetype(y) * columns + x;
            for (int sample = 0; sample < samples; ++sample) {
                // In RGB of 100 by 50, the pixel at x 2, y 1 has the index 102. Its green sample
                // is at 5000 + 102 = 5102 when the colours lie in planes, else at 102 * 3 + 1 =
                // 307.
                const qsizetype place = isPlanar ? sample * plane + pixel : pixel * samples + sample;
                for (qsizetype i = 0; i < frames; ++i) {
                    char* to = pixels.data() + i * frame + place * bytes;
                    // The low byte comes first: -2048 is written as 0x00, 0xF8.
                    to[0] = char(black[sample]);
                    if (bytes == 2) to[1] = char(black[sample] >> 8);
                }
            }
        }
    }
    object.AddTag(Tag::PixelData, pixels, bytes == 1 ? "OB" : "OW", "PixelData");
}

// Three samples are written as RGB with the samples side by side, whatever `interpretation` says;
// it counts only for other pictures. Size, depth and sign come from `picture`, so they cannot
// disagree with the new bytes.
void PutPicture(TdcmHdrObj& object, const PixelFrame& picture, const QByteArray& interpretation) {
    const bool isColour = picture.samples == 3;
    putNumber(object, Tag::SamplesPerPixel, picture.samples);
    object.AddTag(Tag::PhotometricInterpretation, isColour ? "RGB" : interpretation);
    if (isColour) putNumber(object, Tag::PlanarConfiguration, 0);
    putNumber(object, Tag::Rows, picture.rows);
    putNumber(object, Tag::Columns, picture.columns);
    putNumber(object, Tag::BitsAllocated, picture.bitsAllocated);
    putNumber(object, Tag::BitsStored, picture.bitsStored);
    // The values sit at the low end of their bytes: 12 bits stored have their highest bit at 11.
    putNumber(object, Tag::HighBit, picture.bitsStored - 1);
    putNumber(object, Tag::PixelRepresentation, picture.isSigned);
    object.DeleteTag(Tag::PixelData);
    object.AddTag(Tag::PixelData, picture.bytes, picture.bitsAllocated == 8 ? "OB" : "OW", "PixelData");

    // Besides the position, the smallest and largest pixel value go, as they describe the former
    // pixels.
    QList<TTagArray> gone = {Tag::ImagePositionPatient,    Tag::ImageOrientationPatient,
                             Tag::FrameOfReferenceUID,     Tag::SliceLocation,
                             Tag::SmallestImagePixelValue, Tag::LargestImagePixelValue};
    constexpr int firstPalette = 0x1101, lastPalette = 0x1223, overlays = 0x60;
    // The tags are collected first and deleted after the loop, so that the entries do not change
    // while they are walked through. Overlays are in the groups 0x6000 to 0x60FF, which the shift
    // by 8 reduces to 0x60. A palette goes only when the colours are now in the pixels.
    for (const TdcmHdrObj::Entry& entry : object.Entries()) {
        const TTagArray tag = entry.Tag();
        const bool isPalette =
            tag.Group == 0x0028 && tag.Element >= firstPalette && tag.Element <= lastPalette;
        if ((isPalette && isColour) || tag.Group >> 8 == overlays) gone << tag;
    }
    for (TTagArray tag : std::as_const(gone)) object.DeleteTag(tag);
}

bool TurnStagedPicture(const QString& file, PictureTurn turn) {
    return changeFile(file, [&](TdcmHdrObj& object) {
        const PixelFramePtr picture = pictureOf(file);
        if (!picture) return false;
        // The shutters need the size from before the turn, which `picture` still has.
        turnShutters(object, {picture->columns, picture->rows}, turn);
        if (isQuarter(turn)) turnSpacing(object);
        PutPicture(object, turned(*picture, turn), interpretationOf(object));
        return true;
    });
}

bool InvertStagedPicture(const QString& file) {
    return changeFile(file, [&](TdcmHdrObj& object) {
        const QByteArray interpretation = interpretationOf(object);
        // For grey pictures it is enough to exchange the meaning of low and high values; the
        // pixels stay as they are.
        if (interpretation.startsWith("MONOCHROME"))
            return object.AddTag(Tag::PhotometricInterpretation,
                                 interpretation == "MONOCHROME1" ? "MONOCHROME2" : "MONOCHROME1");
        const PixelFramePtr picture = pictureOf(file);
        if (!picture) return false;
        PixelFrame inverted = *picture;
        // In colours each byte becomes 255 minus its value: 16 turns into 239.
        for (char& byte : inverted.bytes) byte = char(~byte);
        PutPicture(object, inverted, interpretation);
        return true;
    });
}

bool FilterStagedPicture(const QString& file, Filter filter) {
    return changeFile(file, [&](TdcmHdrObj& object) {
        const PixelFramePtr picture = pictureOf(file);
        if (!picture) return false;
        PutPicture(object, *ApplyFilter(picture, filter, FilterPasses(filter, 1)), interpretationOf(object));
        return true;
    });
}

bool ReplaceStagedPicture(const QString& file, const PixelFrame& picture) {
    return changeFile(file, [&](TdcmHdrObj& object) {
        PutPicture(object, picture, interpretationOf(object));
        return true;
    });
}

bool SetStagedShutter(const QString& file, const QRect& area) {
    return changeFile(file, [&](TdcmHdrObj& object) {
        object.AddTag(Tag::ShutterShape, "RECTANGULAR");
        // The corner is calculated from width and height because QRect::bottomRight() lies one
        // less: with left 10 and width 50 the edge is 60, not 59.
        putShutter(object, area.topLeft(), area.topLeft() + QPoint(area.width(), area.height()));
        return true;
    });
}

// A second call would replace ".bak" by the content of that moment, so this belongs before the
// first change.
bool KeepFirstVersion(const QString& file) {
    return keepAs(file, file + ".bak");
}

bool KeepVersion(const QString& file) {
    return keepAs(file, versionName(file, HighestVersion(file) + 1));
}

int HighestVersion(const QString& file) {
    const QFileInfo staged(file);
    int highest = 0;
    // The numbers are compared, not the names, so "lvbak10" ranks above "lvbak9".
    for (const QString& name : staged.dir().entryList({staged.fileName() + ".lvbak*"}, QDir::Files))
        highest = std::max(highest, StrDigitsToInt(name.section('.', -1)));
    return highest;
}

// Uses up the highest version, so repeated calls go further back until none is left and the result
// is false.
bool StepBack(const QString& file) {
    const int highest = HighestVersion(file);
    return highest > 0 && replaceBy(file, versionName(file, highest));
}

bool SetBackToOrigin(const QString& file) {
    // replaceBy uses up the file it is given. Going through a second name leaves ".bak" in place
    // for another return to the first version.
    const QString copy = file + ".new";
    return keepAs(file + ".bak", copy) && replaceBy(file, copy);
}

void DeleteStagedFile(const QString& file) {
    // The pattern matches the file itself and every name that continues it, such as ".bak",
    // ".lvbak3" or ".new". The name of one staged file must therefore not begin with the full name
    // of another in the same directory.
    const QFileInfo staged(file);
    for (const QString& name : staged.dir().entryList({staged.fileName() + '*'}, QDir::Files))
        staged.dir().remove(name);
}
