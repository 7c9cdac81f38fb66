#pragma once

#include <QObject>
#include <exception>
#include <functional>

/// Tells windows that the list of DICOM nodes and printers has changed. Main thread only.
class TNyObserver : public QObject {
    Q_OBJECT

public:
    /// Calls `notify` at each change until `context`, the window that registers, is destroyed. Several
    /// functions are called in the order of their registration.
    void AddDicomSettingsObserver(QObject* context, std::function<void()> notify);
    /// Calls the registered functions. When one throws, the rest is not called, and the caller gets the
    /// exception.
    void NotifyDicomSettingsObservers();

signals:
    void DicomSettingsChanged();

private:
    std::exception_ptr m_failure;
};
