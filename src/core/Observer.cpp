#include "core/Observer.h"

void TNyObserver::AddDicomSettingsObserver(QObject* context, std::function<void()> notify) {
    // Qt lets no exception cross a signal, so it travels beside it.
    connect(this, &TNyObserver::DicomSettingsChanged, context, [this, notify = std::move(notify)] {
        if (failure_) return;
        try {
            notify();
        } catch (...) {
            failure_ = std::current_exception();
        }
    });
}

void TNyObserver::NotifyDicomSettingsObservers() {
    emit DicomSettingsChanged();
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
}
