#include "database/HeaderFacts.h"

#include <QHash>
#include <QSet>
#include <QThreadPool>
#include <atomic>
#include <mutex>

#include "dicom/DcmHdrObj.h"

struct HeaderFacts::State {
    std::atomic<bool> wanted = true;
    std::atomic<quint64> arrivals = 0;
    std::mutex mutex;  // guards facts
    QHash<QString, Facts> facts;
    QSet<QString> asked;  // the owner's thread only
};

HeaderFacts::HeaderFacts() : m_state(std::make_shared<State>()) {}

HeaderFacts::~HeaderFacts() {
    m_state->wanted = false;
}

HeaderFacts::Facts HeaderFacts::read(const QString& file) {
    const TdcmHdrObj header(file);
    Facts facts;
    facts.frameOfReferenceUid = header.ReadTagValue({0x0020, 0x0052});
    if (header.IsEnhSOPC()) {
        facts.frames = header.Frames();
    } else {
        facts.orientation = header.ReadTagValue({0x0020, 0x0037});
        facts.position = header.ReadTagValue({0x0020, 0x0032});
    }
    return facts;
}

std::optional<HeaderFacts::Facts> HeaderFacts::find(const QString& file) const {
    const std::lock_guard lock(m_state->mutex);
    const auto found = m_state->facts.constFind(file);
    if (found == m_state->facts.constEnd()) return {};
    return *found;
}

void HeaderFacts::fetch(const QStringList& files) {
    QStringList unread;
    for (const QString& file : files) {
        if (m_state->asked.contains(file)) continue;
        m_state->asked.insert(file);
        unread.append(file);
    }
    if (unread.isEmpty()) return;
    QThreadPool::globalInstance()->start([state = m_state, unread] {
        for (const QString& file : unread) {
            if (!state->wanted) return;
            const Facts facts = read(file);
            const std::lock_guard lock(state->mutex);
            state->facts.insert(file, facts);
        }
        ++state->arrivals;
    });
}

quint64 HeaderFacts::arrivals() const {
    return m_state->arrivals;
}
