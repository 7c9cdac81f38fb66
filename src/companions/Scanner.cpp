/*
 * Finds scanners through SANE and reads pages from them as images. FindScanners opens each device
 * briefly to learn its sources, modes and resolutions. ScanPages opens the chosen one, sets its
 * options, and hands over page after page until the callback declines, the feeder is empty or the
 * limit is reached. A page consists of one frame or, with some scanners, of one frame for each
 * colour. Both entry points share one initialisation of SANE and must be called on the same
 * thread.
 */
#include "companions/Scanner.h"

#include <sane/sane.h>
#include <sane/saneopts.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

namespace {

constexpr double inch = 25.4;  // mm

QString textOf(SANE_Status status) {
    return QString::fromLatin1(sane_strstatus(status));
}

bool isReady() {
    // The static value makes this run once. A failure is remembered too, so it is not tried again
    // while the program runs.
    static const bool ready = sane_init(nullptr, nullptr) == SANE_STATUS_GOOD;
    return ready;
}

/// One scanner while it is open.
class Scanner {
public:
    // If opening fails the handle stays null and the destructor closes nothing. Check Status
    // before any other method is used.
    explicit Scanner(const QString& device) { m_status = sane_open(device.toUtf8().constData(), &m_handle); }
    ~Scanner() {
        if (m_handle) sane_close(m_handle);
    }
    Scanner(const Scanner&) = delete;
    Scanner& operator=(const Scanner&) = delete;

    SANE_Status Status() const { return m_status; }
    SANE_Handle Handle() const { return m_handle; }

    /// The number of a scanner's option, 0 when there is none. The numbers change with the paper source, so
    /// each call searches anew.
    int Find(const char* name) const {
        const SANE_Option_Descriptor* option = nullptr;
        // Option 0 holds the number of options, so the search begins at 1. It ends at the first
        // null descriptor. Inactive options are passed over, since they cannot be set at present.
        for (int i = 1; (option = sane_get_option_descriptor(m_handle, i)); ++i)
            if (option->name && !std::strcmp(option->name, name) && SANE_OPTION_IS_ACTIVE(option->cap))
                return i;
        return 0;
    }
    const SANE_Option_Descriptor* Option(const char* name) const {
        const int i = Find(name);
        return i ? sane_get_option_descriptor(m_handle, i) : nullptr;
    }
    QStringList Texts(const char* name) const {
        QStringList texts;
        const SANE_Option_Descriptor* option = Option(name);
        if (option && option->constraint_type == SANE_CONSTRAINT_STRING_LIST)
            for (const SANE_String_Const* text = option->constraint.string_list; *text; ++text)
                texts << QString::fromUtf8(*text);
        return texts;
    }
    void Set(const char* name, const QString& text) {
        const SANE_Option_Descriptor* option = Option(name);
        // An option that the scanner lacks is skipped silently, and the scanner then keeps its own
        // setting.
        if (text.isEmpty() || !option || option->type != SANE_TYPE_STRING) return;
        // The option's size includes the final zero. With size 8, "Flatbed" keeps its 7 bytes and
        // gets one zero, while "Gray" gets four. SANE may read the whole size, so the buffer must
        // be filled up to it.
        QByteArray value = text.toUtf8().left(option->size - 1);
        value.append(option->size - value.size(), '\0');
        sane_control_option(m_handle, Find(name), SANE_ACTION_SET_VALUE, value.data(), nullptr);
    }
    void Set(const char* name, double number) {
        const SANE_Option_Descriptor* option = Option(name);
        // Admits only options with a single number. For an array SANE would read past this one
        // word.
        if (!option || option->size != sizeof(SANE_Word)) return;
        // A fixed-point option counts in units of 1/65536, so 300 becomes 19660800. Other types
        // get the rounded whole number.
        SANE_Word value = option->type == SANE_TYPE_FIXED ? SANE_FIX(number) : SANE_Word(std::lround(number));
        sane_control_option(m_handle, Find(name), SANE_ACTION_SET_VALUE, &value, nullptr);
    }
    /// The lowest and the highest value of an option.
    std::optional<std::pair<double, double>> Range(const char* name) const {
        const SANE_Option_Descriptor* option = Option(name);
        if (!option || option->constraint_type != SANE_CONSTRAINT_RANGE) return {};
        const SANE_Range& range = *option->constraint.range;
        return std::pair(NumberOf(*option, range.min), NumberOf(*option, range.max));
    }
    QList<int> Resolutions() const;

private:
    // Undoes the fixed-point form, so that callers compare plain numbers whatever the option's
    // type.
    static double NumberOf(const SANE_Option_Descriptor& option, SANE_Word word) {
        return option.type == SANE_TYPE_FIXED ? SANE_UNFIX(word) : word;
    }

    SANE_Handle m_handle = nullptr;
    SANE_Status m_status;
};

// A scanner names its resolutions as a list or as a range. A list is taken as it is, with its
// length in element 0. From a range only the usual values are offered: 50 to 600 gives 75, 100,
// 150, 200, 300, 400 and 600. With neither the result is empty.
QList<int> Scanner::Resolutions() const {
    constexpr int usual[] = {75, 100, 150, 200, 300, 400, 600, 1200};
    const SANE_Option_Descriptor* option = Option(SANE_NAME_SCAN_RESOLUTION);
    QList<int> found;
    if (option && option->constraint_type == SANE_CONSTRAINT_WORD_LIST)
        for (int i = 1; i <= option->constraint.word_list[0]; ++i)
            found << int(std::lround(NumberOf(*option, option->constraint.word_list[i])));
    if (const auto range = Range(SANE_NAME_SCAN_RESOLUTION))
        for (int dpi : usual)
            if (dpi >= range->first && dpi <= range->second) found << dpi;
    // The scan window falls back to the last entry, which is the highest one thanks to this order.
    std::sort(found.begin(), found.end());
    return found;
}

// The order of the parts decides before the order of the texts: for "Normal" and "Flatbed", the
// parts "flatbed", "normal" give "Flatbed". The scanner's own spelling is returned because it must
// be sent back unchanged.
QString firstWith(const QStringList& texts, std::initializer_list<const char*> parts) {
    for (const char* part : parts)
        for (const QString& text : texts)
            if (text.contains(QLatin1String(part), Qt::CaseInsensitive)) return text;
    return {};
}

ScannerInfo infoOf(const SANE_Device& device) {
    ScannerInfo info;
    info.device = QString::fromUtf8(device.name);
    info.title = (QString::fromUtf8(device.vendor) + ' ' + QString::fromUtf8(device.model)).simplified();
    const Scanner scanner(info.device);
    // A scanner that cannot be opened, perhaps because it is in use, is still listed by its title
    // but offers no settings.
    if (scanner.Status() != SANE_STATUS_GOOD) return info;
    const QStringList sources = scanner.Texts(SANE_NAME_SCAN_SOURCE),
                      modes = scanner.Texts(SANE_NAME_SCAN_MODE);
    info.flatbed = firstWith(sources, {"flatbed", "normal"});
    info.feeder = firstWith(sources, {"adf", "feeder"});
    info.resolutions = scanner.Resolutions();
    info.colour = firstWith(modes, {"color", "colour"});
    info.grey = firstWith(modes, {"gray", "grey"});
    info.blackWhite = firstWith(modes, {"lineart", "binary", "black"});
    return info;
}

// The sample of a pixel, as 8 bits. A black and white scan has one bit for each pixel, which is set for
// black.
int sampleOf(const char* line, int index, int depth) {
    // The leftmost pixel is the highest bit. Index 10 lies in byte 1 and is shifted by 7 - 2 = 5.
    if (depth == 1) return quint8(line[index / 8]) >> (7 - index % 8) & 1 ? 0 : 255;
    // Keeps the upper half of the 16 bits, so 0xABCD becomes 0xAB.
    if (depth == 16) return reinterpret_cast<const quint16*>(line)[index] >> 8;
    return quint8(line[index]);
}

// The bytes must hold at least as many lines as the page has, which readPage checks before. Lines
// are found by bytes_per_line and not by the width, since a line may end with padding.
void putLines(QImage& page, const SANE_Parameters& frame, const QByteArray& bytes) {
    const int samples = frame.format == SANE_FRAME_RGB ? 3 : 1;
    for (int y = 0; y < page.height(); ++y) {
        const char* line = bytes.constData() + qsizetype(y) * frame.bytes_per_line;
        uchar* target = page.scanLine(y);
        for (int x = 0; x < page.width(); ++x) {
            if (frame.format == SANE_FRAME_GRAY) {
                target[x] = uchar(sampleOf(line, x, frame.depth));
            } else if (samples == 3) {
                for (int s = 0; s < 3; ++s) target[3 * x + s] = uchar(sampleOf(line, 3 * x + s, frame.depth));
            } else {  // the scanner sends each colour in a pass of its own
                // The formats for red, green and blue follow each other, so the difference is 0, 1
                // or 2. Green of pixel 5 goes to byte 15 + 1 = 16. The other two colours of the
                // pixel stay untouched.
                target[3 * x + frame.format - SANE_FRAME_RED] = uchar(sampleOf(line, x, frame.depth));
            }
        }
    }
}

SANE_Status readFrame(SANE_Handle scanner, QByteArray& bytes) {
    SANE_Byte buffer[65536];
    SANE_Int length = 0;
    SANE_Status status;
    while ((status = sane_read(scanner, buffer, sizeof buffer, &length)) == SANE_STATUS_GOOD)
        bytes.append(reinterpret_cast<const char*>(buffer), length);
    // The end of the data is how a complete frame ends, so it counts as success. Any other status
    // is passed on, such as an empty feeder.
    return status == SANE_STATUS_EOF ? SANE_STATUS_GOOD : status;
}

SANE_Status readPage(SANE_Handle scanner, QImage& page) {
    SANE_Parameters frame;
    do {
        SANE_Status status = sane_start(scanner);
        // Asked only after the start, when the values are those of the running scan and no longer
        // an estimate.
        if (status == SANE_STATUS_GOOD) status = sane_get_parameters(scanner, &frame);
        if (status != SANE_STATUS_GOOD) return status;
        QByteArray bytes;
        status = readFrame(scanner, bytes);
        if (status != SANE_STATUS_GOOD) return status;
        // Scanners that draw the paper in know its length only at the end.
        const int lines = frame.bytes_per_line > 0 ? int(bytes.size() / frame.bytes_per_line) : 0;
        // Less than one complete line is no page. Otherwise 8415000 bytes at 2550 a line give 3300
        // lines, and an incomplete line at the end is dropped.
        if (lines == 0) return SANE_STATUS_IO_ERROR;
        // Only the first frame creates the page. Later colour passes write into the same image.
        if (page.isNull())
            page =
                QImage(frame.pixels_per_line, lines,
                       frame.format == SANE_FRAME_GRAY ? QImage::Format_Grayscale8 : QImage::Format_RGB888);
        // A later pass with fewer lines would make putLines read beyond its bytes.
        if (lines < page.height()) return SANE_STATUS_IO_ERROR;
        putLines(page, frame, bytes);
    } while (!frame.last_frame);
    return SANE_STATUS_GOOD;
}

void setUp(Scanner& scanner, const ScanChoice& choice) {
    // The source comes first because it can change which other options exist and what they allow.
    // The corners come last, so their ranges fit the source and mode just set.
    scanner.Set(SANE_NAME_SCAN_SOURCE, choice.source);
    scanner.Set(SANE_NAME_SCAN_MODE, choice.mode);
    if (choice.resolution > 0) scanner.Set(SANE_NAME_SCAN_RESOLUTION, choice.resolution);
    // Asks for the whole page, since some scanners begin with a part of it.
    for (const char* end : {SANE_NAME_SCAN_BR_X, SANE_NAME_SCAN_BR_Y})
        if (const auto range = scanner.Range(end)) scanner.Set(end, range->second);
}

}  // namespace

QList<ScannerInfo> FindScanners() {
    QList<ScannerInfo> found;
    const SANE_Device** devices = nullptr;
    if (!isReady() || sane_get_devices(&devices, SANE_FALSE) != SANE_STATUS_GOOD) return found;
    // The list of devices ends with a null pointer.
    for (; *devices; ++devices) found << infoOf(**devices);
    for (ScannerInfo& scanner : found) {
        // Of two scanners with the same title the first gets its device name added. The second is
        // then the only one with the plain title and keeps it, so the user can tell them apart.
        const auto isCalledSo = [&](const ScannerInfo& other) { return other.title == scanner.title; };
        if (std::count_if(found.begin(), found.end(), isCalledSo) > 1)
            scanner.title += " (" + scanner.device + ')';
    }
    return found;
}

// Returns an empty text on success. Pages go to the callback one by one, so those before a problem
// are already delivered when the problem is returned.
QString ScanPages(const ScanChoice& choice, int maxPages, const std::function<bool(const QImage&)>& page) {
    if (!isReady()) return textOf(SANE_STATUS_UNSUPPORTED);
    Scanner scanner(choice.device);
    if (scanner.Status() != SANE_STATUS_GOOD) return textOf(scanner.Status());
    setUp(scanner, choice);
    SANE_Status status = SANE_STATUS_GOOD;
    int pages = 0;
    while (pages < maxPages) {
        QImage scanned;
        status = readPage(scanner.Handle(), scanned);
        if (status != SANE_STATUS_GOOD) break;
        if (choice.resolution > 0) {
            // Images store dots per metre: 300 dpi gives 300 * 1000 / 25.4, rounded to 11811. This
            // keeps the paper's size with the picture.
            const int dots = int(std::lround(choice.resolution * 1000 / inch));
            scanned.setDotsPerMeterX(dots);
            scanned.setDotsPerMeterY(dots);
        }
        ++pages;
        // Without a feeder the loop ends after one page, since a second start would scan the same
        // sheet again.
        if (!page(scanned) || !choice.isFeeder) break;
    }
    // Reached on every way out of the loop. It ends the scan for the device, also after complete
    // pages, before the destructor closes it.
    sane_cancel(scanner.Handle());
    // After at least one page an empty feeder is the normal end.
    return status == SANE_STATUS_GOOD || (status == SANE_STATUS_NO_DOCS && pages > 0) ? QString()
                                                                                      : textOf(status);
}
