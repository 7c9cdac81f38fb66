#pragma once

#include <QString>
#include <functional>

/// Common base of the DICOM document objects.
class TdcmBaseObj {
public:
    virtual ~TdcmBaseObj() = default;

    /// Receives warnings and errors in words while the object reads or builds. Called on the thread that uses
    /// it.
    std::function<void(const QString& message)> OnNotification;

    /// Modality text of a storage SOP class; "OT" for every UID without one.
    static QString GetModFromSOPClass(const QString& sopClassUid);

protected:
    void Notify(const QString& message) const {
        if (OnNotification) OnNotification(message);
    }
};
