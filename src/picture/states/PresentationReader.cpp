/*
 * Loads a presentation state from its DICOM file and answers questions about how it shows an
 * image. LoadFromFile checks the SOP class, takes over the dataset and lets PRFileReader fill the
 * state: first references, then areas, windows and turns, and for this system's own files the
 * private values, some of which replace what the standard elements gave. Values go into one record
 * for the whole series or into records by image and frame, depending on whether an item names
 * images. GreyScale and PixelAspect do not use these records but read the kept dataset again on
 * each call.
 */
#include <QFileInfo>
#include <QRegularExpression>
#include <algorithm>
#include <cmath>

#include "core/Logger.h"
#include "database/PresentationStateFiles.h"
#include "dicom/DcmHdrObj.h"
#include "picture/measuring/ExactPoints.h"
#include "picture/states/PresentationElements.h"

namespace {

// Reads a number; 0 when it is missing or not finite.
double readNumber(const TdcmHdrObj& item, TTagArray tag, int place = 1) {
    // An element without a readable number gives 0, so callers treat 0 as not given where it would
    // make no sense, as for a slope or magnification.
    const double value = item.ReadTagValue(tag, place).toDouble();
    return std::isfinite(value) ? value : 0;
}

QPoint readPoint(const TdcmHdrObj& item, TTagArray tag) {
    return {item.ReadTagValue(tag, 1).toInt(), item.ReadTagValue(tag, 2).toInt()};
}

// fmod keeps the sign of its first argument: 450 becomes 90, but -90 stays and needs the full turn
// added to become 270.
double angle360(double degrees) {
    const double angle = std::fmod(degrees, 360.0);
    return angle < 0 ? angle + 360.0 : angle;
}

// The standard turns first and flips afterwards, the view and older programs the other way round.
std::optional<PRTurn> readTurn(const TdcmHdrObj& item, bool isOld) {
    if (!item.TagExists(PRTag::ImageRotation) && !item.TagExists(PRTag::ImageHorizontalFlip))
        return std::nullopt;
    const bool flip = item.ReadTagValue(PRTag::ImageHorizontalFlip) == QLatin1String("Y");
    const double angle = readNumber(item, PRTag::ImageRotation), rest = readNumber(item, PRTag::FreeRotation);
    // Swapping the order of turn and flip reverses the direction of the turn: a flipped state with
    // 90 degrees and a free rotation of 10 gives 270 + 10 = 280. Older files already hold the
    // angle in the view's order. The free rotation is added as it is.
    return PRTurn{flip, false, angle360((flip && !isOld ? 360.0 - angle : angle) + rest)};
}

std::shared_ptr<const ValueTable> readTable(const TdcmHdrObj* item) {
    if (!item) return nullptr;
    const int count = item->ReadTagValue(PRTag::LutDescriptor, 1).toInt();
    const TdcmTag* lutData = item->GetObject(PRTag::LutData).tag;
    if (!lutData) return nullptr;
    const QByteArray data = lutData->Value();
    auto table = std::make_shared<ValueTable>();
    // The count is kept in 16 bits, where 0 stands for 65536. The mask also handles a count that
    // was read as a signed number: -1 becomes 65535.
    const size_t wanted = (count & 0xFFFF) ? size_t(count & 0xFFFF) : 65536;
    table->first = item->ReadTagValue(PRTag::LutDescriptor, 2).toInt();
    // Elements of these types keep their values as texts.
    if (lutData->VR() == QLatin1String("US") || lutData->VR() == QLatin1String("SS")) {
        for (const QByteArray& value : data.split('\\')) table->entries.push_back(quint16(value.toInt()));
    } else {
        // Two bytes form an entry, low byte first: 0x34 0x12 gives 0x1234. A single byte left at
        // the end is ignored.
        for (qsizetype i = 0; i + 1 < data.size(); i += 2)
            table->entries.push_back(quint16(quint8(data[i]) | quint8(data[i + 1]) << 8));
    }
    // A table with too few entries is refused as a whole; surplus ones, such as padding, are cut
    // off.
    if (table->entries.size() < wanted) return nullptr;
    table->entries.resize(wanted);
    table->bits = std::clamp(item->ReadTagValue(PRTag::LutDescriptor, 3).toInt(), 8, 16);
    return table;
}

// Makes a window; nothing unless centre and width are finite numbers and the width is above 0.
std::optional<PRWindow> toWindow(const QString& center, const QString& width, const QString& function = {}) {
    const PRWindow window{center.toDouble(), width.toDouble(), function};
    return std::isfinite(window.center) && std::isfinite(window.width) && window.width > 0
               ? std::optional(window)
               : std::nullopt;
}

std::optional<PRWindow> readWindow(const TdcmHdrObj& item) {
    // Centre and width can have several values for alternative windows; the first of each is
    // taken.
    return toWindow(item.ReadTagValue(PRTag::WindowCenter, 1), item.ReadTagValue(PRTag::WindowWidth, 1),
                    item.ReadTagValue(PRTag::VoiLutFunction));
}

// Reads centre and width from one element.
std::optional<PRWindow> readWindow(const TdcmHdrObj& item, TTagArray tag) {
    return toWindow(item.ReadTagValue(tag, 1), item.ReadTagValue(tag, 2),
                    item.ReadTagValue(PRTag::VoiLutFunction));
}

// A reference without frame numbers names all frames of its image. The loop goes on after a
// reference to other frames, since the same image may be named again.
bool isNamedBy(const TdcmHdrObj& item, const PRImage& image) {
    for (int i = 1; const TdcmHdrObj* named = item.GetSubSequenceItem(PRTag::ReferencedImageSequence, i);
         ++i) {
        if (named->ReadTagValue(PRTag::ReferencedSopInstanceUid) != image.sopInstanceUid) continue;
        const QStringList frames =
            named->ReadTagValue(PRTag::ReferencedFrameNumber).split('\\', Qt::SkipEmptyParts);
        if (frames.isEmpty() || frames.contains(QString::number(image.frame))) return true;
    }
    return false;
}

// The item that names the image, else the item that names no image.
const TdcmHdrObj* itemFor(const TdcmHdrObj& state, TTagArray sequence, const PRImage& image) {
    const TdcmHdrObj* general = nullptr;
    for (int i = 1; const TdcmHdrObj* item = state.GetSubSequenceItem(sequence, i); ++i) {
        // An item for the image wins at once, wherever it stands; of several general items the
        // last one counts.
        if (!item->GetSubSequenceItem(PRTag::ReferencedImageSequence, 1))
            general = item;
        else if (isNamedBy(*item, image))
            return item;
    }
    return general;
}

}  // namespace

// Fills the fields of a presentation state from the dataset of its file.
class PRFileReader {
public:
    // Binds to the state's dataset, so Dataset must be set before and must not be replaced while
    // the reader lives.
    explicit PRFileReader(TdcmPRObj& state) : m_state(state), m_data(*state.Dataset) {}

    void Read() {
        // ReadReferences, ReadAreas and ReadWindows depend on these two flags, which therefore
        // come first.
        m_state.m_own = m_data.ReadTagValue(PRTag::PrivateCreator71) == QLatin1String(PRCreator);
        m_old = m_state.m_own && !m_data.TagExists(PRTag::Conventions);
        ReadReferences();
        ReadAreas();
        ReadWindows();
        // Every state has a turn; one that turns nothing is not recorded.
        if (const auto turn = readTurn(m_data, m_old); turn && *turn != PRTurn())
            m_state.m_forSeries.turn = turn;
        if (!m_state.m_own) return;
        // After ReadWindows, since the private series window replaces a general one read there.
        // LabelledGroups comes last, as it may ask which groups have been recorded.
        ReadPrivate();
        m_state.m_label = LabelledGroups();
    }

private:
    using Record = TdcmPRObj::Record;

    // Calls `use` for each image and frame that an item names. Without frame numbers, files of other makers
    // mean all frames; our own leave them out for images of one frame.
    template <class Use>
    void ForImages(const TdcmHdrObj& item, const Use& use) {
        for (int i = 1; const TdcmHdrObj* named = item.GetSubSequenceItem(PRTag::ReferencedImageSequence, i);
             ++i) {
            const QString sopClass = named->ReadTagValue(PRTag::ReferencedSopClassUid);
            const QString uid = named->ReadTagValue(PRTag::ReferencedSopInstanceUid);
            QStringList frames =
                named->ReadTagValue(PRTag::ReferencedFrameNumber).split('\\', Qt::SkipEmptyParts);
            const bool single = frames.isEmpty();
            if (single) frames += QString::number(m_state.m_own ? 1 : 0);
            for (const QString& frame : frames) {
                const int number = frame.trimmed().toInt();
                const QString file = named->ReadTagValue(PRTag::ReferencedFilename);
                // The number 0 is kept for records that hold for all frames; the key text needs a
                // real frame and gets at least 1.
                use(PRImage{sopClass, uid, number, FrameKey{file, std::max(1, number)}.text(single ? 1 : 2)},
                    *named);
            }
        }
    }

    // Creates the record when there is none yet, so callers first make sure that they have a value
    // to put in.
    Record& Of(const PRImage& image) { return m_state.m_forImages[{image.sopInstanceUid, image.frame}]; }

    void ReadReferences() {
        for (int i = 1;
             const TdcmHdrObj* series = m_data.GetSubSequenceItem(PRTag::ReferencedSeriesSequence, i); ++i) {
            const QString uid = series->ReadTagValue(PRTag::SeriesInstanceUid);
            ForImages(*series, [&](const PRImage& image, const TdcmHdrObj& item) {
                m_state.AddImageReference(image, uid);
                // The filter and scheme elements are private: their numbers have this meaning only
                // if the item names this system as creator.
                if (item.ReadTagValue(PRTag::PrivateCreator9) != QLatin1String(PRCreator)) return;
                // Six kinds in consecutive elements; a strength of 0, or a missing element,
                // records nothing.
                for (int kind = 0; kind < 6; ++kind)
                    if (const int strength = item.ReadTagValue(0x0009, PRTag::FirstFilter + kind).toInt())
                        Of(image).filters[kind] = strength;
                if (const auto scheme = ReadScheme(item)) Of(image).scheme = scheme;
            });
        }
    }

    // Schemes can be negative, but the element is unsigned. 0 means none.
    static std::optional<int> ReadScheme(const TdcmHdrObj& item) {
        // 65535 in the file becomes -1 here.
        const int scheme = qint16(item.ReadTagValue(PRTag::ColorScheme).toInt());
        return scheme ? std::optional(scheme) : std::nullopt;
    }

    void ReadAreas() {
        for (int i = 1; const TdcmHdrObj* item = m_data.GetSubSequenceItem(PRTag::DisplayedAreaSequence, i);
             ++i) {
            const auto area = ReadArea(*item);
            const auto turn = readTurn(*item, m_old);
            if (!item->GetSubSequenceItem(PRTag::ReferencedImageSequence, 1)) {
                m_state.m_forSeries.area = area;
                if (turn != PRTurn()) m_state.m_forSeries.turn = turn;
            }
            ForImages(*item, [&](const PRImage& image, const TdcmHdrObj&) {
                if (area) Of(image).area = area;
                if (turn) Of(image).turn = turn;
            });
        }
    }

    // The two corners as they are displayed: on a turned picture the first one need not be the smaller one.
    std::optional<PRArea> ReadArea(const TdcmHdrObj& item) const {
        PRArea area{readPoint(item, PRTag::AreaTopLeft), readPoint(item, PRTag::AreaBottomRight)};
        const QString mode = item.ReadTagValue(PRTag::SizeMode).toUpper();
        area.magnification = readNumber(item, PRTag::Magnification);
        // TRUE SIZE together with a factor above 0 is taken as a magnification; without one it
        // stays true size.
        if (mode == QLatin1String("MAGNIFY") ||
            (mode == QLatin1String("TRUE SIZE") && area.magnification > 0))
            area.mode = PRArea::Magnify;
        else if (mode == QLatin1String("TRUE SIZE"))
            area.mode = PRArea::TrueSize;
        if (area.mode == PRArea::Magnify && !(area.magnification > 0)) return std::nullopt;
        if (m_old) {
            // A fitted area that begins at 1 is the whole image, not a recorded area.
            if (area.mode == PRArea::ScaleToFit && area.topLeft == QPoint(1, 1)) return std::nullopt;
            // Corners of older files stay as stored, neither sorted nor moved to count from 0;
            // this mark tells them apart.
            area.isTurned = true;
            return area;
        }
        // An area that this system fits is always the whole image.
        if (m_state.m_own && area.mode == PRArea::ScaleToFit) return std::nullopt;
        if (area.topLeft.x() > area.bottomRight.x()) std::swap(area.topLeft.rx(), area.bottomRight.rx());
        if (area.topLeft.y() > area.bottomRight.y()) std::swap(area.topLeft.ry(), area.bottomRight.ry());
        // Has to follow the sorting, which decides which corner is the smaller one. Only the first
        // corner moves, so the second becomes the end just behind the area: 1\1 to 512\512 turns
        // into (0, 0) to (512, 512), which is 512 pixels wide.
        area.topLeft -= QPoint(1, 1);
        return area;
    }

    // A window that applies after the image's VOI table has an element of its own: other programs get a table
    // that includes it.
    std::optional<PRWindow> ReadWindow(const TdcmHdrObj& item) const {
        if (std::optional<PRWindow> window = readWindow(item, PRTag::TableWindow)) {
            window->of = PRWindow::TableOutput;
            return window;
        }
        std::optional<PRWindow> window = readWindow(item);
        // The window in the image's own values replaces the standard one, but only beside it:
        // without a standard window it is ignored.
        if (const auto own = readWindow(item, PRTag::ImageWindow); own && window) window = own;
        if (window && m_old) window->of = PRWindow::WhatIsShown;
        return window;
    }

    void ReadWindows() {
        for (int i = 1; const TdcmHdrObj* item = m_data.GetSubSequenceItem(PRTag::SoftcopyVoiLutSequence, i);
             ++i) {
            // Windows that follow from the image itself were written for other programs only.
            const QString explanation = item->ReadTagValue(PRTag::WindowExplanation);
            // In files of other makers the same texts have no special meaning, hence the test for
            // m_own.
            if (m_state.m_own &&
                (explanation == QLatin1String(PROwnWindow) || explanation == QLatin1String(PRChangedWindow)))
                continue;
            const auto window = ReadWindow(*item);
            if (!window) continue;
            if (!item->GetSubSequenceItem(PRTag::ReferencedImageSequence, 1))
                m_state.m_forSeries.window = window;
            ForImages(*item, [&](const PRImage& image, const TdcmHdrObj&) { Of(image).window = window; });
        }
    }

    // Reads by how much the user has changed the windows of all images. For other programs the file also has
    // the resulting windows.
    void ReadSeriesWindow() {
        // Five values: centre, width, what the window applies to, and the two parts of the change.
        const auto value = [this](int place) { return m_data.ReadTagValue(PRTag::SeriesWindow, place); };
        std::optional<PRWindow> window = toWindow(value(1), value(2));
        if (!window) return;
        window->of =
            value(3).toInt() == PRWindow::TableOutput ? PRWindow::TableOutput : PRWindow::ModalityValues;
        window->change = {readNumber(m_data, PRTag::SeriesWindow, 4),
                          readNumber(m_data, PRTag::SeriesWindow, 5)};
        m_state.m_forSeries.window = window;
    }

    void ReadPrivate() {
        ReadSeriesWindow();
        if (const auto scheme = ReadScheme(m_data)) m_state.m_forSeries.scheme = scheme;
        const QString scope = m_data.ReadTagValue(PRTag::SpecificScope);
        m_state.m_scope =
            scope == QLatin1String("1") || m_data.ReadTagValue(PRTag::NoSeriesScope) == QLatin1String("1");
        const bool old = !m_data.TagExists(PRTag::VersionNumber);
        const QString text =
            QString::fromUtf8(m_data.ReadTagValueAsANSIString(PRTag::MeasurementData)).trimmed();
        for (const QString& one : text.split(PRMeasurementSeparator, Qt::SkipEmptyParts)) {
            const auto entry = ReadEntry(one);
            if (!entry) {
                TLogger::getInstance()->Log(
                    LOG_WARNING, QStringLiteral("PresentationState"),
                    QStringLiteral("A stored measurement cannot be read and is left out"));
                continue;
            }
            m_state.m_measurements += *entry;
            m_state.m_measurements.last().old |= old;
        }
        ExactPoints::Restore(m_data.ReadTagValue(PRTag::ExactPoints), m_state.m_measurements);
    }

    PRGroups LabelledGroups() const {
        const QString name = m_data.ReadTagValue(PRTag::ContentLabel);
        for (const PRLabel& one : PRLabels)
            if (name == QLatin1String(one.text) && one.group != PRGroup::All) return one.group;
        if (m_data.TagExists(PRTag::DisplayedAreaSequence)) return PRGroup::All;
        // Older programs gave their reduced states the label of a full one.
        const PRGroups groups = m_state.RecordedGroups();
        // Window and turn together give the window group alone; turn counts only when nothing else
        // is recorded, and is also the answer when nothing is recorded at all.
        const PRGroups others = groups & ~PRGroups(PRGroup::Turn);
        return others ? others : PRGroups(PRGroup::Turn);
    }

    TdcmPRObj& m_state;
    const TdcmHdrObj& m_data;
    bool m_old = false;  // the file was written by an older program of this system
};

QString TdcmPRObj::FileNameOf(int number) {
    return QStringLiteral("PS%1.pre").arg(number);
}

// The counterpart of FileNameOf: ps12.PRE gives 12, a name of another form -1. Nine digits at most
// keep the number within an int.
int TdcmPRObj::NumberOf(const QString& fileName) {
    static const QRegularExpression numbered(QStringLiteral("^PS(\\d{1,9})\\.pre$"),
                                             QRegularExpression::CaseInsensitiveOption);
    const auto match = numbered.match(QFileInfo(fileName).fileName());
    return match.hasMatch() ? match.captured(1).toInt() : -1;
}

bool TdcmPRObj::LoadFromFile(const QString& fileName) {
    auto dataset = std::make_unique<TdcmHdrObj>();
    dataset->ReadDCMHeader(fileName);
    if (dataset->ReadTagValue(PRTag::SopClassUid) != QLatin1String(PresentationStateFiles::sopClass))
        return false;

    // Only now is the old content dropped: a file of another SOP class leaves the state as it was.
    Forget();
    Dataset = std::move(dataset);
    FFileName = fileName;
    FLoadedFromFile = true;
    Changed = {};
    Number = NumberOf(fileName);
    PRFileReader(*this).Read();
    return true;
}

PRGreyScale TdcmPRObj::GreyScale(const PRImage& image) const {
    PRGreyScale grey;
    grey.modalityTable = readTable(Dataset->GetSubSequenceItem(PRTag::ModalityLutSequence, 1));
    // An intercept counts only together with a slope other than 0; otherwise both keep their
    // defaults.
    if (const double slope = readNumber(*Dataset, PRTag::RescaleSlope); slope != 0) {
        grey.slope = slope;
        grey.intercept = readNumber(*Dataset, PRTag::RescaleIntercept);
    }
    if (const TdcmHdrObj* item = itemFor(*Dataset, PRTag::SoftcopyVoiLutSequence, image)) {
        grey.voiTable = readTable(item->GetSubSequenceItem(PRTag::VoiLutSequence, 1));
        // A readable table takes precedence; the item's window is read only when there is none, so
        // at most one of the two is filled in.
        if (!grey.voiTable) grey.window = readWindow(*item);
    }
    grey.presentationTable = readTable(Dataset->GetSubSequenceItem(PRTag::PresentationLutSequence, 1));
    grey.inverse = Dataset->ReadTagValue(PRTag::PresentationLutShape) == QLatin1String("INVERSE");
    return grey;
}

double TdcmPRObj::PixelAspect(const PRImage& image) const {
    const TdcmHdrObj* item = itemFor(*Dataset, PRTag::DisplayedAreaSequence, image);
    if (!item) return 1;
    // The spacing is tried first, then the ratio. Vertical comes before horizontal: 0.5\0.25 gives
    // 2, pixels twice as high as wide. Without two values above 0 in either element the result is
    // 1.
    for (TTagArray tag : {PRTag::PresentationPixelSpacing, PRTag::PresentationPixelAspectRatio}) {
        const double vertical = readNumber(*item, tag, 1), across = readNumber(*item, tag, 2);
        if (vertical > 0 && across > 0) return vertical / across;
    }
    return 1;
}
