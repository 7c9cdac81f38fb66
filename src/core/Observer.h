#pragma once

#include <QObject>
#include <exception>
#include <functional>

/// Tells windows that the list of DICOM nodes and printers has changed. Main thread only.
class TNyObserver : public QObject {
    Q_OBJECT

public:
    /// Calls are made in the order of registration. They end with the life of the context: the window that
    /// registers.
    void AddDicomSettingsObserver(QObject* context, std::function<void()> notify);
    /// What a registered function throws reaches the caller; the functions behind it are then not called.
    void NotifyDicomSettingsObservers();

signals:
    void DicomSettingsChanged();

private:
    std::exception_ptr m_failure;
};
