/*
 * Finds pictures in an ordered series by file and frame, and turns the texts of slices into planes
 * and slice positions. Orientation and position pass through a strict number parser, so a
 * malformed text gives a plane that is not valid instead of a wrong one. The entries and their
 * lookup table are filled once, in the constructor, and stay in step because neither changes
 * afterwards.
 */
#include "database/SeriesSource.h"

#include "database/SeriesAnswers.h"
#include "dicom/SlicePosition.h"

namespace {

// The line break keeps file and frame apart: file "a1" with frame 2 and file "a" with frame 12
// would otherwise both read "a12".
QString positionKey(const QString& file, int frame) {
    return file + '\n' + QString::number(frame);
}

// The numbers in a text; nothing unless there are exactly `count`.
std::optional<std::vector<double>> numbersIn(const QString& text, size_t count) {
    std::vector<double> numbers;
    for (const QStringView part : QStringView(text).split(u'\\')) {
        bool isNumber = false;
        numbers.push_back(part.trimmed().toDouble(&isNumber));
        if (!isNumber) return {};
    }
    if (numbers.size() != count) return {};
    return numbers;
}

}  // namespace

SeriesFiles::SeriesFiles(QList<SeriesEntry> list) : entries(std::move(list)) {
    m_positions.reserve(entries.size());
    for (qsizetype i = 0; i < entries.size(); ++i) {
        const FrameKey key = FrameKey::parse(entries.at(i).key);
        m_positions.insert(positionKey(key.file, key.frame), int(i));
    }
}

int SeriesFiles::indexOf(const FrameKey& picture) const {
    return m_positions.value(positionKey(picture.file, picture.frame), -1);
}

FramePlane makePlane(const QString& orientation, const QString& position) {
    FramePlane plane;
    plane.orientation = orientation;
    plane.positionText = position;
    const auto directions = numbersIn(orientation, 6);
    const auto point = numbersIn(position, 3);
    if (!directions || !point) return plane;
    const std::vector<double>&d = *directions, &p = *point;
    plane.row = {d[0], d[1], d[2]};
    plane.column = {d[3], d[4], d[5]};
    plane.position = {p[0], p[1], p[2]};
    plane.valid = true;
    return plane;
}

FramePlane makePlane(const FrameTable& frames, int frame) {
    if (!frames || frames->empty()) return {};
    // Frames count from 1, the table from 0. Numbers out of range are clamped: with 10 frames, 0
    // gives the first and 12 the last.
    const FrameInfo& info = frames->at(size_t(qBound(1, frame, int(frames->size())) - 1));
    return makePlane(info.orientation, info.position);
}

std::vector<double> slicePositions(const std::vector<SlicePlace>& slices) {
    std::vector<double> positions;
    for (const SlicePlace& slice : slices) {
        bool isNumber = false;
        positions.push_back(slice.location.toDouble(&isNumber));
        if (!isNumber) break;
    }
    if (positions.size() == slices.size()) return positions;
    positions.clear();
    for (const SlicePlace& slice : slices) {
        const FramePlane plane = makePlane(slice.orientation, slice.position);
        positions.push_back(plane.valid ? SlicePositionOf(plane.row, plane.column, plane.position) : 0);
    }
    return positions;
}

QSet<QString> tickedSeries(const TStudyInfo& study) {
    QSet<QString> ticked;
    for (const TSeriesInfo& series : study.Series)
        if (series.Checked) ticked.insert(series.SerInstUID);
    // Ticks on all series restrict as little as no ticks, so both give the empty set. With two of
    // three ticked, those two UIDs come back.
    return ticked.size() == study.Series.size() ? QSet<QString>() : ticked;
}
