/*
 * Collects what a presentation state has to know of its pictures: size, pixel shape, scale and
 * windows. Read first creates one entry per file and frame, then lets worker threads fill them,
 * one file per task, and finally compares the scales on the calling thread. Of looks the results
 * up, and InStoredValues uses slope and intercept to turn a modality window into one for stored
 * pixel values.
 */
#include "picture/states/ImageFacts.h"

#include <QtConcurrent>
#include <algorithm>
#include <cmath>

#include "core/Workers.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PixelAccess.h"
#include "picture/HeaderData.h"
#include "picture/pixels/CommonWindow.h"
#include "picture/pixels/GreyTable.h"

namespace {

// Takes the file's window first, then the fixed one for single bits, and reads pixels only when
// neither applies.
PRWindow shownWindow(TdcmHdrObj& header, const FrameInfo& info, int frame) {
    if (info.windowWidth > 0) return {info.windowCenter, info.windowWidth, info.voiFunction};
    // Single bits are black and white.
    if (header.ReadTagValue(0x0028, 0x0100) == QLatin1String("1")) return {1, 2};
    // Not read by header.ReadFrame: the header is kept, and would keep its file open.
    const PixelFramePtr pixels = PixelAccess().ReadFrame(header, frame);
    GreyScale grey;
    grey.slope = info.slope != 0 ? info.slope : 1;
    grey.intercept = info.intercept;
    grey.modalityTable = info.modalityTable;
    // This window changes nothing.
    if (!pixels || pixels->samples != 1 || HoldsGreys(*pixels, grey)) return {128, 256};
    const GreyWindow window = ComputedWindow(*pixels, grey, false);
    // PRWindow begins with the centre, GreyWindow with the width, so the members are named here.
    return {window.center, window.width};
}

void readFacts(const std::shared_ptr<TdcmHdrObj>& header, const FrameInfo& info, int frame,
               ImageFacts& facts) {
    // A header that is set marks these facts as read; Read leaves entries without one out of its
    // comparison.
    facts.header = header;
    facts.size = {header->ReadTagValue(0x0028, 0x0011).toInt(), header->ReadTagValue(0x0028, 0x0010).toInt()};
    DICOMdata data;
    LoadHeaderData(*header, frame, data);
    facts.shape = PixelShape(data);
    if (info.slope != 0) facts.slope = info.slope;
    facts.intercept = info.intercept;
    facts.fileWindow = FileWindow(data, {});
    facts.voiTable = info.voiTable;
    if (!facts.voiTable) {
        facts.window = shownWindow(*header, info, frame);
        return;
    }
    GreyScale behindTable;
    behindTable.voiTable = info.voiTable;
    facts.tableWindow = FileWindow(data, behindTable);
}

}  // namespace

void SeriesFacts::Read(const QList<FrameKey>& pictures) {
    // All entries exist before the threads start, so the workers change values but never the maps
    // themselves.
    for (const FrameKey& picture : pictures) m_facts[picture.file][picture.frame];
    QList<std::map<QString, std::map<int, ImageFacts>>::iterator> files;
    for (auto file = m_facts.begin(); file != m_facts.end(); ++file) files += file;
    QtConcurrent::blockingMap(&PartWorkers(), files, [](const auto& file) {
        const auto header = std::make_shared<TdcmHdrObj>(file->first);
        if (!header->IsValid()) return;
        PixelAccess pixels;
        GiveFramesAWindow(*header, pixels);
        const FrameTable table = header->Frames();
        // Frame numbers count from 1; 0 gets the first row of the table, a number beyond its end
        // the last.
        for (auto& [frame, facts] : file->second)
            readFacts(header, (*table)[std::clamp<size_t>(size_t(frame), 1, table->size()) - 1], frame,
                      facts);
    });
    const ImageFacts* first = nullptr;
    for (const auto& [name, frames] : m_facts)
        for (const auto& [frame, facts] : frames) {
            if (!facts.header) continue;
            if (!first) first = &facts;
            m_hasCommonScale &= facts.slope == first->slope && facts.intercept == first->intercept;
        }
}

const ImageFacts& SeriesFacts::Of(const FrameKey& picture) const {
    static const ImageFacts unknown;
    const auto file = m_facts.find(picture.file);
    if (file == m_facts.end()) return unknown;
    const auto frame = file->second.find(picture.frame);
    return frame == file->second.end() ? unknown : frame->second;
}

PRWindow InStoredValues(const PRWindow& window, const ImageFacts& image) {
    // The usual function begins half a value below the centre, and its width counts both ends.
    const QString function = FunctionOf(window.width, window.function);
    const bool isLinear = function.isEmpty() || function == QLatin1String("LINEAR");
    const double half = isLinear ? 0.5 : 0, end = isLinear ? 1 : 0;
    PRWindow result = window;
    // With slope 2, intercept -1000 and the linear function, centre 40 and width 400 become 520.25
    // and 200.5. The slope must not be 0, which readFacts ensures by keeping the default of 1.
    result.center = (window.center - half - image.intercept) / image.slope + half;
    result.width = (window.width - end) / std::abs(image.slope) + end;
    return result;
}
