/*
 * Reads facts from the headers of image files on worker threads and keeps them by file name. Both
 * forms of fetch ask for files, find gives what has arrived, and callbacks wait in m_waiting until
 * all their files are there.
 */
#include "database/HeaderFacts.h"

#include <QtConcurrent>

#include "core/Background.h"
#include "core/Logger.h"
#include "database/SplitSeriesStrategy.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/HeaderReader.h"
#include "dicom/Tags.h"

// Lets a job that is still running skip the files it has not begun.
HeaderFacts::~HeaderFacts() {
    *m_isWanted = false;
}

HeaderFacts::Facts HeaderFacts::read(const QString& file) {
    Facts facts;
    TdcmHdrObj header;
    HeaderReader::ReadUpToPixels(header, file);
    facts.frameOfReferenceUid = header.ReadTagValue(Tag::FrameOfReferenceUID);
    facts.sequenceStarts = TSplitMultiFrameStrategy::SplitMultiFrameObject(header);
    // Such objects can have a position for each frame, so the frames are kept instead of a single
    // orientation and position.
    if (header.IsEnhSOPC() || header.FrameCount() > 1) {
        facts.frames = header.Frames();
    } else {
        facts.orientation = header.ReadTagValue(Tag::ImageOrientationPatient);
        facts.position = header.ReadTagValue(Tag::ImagePositionPatient);
    }
    return facts;
}

const HeaderFacts::Facts* HeaderFacts::find(const QString& file) const {
    const auto found = m_facts.constFind(file);
    return found == m_facts.constEnd() ? nullptr : &*found;
}

void HeaderFacts::fetch(const QStringList& files) {
    QStringList unread;
    for (const QString& file : files) {
        if (m_asked.contains(file)) continue;
        // Marked before the reading starts, so that a file still under way is not read twice.
        m_asked.insert(file);
        unread.append(file);
    }
    if (unread.isEmpty()) return;
    const auto work = [unread, isWanted = m_isWanted] {
        const std::function<Facts(const QString&)> readOne = [&](const QString& file) {
            // Caught for each file, so one failure does not cost the others their facts. The
            // failed file gets empty facts and counts as read, or its callbacks would wait
            // forever.
            try {
                if (*isWanted) return read(file);
            } catch (const std::exception& e) {
                TLogger::getInstance()->LogException("HeaderFacts", e, file);
            }
            return Facts();
        };
        return QtConcurrent::blockingMapped<QList<Facts>>(&PartWorkers(), unread, readOne);
    };
    RunInBackground(&m_context, work, [this, unread](const auto& outcome) {
        const QList<Facts> facts = outcome.ValueOr();
        // blockingMapped keeps the order of its input, so the index joins file and facts.
        for (qsizetype i = 0; i < unread.size(); ++i) m_facts.insert(unread[i], facts.value(i));
        ++m_arrivals;
        QList<Waiting> ready;
        m_waiting.removeIf([&](const Waiting& one) {
            if (!areRead(one.files)) return false;
            ready.append(one);
            return true;
        });
        // Called only after removeIf has finished, since a callback may call fetch and so change
        // m_waiting.
        for (const Waiting& one : std::as_const(ready)) one.then();
    });
}

void HeaderFacts::fetch(const QStringList& files, std::function<void()> then) {
    fetch(files);
    // Files that an earlier call asked for may still be under way, so having nothing new to read
    // does not mean that all are there.
    if (areRead(files)) return then();
    m_waiting.append({files, std::move(then)});
}

bool HeaderFacts::areRead(const QStringList& files) const {
    return std::all_of(files.begin(), files.end(),
                       [this](const QString& file) { return m_facts.contains(file); });
}
