/*
 * Brings a presentation state's DICOM dataset in line with the values recorded in the state, and
 * saves it. SaveToFile runs PRFileWriter, which first reads facts from the images whose files are
 * known and then rewrites the dataset part by part: identity, references, grey scale, windows,
 * turn, areas and measurements. Images are sorted into groups by a byte key, so that those with
 * equal values share a sequence item. What the standard elements can't hold goes into private
 * elements beside them. CreateNewPRObject supplies the dataset that this builds on.
 */
#include <QDateTime>
#include <QFileInfo>
#include <QtConcurrent>
#include <cmath>
#include <map>

#include "core/Workers.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/MetaInformation.h"
#include "dicom/Uids.h"
#include "picture/ViewGeometry.h"
#include "picture/measuring/ExactPoints.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/RegionStatistics.h"
#include "picture/pixels/ColorSchemes.h"
#include "picture/pixels/GreyTable.h"
#include "picture/pixels/ImageReader.h"
#include "picture/pixels/WindowChoice.h"
#include "picture/states/ImageFacts.h"
#include "picture/states/PresentationElements.h"
#include "picture/states/PresentationGraphics.h"

namespace {

QByteArray pairText(QPoint point) {
    return QByteArray::number(point.x()) + '\\' + QByteArray::number(point.y());
}

// The proportion of a pixel's height to its width, in whole numbers.
QByteArray aspectText(const TPixelSpacing& shape) {
    // The negated test also catches zero, negative and NaN spacings, which count as square, as do
    // deviations of up to one percent. A spacing of X 0.5 and Y 0.6 gives 1200\1000.
    if (!(shape.X > 0 && shape.Y > 0) || std::abs(shape.Y / shape.X - 1) <= 0.01) return "1\\1";
    return QByteArray::number(qRound(1000 * shape.Y / shape.X)) + "\\1000";
}

// Writes one table that has the effect of the image's VOI table and of the window applied after it.
void writeWindowedTable(TdcmHdrObj& table, const ValueTable& voiTable, const PRWindow& window) {
    const size_t count = voiTable.entries.size();
    QByteArray entries;
    for (quint16 entry : voiTable.entries) {
        const double level = WindowLevel(entry, window.width, window.center, window.function);
        // Clamping comes first, because a level outside 0 to 1 would not fit in 16 bits. A level
        // of 0.5 gives 32767.5, which is rounded to the even neighbour 32768.
        const auto value = quint16(std::nearbyint(0xFFFF * std::clamp(level, 0.0, 1.0)));
        // The low byte goes first, so 0x8000 is stored as 00 80.
        entries.append(char(value & 0xFF)).append(char(value >> 8));
    }
    // The descriptor holds the number of entries, the first input value and the bits per entry.
    // Its fields have 16 bits, so DICOM writes 65536 entries as 0. A negative first value needs
    // the signed type: 256 entries from -100 give 256\-100\16 as SS.
    table.AddTag(PRTag::LutDescriptor,
                 QByteArray::number(count == 65536 ? 0 : qint64(count)) + '\\' +
                     QByteArray::number(voiTable.first) + "\\16",
                 voiTable.first < 0 ? "SS" : "US");
    table.AddTag(PRTag::LutData, entries, "OW");
}

}  // namespace

// Writes the recorded values into the state's dataset, in the form that every program understands.
class PRFileWriter {
public:
    // Both members are references, so the state has to outlive the writer and must keep the same
    // Dataset meanwhile.
    explicit PRFileWriter(TdcmPRObj& state) : m_state(state), m_data(*state.Dataset) {}

    // ReadImages has to run first, since the steps after it take headers, scales, windows and
    // sizes from m_facts.
    void Write() {
        ReadImages();
        WriteIdentity();
        WriteReferences();
        WriteGreyScale();
        WriteWindows();
        WriteTurn(m_data, CommonTurn());
        WriteAreas();
        WriteMeasurements();
    }

private:
    using Record = TdcmPRObj::Record;

    template <class Use>
    void ForImages(const Use& use) const {
        for (const auto& series : m_state.m_series)
            for (const PRImage& image : series.images) use(image);
    }

    void ReadImages() {
        QList<FrameKey> pictures;
        ForImages([&](const PRImage& image) {
            // An image that is known by its bare file name can't be opened, so it isn't read. The
            // methods below therefore test the header before they rely on an image's facts.
            if (IsAtHand(image)) pictures += FrameKey::parse(image.key);
        });
        m_facts.Read(pictures);
    }

    const ImageFacts& FactsOf(const PRImage& image) const { return m_facts.Of(FrameKey::parse(image.key)); }

    const ImageFacts& FirstFacts() const {
        // The result is a reference, so the empty facts for a state without images need an object
        // that outlives the call.
        static const ImageFacts unknown;
        return m_state.m_series.empty() || m_state.m_series.front().images.isEmpty()
                   ? unknown
                   : FactsOf(m_state.m_series.front().images.front());
    }

    void WriteIdentity() {
        // Study tags are taken from the image when the state has no study UID yet, so those of a
        // loaded state are kept.
        if (const auto& header = FirstFacts().header; header && m_state.StudyUID().isEmpty())
            m_state.AssignStudyLevelTags(*header);
        QDateTime now = QDateTime::currentDateTime();
        // The time is moved to at least one millisecond after LaterThan, even if the clock was set
        // back or both fall in the same millisecond. With LaterThan at 10:00:00.500 and the clock
        // at the same time, 10:00:00.501 is written.
        if (m_state.LaterThan.isValid()) now = std::max(now, m_state.LaterThan.addMSecs(1));
        m_data.AddTag(PRTag::PresentationCreationDate, now.toString(QStringLiteral("yyyyMMdd")).toLatin1());
        // Written to the millisecond, since of two states of one study the later one counts.
        m_data.AddTag(PRTag::PresentationCreationTime, now.toString(QStringLiteral("HHmmss.zzz")).toLatin1());
        // If no entry matches the state's group, the label that is already in the dataset stays.
        for (const PRLabel& label : PRLabels)
            if (m_state.m_label == label.group) m_data.AddTag(PRTag::ContentLabel, label.text);
        if (!m_data.TagExists(PRTag::VersionNumber)) m_state.AddVersionNumber(QStringLiteral("1"));
        m_data.AddTag(PRTag::PrivateCreator9, PRCreator);
        m_data.AddTag(PRTag::Conventions, "1");
        m_data.AddTag(PRTag::PrivateCreator71, PRCreator);
        m_data.AddTag(PRTag::SpecificScope, QByteArray::number(m_state.m_scope));
        m_data.DeleteTag(PRTag::NoSeriesScope);  // older files have the scope in this element
    }

    // --- lists of images

    // An item that names images; frames of one object that are named together share an entry.
    static void NameImages(TdcmHdrObj& item, const QList<PRImage>& images) {
        TdcmHdrObj* sequence = item.AddSequence(PRTag::ReferencedImageSequence);
        // Frame numbers are collected before the first entry is written, because an entry lists
        // all named frames of its object. Frames 3 and 5 of one object become one entry with 3\5.
        // An entry without frame numbers refers to the whole object.
        QHash<QString, QByteArrayList> frames;
        for (const PRImage& image : images)
            if (IsFrameOfMany(image)) frames[image.sopInstanceUid] += QByteArray::number(image.frame);
        QSet<QString> named;
        for (const PRImage& image : images) {
            if (named.contains(image.sopInstanceUid)) continue;
            named.insert(image.sopInstanceUid);
            TdcmHdrObj& entry = *sequence->AddItem();
            entry.AddTag(PRTag::ReferencedSopClassUid, image.sopClassUid.toLatin1());
            entry.AddTag(PRTag::ReferencedSopInstanceUid, image.sopInstanceUid.toLatin1());
            if (const QByteArrayList& list = frames[image.sopInstanceUid]; !list.isEmpty())
                entry.AddTag(PRTag::ReferencedFrameNumber, list.join('\\'));
        }
    }

    // Writes a sequence in which images with the same key share an item. So each image is in one item only,
    // as the standard demands. A single item is for all images and names none.
    template <class Write, class Key>
    void WriteGrouped(TTagArray tag, const Key& keyOf, const Write& write) {
        // The key has to cover every value that the write callback takes from the image, since the
        // callback sees the first image of a group alone. A value missing from the key would be
        // lost for the others in the group.
        m_data.DeleteTag(tag);
        std::map<QByteArray, QList<PRImage>> groups;
        // The map sorts by key, so this list keeps the order in which the keys first appear, and
        // the items follow the order of the images.
        QList<QByteArray> order;
        ForImages([&](const PRImage& image) {
            const QByteArray key = keyOf(image);
            if (!groups.contains(key)) order += key;
            groups[key] += image;
        });
        // Without images no sequence is made, and the null pointer isn't used because the loop has
        // nothing to visit.
        TdcmHdrObj* sequence = order.isEmpty() ? nullptr : m_data.AddSequence(tag);
        for (const QByteArray& key : order) {
            TdcmHdrObj& item = *sequence->AddItem();
            if (order.size() > 1) NameImages(item, groups[key]);
            write(item, groups[key].front());
        }
    }

    void WriteReferences() {
        m_data.DeleteTag(PRTag::ReferencedSeriesSequence);
        TdcmHdrObj* sequence = m_data.AddSequence(PRTag::ReferencedSeriesSequence);
        for (const auto& series : m_state.m_series) {
            TdcmHdrObj& item = *sequence->AddItem();
            item.AddTag(PRTag::SeriesInstanceUid, series.uid.toLatin1());
            // Frames with the same private values share an entry.
            std::map<QByteArray, QList<PRImage>> groups;
            QList<QByteArray> order;
            for (const PRImage& image : series.images) {
                // The object's UID is part of the key, so a group never spans two objects and
                // NameImages adds exactly one entry for it.
                const QByteArray key = image.sopInstanceUid.toLatin1() + PrivateKey(image);
                if (!groups.contains(key)) order += key;
                groups[key] += image;
            }
            for (const QByteArray& key : order) {
                NameImages(item, groups[key]);
                // This relies on AddSequence handing back the sequence that NameImages has just
                // filled. Items are counted from 1, so the one at ItemsCount is the entry of this
                // group.
                TdcmHdrObj* images = item.AddSequence(PRTag::ReferencedImageSequence);
                WritePrivate(*images->GetSequenceItem(images->ItemsCount()), groups[key].front());
            }
        }
    }

    // Gives what was recorded for this very image and frame, or null. Values for the whole series
    // are kept in m_forSeries and are not looked up here. The pointer is valid until m_forImages
    // changes.
    const Record* OwnRecord(const PRImage& image) const {
        const auto record = m_state.m_forImages.constFind({image.sopInstanceUid, image.frame});
        return record == m_state.m_forImages.cend() ? nullptr : &*record;
    }

    QByteArray PrivateKey(const PRImage& image) const {
        const Record* record = OwnRecord(image);
        if (!record) return {};
        QByteArray key = '/' + QByteArray::number(record->scheme.value_or(0));
        for (int strength : record->filters) key += '/' + QByteArray::number(strength);
        return key;
    }

    void WritePrivate(TdcmHdrObj& item, const PRImage& image) const {
        // Private elements belong to the creator named in the same dataset or item, so every item
        // that holds some has to repeat it.
        item.AddTag(PRTag::PrivateCreator9, PRCreator);
        item.AddTag(PRTag::ReferencedFilename,
                    QFileInfo(FrameKey::parse(image.key).file).fileName().toUtf8());
        const Record* record = OwnRecord(image);
        if (!record) return;
        if (record->scheme) item.AddTag(PRTag::ColorScheme, SchemeValue(*record->scheme));
        // The six filters have consecutive elements, so kind 2 is written to FirstFilter + 2. A
        // strength of 0 writes no element.
        for (int kind = 0; kind < 6; ++kind)
            if (record->filters[kind])
                item.AddTag({0x0009, PRTag::FirstFilter + kind}, QByteArray::number(record->filters[kind]));
    }

    // The value is written as an unsigned 16-bit number, so a negative one wraps round: -1 becomes
    // 65535.
    static QByteArray SchemeValue(int scheme) { return QByteArray::number(quint16(scheme)); }

    // --- grey scale

    void WriteGreyScale() {
        // The old element is removed first, since otherwise a scheme that the series no longer has
        // would stay in the dataset.
        m_data.DeleteTag(PRTag::ColorScheme);
        if (m_state.m_forSeries.scheme)
            m_data.AddTag(PRTag::ColorScheme, SchemeValue(*m_state.m_forSeries.scheme));
        const ImageFacts& first = FirstFacts();
        // If the first image couldn't be read, the grey scale that the dataset already has is
        // kept, and a neutral rescale is added just where there is none.
        if (!first.header) {
            if (!m_data.TagExists(PRTag::RescaleSlope)) WriteRescale(1, 0, "US");
            return;
        }
        const PRImage& image = m_state.m_series.front().images.front();
        // In MONOCHROME1 the lowest value is white, so such an image is negative by nature. With
        // no scheme recorded it gets INVERSE, and with the plain grey scheme IDENTITY. Schemes
        // other than the negative grey one also give IDENTITY.
        const bool negative = first.header->ReadTagValue(0x0028, 0x0004) == QLatin1String("MONOCHROME1");
        const int natural = negative ? ColorScheme::GreyNegative : ColorScheme::Grey;
        const int scheme = m_state.GetColorScheme(image);
        const bool inverse =
            (scheme == TdcmPRObj::NoColorScheme ? natural : scheme) == ColorScheme::GreyNegative;
        m_data.AddTag(PRTag::PresentationLutShape, inverse ? "INVERSE" : "IDENTITY");

        m_data.DeleteTag(PRTag::ModalityLutSequence);
        // A modality table takes the place of slope and intercept. The standard allows one or the
        // other, so the rescale elements are removed.
        if (const TdcmHdrObj* table = first.header->GetSubSequenceItem(PRTag::ModalityLutSequence, 1)) {
            for (TTagArray tag : {PRTag::RescaleSlope, PRTag::RescaleIntercept, PRTag::RescaleType})
                m_data.DeleteTag(tag);
            m_data.AddSequence(PRTag::ModalityLutSequence)->AddItem()->AddTags(*table);
            return;
        }
        const QByteArray type = first.header->ReadTagValue(PRTag::RescaleType).toLatin1();
        // The state has one rescale for all its images. If their scales differ, a neutral one is
        // written here and WriteWindow converts the windows to stored values. Both places have to
        // decide by HasCommonScale, or the windows would be applied to the wrong values.
        if (m_facts.HasCommonScale())
            WriteRescale(first.slope, first.intercept, type.isEmpty() ? "US" : type);
        else
            WriteRescale(1, 0, "US");
    }

    void WriteRescale(double slope, double intercept, const QByteArray& type) {
        m_data.AddTag(PRTag::RescaleIntercept, PRNumberText(intercept));
        m_data.AddTag(PRTag::RescaleSlope, PRNumberText(slope));
        m_data.AddTag(PRTag::RescaleType, type);
    }

    // The recorded window that takes effect on the image.
    std::optional<PRWindow> RecordedWindow(const PRImage& image) const {
        std::optional<PRWindow> window = m_state.GetWindow(image);
        const ImageFacts& own = FactsOf(image);
        // Without a header there is nothing to resolve the window against, so it is returned as
        // recorded.
        if (!window || !own.header) return window;
        // A window on what is shown gets its meaning from the image: it applies to the output of
        // the VOI table if there is one, else to the modality values.
        if (window->of == PRWindow::WhatIsShown)
            window->of = own.voiTable ? PRWindow::TableOutput : PRWindow::ModalityValues;
        // A window on table output has no meaning for an image without a table, so the callers
        // fall back on the image's own window.
        if (window->of == PRWindow::TableOutput && !own.voiTable) return std::nullopt;
        const GreyWindow& file = window->of == PRWindow::TableOutput ? own.tableWindow : own.fileWindow;
        // A change is worked out anew from the file window of this image, so one change can give
        // different windows within a series. If the file has no usable width, the recorded width
        // and center stay.
        if (window->change && file.width > 0) {
            const GreyWindow shown = ChangedWindow(file, {window->change->width, window->change->center});
            window->width = shown.width;
            window->center = shown.center;
        }
        return window;
    }

    // Each image has a window in the file: the recorded one or its own, since other programs would otherwise
    // choose one.
    void WriteWindows() {
        WriteSeriesWindow();
        const auto keyOf = [this](const PRImage& image) {
            const auto recorded = RecordedWindow(image);
            const ImageFacts& own = FactsOf(image);
            const PRWindow& window = recorded ? *recorded : own.window;
            const bool usesTable = own.voiTable && (!recorded || recorded->of == PRWindow::TableOutput);
            // The letter separates own, changed and recorded windows, whose explanations differ
            // even where their numbers agree. The scale counts when images have no common one,
            // because equal windows then give different stored values. The bytes of the VOI table
            // count when the item will hold that table or one made from it.
            return (!recorded          ? "W"
                    : recorded->change ? "C"
                                       : "R") +
                   PRNumberText(window.center) + '\\' + PRNumberText(window.width) +
                   window.function.toLatin1() + '/' + (m_facts.HasCommonScale() ? "" : ScaleKey(own)) +
                   (usesTable ? own.header->GetSubSequenceItem(PRTag::VoiLutSequence, 1)->SaveToBuffer()
                              : QByteArray());
        };
        WriteGrouped(PRTag::SoftcopyVoiLutSequence, keyOf, [this](TdcmHdrObj& item, const PRImage& image) {
            const auto recorded = RecordedWindow(image);
            const ImageFacts& own = FactsOf(image);
            if (!recorded)
                item.AddTag(PRTag::WindowExplanation, PROwnWindow);
            else if (recorded->change)
                item.AddTag(PRTag::WindowExplanation, PRChangedWindow);
            // Without a recorded window the image's own table is copied unaltered, and no center
            // or width is written beside it.
            if (!recorded && own.voiTable) {
                const TdcmHdrObj* table = own.header->GetSubSequenceItem(PRTag::VoiLutSequence, 1);
                item.AddSequence(PRTag::VoiLutSequence)->AddItem()->AddTags(*table);
                return;
            }
            WriteWindow(item, recorded ? *recorded : own.window, own);
        });
    }

    static QByteArray ScaleKey(const ImageFacts& own) {
        return PRNumberText(own.slope) + '/' + PRNumberText(own.intercept);
    }

    // Writes the reader's change to all images, for this system alone.
    void WriteSeriesWindow() {
        m_data.DeleteTag(PRTag::SeriesWindow);
        const std::optional<PRWindow>& window = m_state.m_forSeries.window;
        // A series window without a change is left out here. It still reaches the file through the
        // windows of the images.
        if (!window || !window->change) return;
        // The order is fixed: center, width, what the window applies to, and then center and width
        // of the change.
        const QByteArrayList values{PRNumberText(window->center), PRNumberText(window->width),
                                    QByteArray::number(window->of), PRNumberText(window->change->center),
                                    PRNumberText(window->change->width)};
        m_data.AddTag(PRTag::SeriesWindow, values.join('\\'));
    }

    void WriteWindow(TdcmHdrObj& item, const PRWindow& window, const ImageFacts& own) const {
        const auto text = [](const PRWindow& one) {
            return PRNumberText(one.center) + '\\' + PRNumberText(one.width);
        };
        // The center and width are kept in a private element, because they can't be told from the
        // table that is written below.
        if (window.of == PRWindow::TableOutput) {
            item.AddTag(PRTag::PrivateCreator9, PRCreator);
            item.AddTag(PRTag::TableWindow, text(window));
        }
        if (window.of == PRWindow::TableOutput && own.voiTable) {
            // The standard treats a table and a window in one item as alternatives, not as steps.
            // To have both take effect, the window is worked into the entries of the table.
            writeWindowedTable(*item.AddSequence(PRTag::VoiLutSequence)->AddItem(), *own.voiTable, window);
            return;
        }
        PRWindow written = window;
        // The dataset has a neutral rescale in this case, so the window must be given in stored
        // values. With a slope of 2, a width of 400 covers 200 stored values. The window in
        // modality values is kept in a private element.
        if (!m_facts.HasCommonScale()) {
            written = InStoredValues(window, own);
            item.AddTag(PRTag::PrivateCreator9, PRCreator);
            item.AddTag(PRTag::ImageWindow, text(window));
        }
        item.AddTag(PRTag::WindowCenter, PRNumberText(written.center));
        item.AddTag(PRTag::WindowWidth, PRNumberText(written.width));
        // The function is chosen by the width before the conversion to stored values. If it is
        // empty, the element is left out, which the standard reads as linear.
        const QString function = FunctionOf(window.width, window.function);
        if (!function.isEmpty()) item.AddTag(PRTag::VoiLutFunction, function.toLatin1(), "CS");
    }

    // --- area and turn

    // The view flips first and turns then, a state the other way round, so a flip reverses the turn. Other
    // programs know quarter turns only.
    static void WriteTurn(TdcmHdrObj& item, const PRTurn& turn) {
        // A vertical flip equals a horizontal one and a half turn, and both flips together equal a
        // half turn alone. So flipDown adds 180 degrees, and the flip element is set when exactly
        // one of the two is on.
        const bool flip = turn.flipRight != turn.flipDown;
        const int quarter = QuarterTurn(turn), angle = quarter + (turn.flipDown ? 180 : 0);
        item.AddTag(PRTag::ImageHorizontalFlip, flip ? "Y" : "N");
        // The remainder keeps the sign in C++, so 360 is added to bring the angle into 0 to 359.
        // With flipDown and 90 degrees the sum is 270, the flip makes it -270, and 90 is written.
        item.AddTag(PRTag::ImageRotation, QByteArray::number(((flip ? -angle : angle) % 360 + 360) % 360));
        item.DeleteTag(PRTag::FreeRotation);
        // What the quarter turns leave over goes into a private element: 100 degrees are written
        // as 90 with a rest of 10.
        if (turn.angle == quarter) return;
        item.AddTag(PRTag::PrivateCreator9, PRCreator);
        item.AddTag(PRTag::FreeRotation, PRNumberText(turn.angle - quarter));
    }

    // Halves are rounded to the even quarter, so 45 degrees give 0 and 135 give 180. The rest is
    // at most 45 degrees either way.
    static int QuarterTurn(const PRTurn& turn) { return 90 * int(std::nearbyint(turn.angle / 90)); }

    // The turn that all images share, else that of the series. Images with another turn have it in their
    // displayed area.
    PRTurn CommonTurn() const {
        const PRTurn series = m_state.m_forSeries.turn.value_or(PRTurn());
        std::optional<PRTurn> common;
        bool differs = false;
        ForImages([&](const PRImage& image) {
            const PRTurn turn = m_state.GetTurn(image).value_or(PRTurn());
            // Comparing neighbours is enough, since all turns are equal if no two in succession
            // differ.
            differs |= common && *common != turn;
            common = turn;
        });
        return differs ? series : common.value_or(series);
    }

    void WriteAreas() {
        const auto ownTurn = [this](const PRImage& image) {
            const Record* record = OwnRecord(image);
            return record ? record->turn : std::nullopt;
        };
        const auto keyOf = [&](const PRImage& image) {
            const PRArea area = AreaOf(image);
            const auto corners = DisplayedCorners(area, TurnOf(image));
            QByteArray key = pairText(corners.first) + '/' + pairText(corners.second) + '/' +
                             QByteArray::number(area.mode) + '/' + PRNumberText(area.magnification) + '/' +
                             aspectText(FactsOf(image).shape);
            // The turn counts in the key just where the image has its own, because the item gets
            // turn elements in that case alone. The flips are packed into one number: 1 for right,
            // 2 for down, 3 for both.
            if (const auto turn = ownTurn(image))
                key += '/' + QByteArray::number(turn->flipRight + 2 * turn->flipDown) + '/' +
                       PRNumberText(turn->angle);
            return key;
        };
        WriteGrouped(PRTag::DisplayedAreaSequence, keyOf, [&](TdcmHdrObj& item, const PRImage& image) {
            const PRArea area = AreaOf(image);
            const auto corners = DisplayedCorners(area, TurnOf(image));
            item.AddTag(PRTag::AreaTopLeft, pairText(corners.first));
            item.AddTag(PRTag::AreaBottomRight, pairText(corners.second));
            item.AddTag(PRTag::SizeMode, area.mode == PRArea::Magnify ? "MAGNIFY" : "SCALE TO FIT");
            if (area.mode == PRArea::Magnify)
                item.AddTag(PRTag::Magnification, PRNumberText(area.magnification));
            item.AddTag(PRTag::PresentationPixelAspectRatio, aspectText(FactsOf(image).shape));
            if (const auto turn = ownTurn(image)) WriteTurn(item, *turn);
        });
    }

    PRTurn TurnOf(const PRImage& image) const { return m_state.GetTurn(image).value_or(PRTurn()); }

    // The recorded area. An empty one becomes the whole image, whatever its size.
    PRArea AreaOf(const PRImage& image) const {
        const ImageFacts& own = FactsOf(image);
        PRArea area = m_state.GetFieldOfView(image).value_or(PRArea());
        // The lower right corner lies one past the last pixel, so an image of 512 by 256 gets 512,
        // 256. At least one pixel is kept for an image of unknown size.
        if (area.topLeft.isNull() && area.bottomRight.isNull()) {
            area.bottomRight = {std::max(1, own.size.width()), std::max(1, own.size.height())};
            area.isTurned = false;
        }
        // The flag is cleared as it is tested, so the returned area is in coordinates of the
        // unturned image whichever way it was recorded.
        if (!std::exchange(area.isTurned, false)) return area;
        const PRTurn turn = TurnOf(image);
        ViewGeometry geometry;
        geometry.setImage(own.size, {}, own.shape);
        geometry.setTurn(turn.flipRight, turn.flipDown, turn.angle);
        // Turning back can exchange the corners, so the rectangle is normalized before they are
        // read from it.
        const QRectF part(geometry.imageFromTurned(area.topLeft), geometry.imageFromTurned(area.bottomRight));
        area.topLeft = part.normalized().topLeft().toPoint();
        area.bottomRight = part.normalized().bottomRight().toPoint();
        return area;
    }

    // The pixels in the upper left and the lower right corner once the picture is turned, counted from 1.
    static std::pair<QPoint, QPoint> DisplayedCorners(const PRArea& area, const PRTurn& turn) {
        ViewGeometry pixel;
        // A single pixel is turned to learn which of its corners ends up in the upper left, and
        // the corners of the area are exchanged likewise. The quarter turn is used, since the free
        // rest isn't part of the standard elements.
        pixel.setImage({1, 1}, {}, {});
        pixel.setTurn(turn.flipRight, turn.flipDown, QuarterTurn(turn));
        const QPoint corner = pixel.imageFromTurned({0, 0}).toPoint();  // each coordinate is 0 or 1
        // Counting from 1 moves the upper left corner by one, while the lower right, being one
        // past the end, already fits. An area from 0, 0 to 512, 256 gives 1\1 and 512\256, or
        // 512\1 and 1\256 if the picture is flipped right.
        QPoint upperLeft = area.topLeft + QPoint(1, 1), lowerRight = area.bottomRight;
        if (corner.x() == 1) std::swap(upperLeft.rx(), lowerRight.rx());
        if (corner.y() == 1) std::swap(upperLeft.ry(), lowerRight.ry());
        return {upperLeft, lowerRight};
    }

    // --- measurements

    void WriteMeasurements() {
        // The elements are removed before the test for an empty list, so that deleted measurements
        // also disappear from the file.
        for (TTagArray tag :
             {PRTag::GraphicAnnotationSequence, PRTag::GraphicLayerSequence, PRTag::ShutterShape,
              PRTag::ShutterLeft, PRTag::ShutterRight, PRTag::ShutterUpper, PRTag::ShutterLower,
              PRTag::ShutterValue, PRTag::MeasurementData, PRTag::ExactPoints})
            m_data.DeleteTag(tag);
        if (m_state.m_measurements.isEmpty()) return;
        // This must come before WriteEntry and WriteGraphics, which would otherwise get copies
        // that have no text.
        MeasureCopies();
        const QList<MeasurementEntry>& entries = m_state.m_measurements;
        QStringList texts;
        for (const MeasurementEntry& entry : entries) texts += WriteEntry(entry);
        m_data.AddTag(PRTag::MeasurementData, texts.join(PRMeasurementSeparator).toUtf8());
        const QString exact = ExactPoints::Write(entries);
        if (!exact.isEmpty()) m_data.AddTag(PRTag::ExactPoints, exact.toLatin1());
        WriteGraphics(m_data, entries, m_state);
    }

    // Measures copied measurements that no view has shown, since they have no values yet.
    void MeasureCopies() {
        // Holds copies of the measurements of one picture, so that the worker threads share no
        // entries.
        struct Marked {
            FrameKey picture;
            ViewMarks marks;
        };
        QList<MeasurementEntry>& entries = m_state.m_measurements;
        QHash<QString, QList<int>> places;  // places in `entries` by image
        QSet<QString> unmeasured;
        for (int i = 0; i < entries.size(); ++i) {
            places[entries[i].sopUid] += i;
            // Shutters are left out here, so an empty text on a shutter doesn't cause its image to
            // be read.
            if (entries[i].text.isEmpty() && entries[i].kind != Measurement::Shutter)
                unmeasured += entries[i].sopUid;
        }
        QList<Marked> pictures;
        ForImages([&](const PRImage& image) {
            if (!unmeasured.contains(image.sopInstanceUid) || !IsAtHand(image)) return;
            Marked marked{FrameKey::parse(image.key), {}};
            // All measurements of the picture are handed over, not just those without values.
            // Frame 0 stands for every frame of the object. The place in the list serves as the
            // id, by which the result finds its way back.
            for (int place : std::as_const(places[image.sopInstanceUid]))
                if (entries[place].frame == 0 || entries[place].frame == image.frame)
                    marked.marks.entries += {MeasurementStore::Id(place), entries[place]};
            pictures += marked;
        });
        // The call blocks until all pictures are done, so the results can be copied back below
        // without a lock. If an entry with frame 0 was measured on several frames, the last
        // picture's result stays.
        QtConcurrent::blockingMap(&PartWorkers(), pictures, [](Marked& marked) {
            MeasureNew(marked.marks, *ImageReader().Read(marked.picture));
        });
        for (const Marked& marked : std::as_const(pictures))
            for (const ViewMarks::Mark& mark : marked.marks.entries) entries[int(mark.id)] = mark.entry;
    }

    // Whether the image's file is known. References that were read from a state name it without its folder.
    static bool IsAtHand(const PRImage& image) {
        return QFileInfo(FrameKey::parse(image.key).file).isAbsolute();
    }

    TdcmPRObj& m_state;
    TdcmHdrObj& m_data;
    // Empty until ReadImages has run, and not changed by the writing steps.
    SeriesFacts m_facts;
};

// Discards whatever the state held and fills the dataset with the elements of a new, empty state.
// It names no study or images; those are added by PRFileWriter on saving.
void TdcmPRObj::CreateNewPRObject(const QString& contentLabel, const QString& description,
                                  const QString& creator) {
    Forget();
    Dataset->Clear();
    const auto add = [this](TTagArray tag, const QByteArray& value) { Dataset->AddTag(tag, value); };
    // One reading of the clock serves all four elements, so that date and time agree even around
    // midnight. Saving replaces the presentation date and time but leaves those of the instance.
    const QDateTime now = QDateTime::currentDateTime();
    const QByteArray date = now.toString(QStringLiteral("yyyyMMdd")).toLatin1();
    const QByteArray time = now.toString(QStringLiteral("HHmmss.zzz")).toLatin1();

    add(PRTag::MediaVersion, "257");
    add(PRTag::MediaSopClassUid, PresentationStateFiles::sopClass);
    add(PRTag::TransferSyntaxUid, "1.2.840.10008.1.2.1");
    add(PRTag::ImplementationClassUid, ImplementationClassUid().toLatin1());
    add(PRTag::ImplementationVersionName, ImplementationVersionName);
    // The description and the creator's name below are encoded in this same character set, so the
    // three have to be changed together.
    add(PRTag::SpecificCharacterSet, "ISO_IR 100");
    add(PRTag::SopClassUid, PresentationStateFiles::sopClass);
    UpdateSOPInstanceUID(GenerateUID(4));
    add(PRTag::SeriesInstanceUid, GenerateUID(3).toLatin1());
    add(PRTag::Manufacturer, InstallationManufacturer().toUtf8());
    add(PRTag::Modality, "PR");
    add(PRTag::SeriesDescription, "Orv Presentation State");
    add(PRTag::SeriesNumber, "99999");
    add(PRTag::Laterality, "");
    add(PRTag::InstanceNumber, "1");
    add(PRTag::PresentationLutShape, "IDENTITY");
    add(PRTag::PresentationCreationTime, time);
    add(PRTag::PresentationCreationDate, date);
    add(PRTag::InstanceCreationTime, time);
    add(PRTag::InstanceCreationDate, date);
    add(PRTag::ContentLabel, contentLabel.toLatin1());
    Dataset->AddTagUnicode(PRTag::ContentDescription, description, QStringLiteral("ISO_IR 100"));
    Dataset->AddTagUnicode(PRTag::ContentCreatorName, creator, QStringLiteral("ISO_IR 100"));
}

// Updates the dataset before it is written, so the dataset is changed even if saving fails. The
// state takes on the new file name after success alone.
bool TdcmPRObj::SaveToFile(const QString& fileName) {
    PRFileWriter(*this).Write();
    Dataset->SetWriteWithPreamble(true);
    if (!Dataset->SaveAsDicom(fileName)) return false;
    FFileName = fileName;
    return true;
}
