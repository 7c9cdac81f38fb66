/*
 * Turns frame names into a file and a frame number and back, limits claimed frame counts, and maps
 * stored pixel values through a table or by slope and intercept.
 */
#include "dicom/Frames.h"

#include <algorithm>
#include <cmath>

FrameKey FrameKey::parse(const QString& text) {
    constexpr QLatin1StringView mark("#FRM");
    const qsizetype at = text.lastIndexOf(mark);
    const QStringView digits = at < 0 ? QStringView() : QStringView(text).mid(at + mark.size());
    // Nine digits always fit an int, so toInt cannot overflow. "a#FRM0" gives frame 1, while
    // "a#FRMx" stays a file name as a whole.
    const bool isFrame =
        !digits.isEmpty() && digits.size() <= 9 &&
        std::all_of(digits.begin(), digits.end(), [](QChar c) { return c >= '0' && c <= '9'; });
    return isFrame ? FrameKey{text.left(at), std::max(1, digits.toInt())} : FrameKey{text, 1};
}

QString FrameKey::text(int frameCount) const {
    return frameCount < 2 ? file : file + "#FRM" + QString::number(frame);
}

int BelievableFrames(qint64 claimed, qint64 room, qint64 smallestFrame) {
    constexpr qint64 most = 200'000;  // some hours of film
    // A frame that is cut off counts too: 25 bytes with frames of 10 hold 3.
    const qint64 held = room / smallestFrame + (room % smallestFrame ? 1 : 0);
    return int(std::max<qint64>(1, std::min({claimed, held, most})));
}

int ValueTable::at(double value) const {
    if (entries.empty()) return 0;
    const double place = std::clamp(std::nearbyint(value) - first, 0.0, double(entries.size() - 1));
    return entries[size_t(place)];
}

double ModalityValue(const PixelFrame& frame, const FrameInfo& info, int stored) {
    const double value = std::ldexp(double(stored), frame.shift);
    return info.modalityTable ? info.modalityTable->at(value) : info.slope * value + info.intercept;
}
