/*
 * Writes a volume for the 3D program: slices in shared memory or in files, and a description in
 * info.ini. WriteVolume empties the folder, finds one common scale with commonUnit, lets
 * VoxelWriter convert and store the slices on several threads, and calls describe last. The scale
 * and the final mode must reach both the voxels and the description, or the program would misread
 * the values. Failures travel as exceptions; a stop requested through the progress ends the work
 * without one.
 */
#include "viewer/outside/VolumeFiles.h"

#include <QFileInfo>
#include <QMap>
#include <QRegularExpression>
#include <QtConcurrent>
#include <algorithm>
#include <cmath>
#include <limits>
#include <mutex>

#include "core/Error.h"
#include "core/Files.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "picture/HeaderData.h"

namespace {

constexpr int maxThreads = 4;  // each holds a frame
// The 3D program reads a file with more frames from files, not from the shared memory.
constexpr int mostFramesInMemory = 1000;
const char* const source = "ExportTo3D";

// Reads one frame and throws if it has no pixels or is in colour, so callers can rely on a grey
// picture that is not null.
PixelFramePtr readSlice(TdcmHdrObj& header, const FrameKey& key) {
    const PixelFramePtr frame = header.ReadFrame(key.frame);
    if (!frame) throw Error(key.file + " has no picture");
    DICOMdata data;
    LoadHeaderData(header, key.frame, data);
    if (!data.HasGreyValues()) throw Error(key.file + " is a colour picture");
    return frame;
}

// Slope and intercept that turn stored values into real ones.
struct StoredUnit {
    double slope = 1, intercept = 0;
    bool operator==(const StoredUnit&) const = default;
};

// Slope and intercept of one frame. With a modality table no linear rule applies, so the neutral
// unit of 1 and 0 is used.
StoredUnit unitOf(const TdcmHdrObj& header, int frame) {
    const FrameTable frames = header.Frames();
    // Frame numbers start at 1. In a file of 3 frames, number 0 gives index 0 and number 5 gives
    // index 2.
    const FrameInfo& info = frames->at(size_t(std::clamp(frame, 1, int(frames->size())) - 1));
    return info.modalityTable ? StoredUnit() : StoredUnit{info.slope, info.intercept};
}

// The scale for all slices: the largest one, which has room for the values of all. PET slices have one each.
StoredUnit commonUnit(const QList<FrameKey>& slices) {
    StoredUnit common{0, 0};
    std::unique_ptr<TdcmHdrObj> header;
    for (const FrameKey& slice : slices) {
        // The header is kept while the file stays the same, so that a file with many frames in a
        // row is opened once.
        if (!header || header->FileName() != slice.file) header = std::make_unique<TdcmHdrObj>(slice.file);
        const StoredUnit unit = unitOf(*header, slice.frame);
        // Compares sizes without signs and keeps the first of equals. Slopes of 0.5, 2 and 1 give
        // the unit of the second slice, together with its intercept.
        if (std::abs(unit.slope) > std::abs(common.slope)) common = unit;
    }
    return common;
}

template <class Sample>
void changeUnit(QByteArray& bytes, const StoredUnit& from, const StoredUnit& to, int shift) {
    // A real value is sample * slope * 2^shift + intercept. Setting this equal for both units
    // gives the factor and the difference. From slope 1, intercept 0 to slope 2, intercept -100
    // with shift 2, the factor is 0.5 and the difference 50 / 4 = 12.5. Sample 75, which means
    // 300, becomes 50, and 50 * 2 * 4 - 100 is 300 again.
    const double factor = from.slope / to.slope,
                 difference = std::ldexp((from.intercept - to.intercept) / to.slope, -shift);
    auto* samples = reinterpret_cast<Sample*>(bytes.data());
    // Rounds to the nearest whole sample and clamps to the range of the type, since a plain cast
    // would cut off fractions and is undefined outside that range.
    std::transform(samples, samples + bytes.size() / qsizetype(sizeof(Sample)), samples, [&](Sample value) {
        return Sample(std::clamp(std::nearbyint(value * factor + difference),
                                 double(std::numeric_limits<Sample>::min()),
                                 double(std::numeric_limits<Sample>::max())));
    });
}

QByteArray valuesIn(const StoredUnit& to, const StoredUnit& from, const PixelFrame& frame) {
    // Shares the frame's bytes at first. The call of data() in changeUnit detaches the copy, so
    // the frame itself stays unchanged.
    QByteArray bytes = frame.bytes;
    // Skips the conversion for the usual series with one unit, which also keeps its samples
    // exactly as stored.
    if (from == to) return bytes;
    if (frame.bitsAllocated == 8)
        changeUnit<quint8>(bytes, from, to, frame.shift);
    else if (frame.isSigned)
        changeUnit<qint16>(bytes, from, to, frame.shift);
    else
        changeUnit<quint16>(bytes, from, to, frame.shift);
    return bytes;
}

// Stores the slices of a volume on several threads. Slices of one file stay on one thread, and
// each slice has its own place in the memory or its own file, so the voxels need no lock. The
// orders and the progress are held by reference and must outlive the writer.
class VoxelWriter {
public:
    // The first slice sets the size and depth that the others must have. A null memory means that
    // files are written.
    VoxelWriter(const VolumeOrders& orders, const PixelFrame& first, const StoredUnit& unit,
                SharedMemory* memory, VolumeProgress& progress)
        : m_orders(orders),
          m_unit(unit),
          m_columns(first.columns),
          m_rows(first.rows),
          m_bits(first.bitsAllocated),
          m_memory(memory),
          m_progress(progress) {}

    void WriteAll() {
        // Each file is opened once, however many frames it has.
        QMap<QString, QList<int>> numbers;
        const QList<FrameKey>& slices = m_orders.volume.slices;
        // Keeps the position in the volume, not the frame number, because this position decides
        // where the slice is stored. The files may therefore be handled in any order.
        for (int i = 0; i < slices.size(); ++i) numbers[slices[i].file] << i;
        QList<QList<int>> files = numbers.values();
        QThreadPool threads;
        threads.setMaxThreadCount(maxThreads);
        // Waits until the last file is done, so m_failure can be read afterwards without the lock.
        QtConcurrent::blockingMap(&threads, files, [this](const QList<int>& file) { WriteFrames(file); });
        if (!m_failure.isEmpty()) throw Error(m_failure);
    }

private:
    void WriteFrames(const QList<int>& numbers) {
        // Exceptions are caught here and raised again by WriteAll as one Error, so that they do
        // not leave a pool thread.
        try {
            if (m_isFailed) return;
            TdcmHdrObj header(m_orders.volume.slices[numbers.first()].file);
            for (const int number : numbers) {
                // Checked before each frame, so a stop or a failure in another thread takes effect
                // even within a long file.
                if (m_progress.isStopped || m_isFailed) return;
                const FrameKey& slice = m_orders.volume.slices[number];
                const PixelFramePtr frame = readSlice(header, slice);
                Write(number, *frame, valuesIn(m_unit, unitOf(header, slice.frame), *frame));
                ++m_progress.done;
            }
        } catch (const std::exception& e) {
            const std::lock_guard guard(m_lock);
            // Only the first failure is kept. Those of other threads may follow while they are
            // still finishing a frame.
            if (m_failure.isEmpty()) m_failure = QString::fromUtf8(e.what());
            m_isFailed = true;
        }
    }

    void Write(int number, const PixelFrame& frame, const QByteArray& values) {
        // The offset below rests on equal sizes, so a deviating slice must end the export instead
        // of overwriting its neighbours.
        if (frame.columns != m_columns || frame.rows != m_rows || frame.bitsAllocated != m_bits)
            throw Error(m_orders.volume.slices[number].file + " has another size than the first slice");
        if (!m_memory) return WriteFile(m_orders.folder + "Slices." + QString::number(number), values);
        const qint64 count = qint64(m_columns) * m_rows;
        // Slices lie one after another with two bytes per voxel. With 512 columns and 512 rows,
        // slice 3 begins at voxel 786432. The product is taken in 64 bits, since large volumes
        // exceed an int.
        auto* voxels = reinterpret_cast<quint16*>(m_memory->data()) + count * number;
        // Samples of 8 bits are widened to 16 in the memory, while slice files keep one byte per
        // sample. Signed samples are copied bit for bit.
        if (m_bits == 8)
            std::copy_n(reinterpret_cast<const quint8*>(values.constData()), count, voxels);
        else
            std::copy_n(reinterpret_cast<const quint16*>(values.constData()), count, voxels);
    }

    const VolumeOrders& m_orders;
    const StoredUnit m_unit;
    const int m_columns, m_rows, m_bits;
    SharedMemory* const m_memory;
    VolumeProgress& m_progress;
    std::atomic<bool> m_isFailed = false;
    std::mutex m_lock;
    QString m_failure;
};

// Writes info.ini. The 3D program needs a byte order mark, which IniFile does not write.
class Description {
public:
    void Section(const char* name) { m_text += QStringLiteral("[%1]\r\n").arg(name); }
    // Adds a line. Texts come from outside, so line breaks in them are replaced, since they could begin
    // another key.
    void Add(const char* key, QString value) {
        // A whole run is replaced by one space, so a carriage return with a line feed leaves a
        // single gap.
        static const QRegularExpression breaks("[\\p{Cc}\\x{2028}\\x{2029}]+");
        m_text += QString(key) + '=' + value.replace(breaks, " ") + "\r\n";
    }
    void Add(const char* key, int value) { Add(key, QString::number(value)); }
    // Fifteen digits keep a double close to exact without showing its binary rounding: 0.1 is
    // written as 0.1.
    void Add(const char* key, double value) { Add(key, QString::number(value, 'g', 15)); }
    QByteArray Bytes() const { return "\xEF\xBB\xBF" + m_text.toUtf8(); }

private:
    QString m_text;
};

bool isCt(const QString& sopClassUid) {
    return sopClassUid == "1.2.840.10008.5.1.4.1.1.2" || sopClassUid == "1.2.840.10008.5.1.4.1.1.2.1";
}

// A picture without a window gets one that shows all its values.
void ensureWindow(DICOMdata& data, const PixelFrame& frame, const FrameInfo& info) {
    if (data.WindowWidth > 0) return;
    const double low = ModalityValue(frame, info, frame.lowest),
                 high = ModalityValue(frame, info, frame.highest);
    // Values from -1000 to 3000 give a width of 4000 and a centre of 1000. A picture of one single
    // value gets a width of 1, so that the width stays above zero.
    data.WindowWidth = high > low ? high - low : 1;
    data.WindowCenter = (low + high) / 2;
}

// Builds the text of info.ini. Patient, study and geometry are taken from the header of the last
// slice, whereas the unit is the common one and the mode is the one really used, which can differ
// from orders.mode.
QByteArray describe(const VolumeOrders& orders, int mode, const StoredUnit& unit) {
    const FrameKey& last = orders.volume.slices.last();
    TdcmHdrObj header(last.file);
    const PixelFramePtr frame = readSlice(header, last);
    DICOMdata data;
    LoadHeaderData(header, last.frame, data);
    const FrameTable frames = header.Frames();
    ensureWindow(data, *frame, frames->at(size_t(std::clamp(last.frame, 1, int(frames->size())) - 1)));
    const QString characterSet = header.ReadTagValue(Tag::SpecificCharacterSet);

    Description text;
    text.Section("SETTINGS");
    text.Add("ImportMode", mode);
    text.Add("Language", orders.language);
    // Without exported pixels the program needs the folder of the original images. It is taken
    // from the first slice.
    if (mode == VolumeOrders::NoPixels)
        text.Add("ImagePath", QFileInfo(orders.volume.slices.first().file).path() + '/');
    text.Add("OutputCharacterSet", orders.settings.GetCharSetAccordingToBehavior(characterSet));

    text.Section("SERIES DEFINITIONS");
    text.Add("XSpacing", data.PixelSpacing.X * 10);
    text.Add("YSpacing", data.PixelSpacing.Y * 10);
    // Unlike the two spacings above, this one is written without a factor, as it comes from the
    // ordered volume.
    text.Add("ZSpacing", orders.volume.spacing);
    text.Add("XDim", frame->columns);
    text.Add("YDim", frame->rows);
    text.Add("ZDim", int(orders.volume.slices.size()));
    text.Add("gWinWid", data.WindowWidth);
    text.Add("gWinCen", data.WindowCenter);
    text.Add("SliceThickness", data.SliceThickness);
    // The image class decides for CT, whatever modality the header names.
    text.Add("Modality", isCt(data.SopClassUID) ? QStringLiteral("CT") : data.modality);
    text.Add("PatientPosition", data.PatientPos);
    text.Add("ImagePositionPatient", data.ImagePosPat);
    // Keeps the first two parts of the value, which are separated by backslashes.
    text.Add("ImageOrientation", data.PatientOrient.section('\\', 0, 1));
    text.Add("ImageOrientationPatient", data.ImageOrientPat);
    text.Add("StudyInstanceUID", header.ReadTagValue(Tag::StudyInstanceUID));
    text.Add("SeriesInstanceUID", orders.newSeriesUid);
    // Intercept and Scale describe the samples after valuesIn, so they come from the common unit
    // and not from this slice's own header.
    text.Add("Intercept", unit.intercept);
    // The shift is part of the scale because the samples are stored without it: slope 2 with shift
    // 4 gives 32.
    text.Add("Scale", unit.slope * double(1 << frame->shift));
    text.Add("BitsStored", frame->bitsStored);
    text.Add("BitsAllocated", frame->bitsAllocated);
    text.Add("PixelRepresentation", int(frame->isSigned));
    text.Add("RequestedSeriesNumber", orders.newSeriesNumber);
    text.Add("SpecificCharacterSet",
             VerifyCharacterSetString(characterSet, orders.settings.DefaultCharacterSet));
    text.Add("SOPClassUID", data.SopClassUID);
    text.Add("LossyCompression", data.LossyCompression);

    text.Section("DEMOGRAPHICS");
    text.Add("PatientName", header.ReadTagValue(Tag::PatientName));
    text.Add("PatientSex", data.Sex);
    text.Add("PatientBd", data.Birthdate);
    text.Add("PatientID", data.PatientID);
    text.Add("AccessionNo", data.AccessNo);
    text.Add("Hospital", data.InstName);
    text.Add("RefPhys", header.ReadTagValue(Tag::ReferringPhysiciansName));
    text.Add("PerfPhys", data.PerfPhys);
    text.Add("StudyDate", data.StudyDate);
    text.Add("StudyTime", data.StudyTime);
    text.Add("BodyPart", data.BodyPart);

    text.Section("DICOM Connection");
    text.Add("Tessaro PORT", orders.serverPort);
    text.Add("Tessaro AET", orders.serverTitle);
    return text.Bytes();
}

}  // namespace

// Returns the shared memory with the voxels, which the caller must hold for as long as the program
// reads it, or null if the memory was not used. Throws if a step fails. Blocks until all is
// written, so it belongs in a background thread.
std::shared_ptr<SharedMemory> WriteVolume(const VolumeOrders& orders, VolumeProgress& progress) {
    if (!CreateDirectoryLogged(orders.folder)) throw Error("Could not create " + orders.folder);
    // Files of the former volume go first. Otherwise a shorter volume would leave old slices
    // behind, and a stopped export an old info.ini.
    DeleteFilesByMask(orders.folder, "*.*");

    const QList<FrameKey>& slices = orders.volume.slices;
    const StoredUnit unit = commonUnit(slices);
    int mode = orders.mode;
    std::shared_ptr<SharedMemory> memory;
    if (mode != VolumeOrders::NoPixels) {
        TdcmHdrObj header(slices.first().file);
        // Read once in advance, since the size of the memory depends on it.
        const PixelFramePtr first = readSlice(header, slices.first());
        // A series of 1001 slices from one file counts as long, while 1000 slices, or slices from
        // several files, can still go into the memory.
        const bool isLongFile =
            slices.size() > mostFramesInMemory && slices.first().file == slices.last().file;
        if (mode == VolumeOrders::Memory && !isLongFile) {
            QString reason;
            memory = SharedMemory::create(orders.memoryName,
                                          qint64(first->columns) * first->rows * slices.size() * 2, &reason);
            if (!memory) TLogger::getInstance()->LogError("Failed to create handle. " + reason, source);
        }
        // Covers long files and a memory that could not be created. The mode is changed as well,
        // so that info.ini names the way the voxels really went.
        if (!memory) mode = VolumeOrders::Files;
        VoxelWriter(orders, *first, unit, memory.get(), progress).WriteAll();
    }
    // Written last and only for a complete volume. A stop leaves WriteAll without an exception, so
    // it has to be asked for here.
    if (!progress.isStopped) WriteFile(orders.folder + "info.ini", describe(orders, mode, unit));
    return memory;
}
