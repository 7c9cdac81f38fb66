#include "core/Observer.h"

void TNyObserver::AddDicomSettingsObserver(QObject* context, std::function<void()> notify) {
    // Qt lets no exception cross a signal, so m_failure carries it to the caller.
    connect(this, &TNyObserver::DicomSettingsChanged, context, [this, notify = std::move(notify)] {
        if (m_failure) return;
        try {
            notify();
        } catch (...) {
            m_failure = std::current_exception();
        }
    });
}

void TNyObserver::NotifyDicomSettingsObservers() {
    emit DicomSettingsChanged();
    if (m_failure) std::rethrow_exception(std::exchange(m_failure, nullptr));
}
