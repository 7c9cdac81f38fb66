#pragma once

#include <QString>
#include <functional>

class TdcmHdrObj;

/// Common base of the DICOM document objects.
class TdcmBaseObj {
public:
    virtual ~TdcmBaseObj() = default;

    /// Receives warnings and errors in words while the object reads or builds. Called on the thread that uses
    /// it.
    std::function<void(const QString& message)> OnNotification;

    /// The modality that belongs to a storage SOP class; "OT" for any other UID.
    static QString GetModFromSOPClass(const QString& sopClassUid);

protected:
    /// Writes today as the day on which the object was made, whatever day its study has.
    static void WriteDayOfMaking(TdcmHdrObj& object);
    void Notify(const QString& message) const {
        if (OnNotification) OnNotification(message);
    }
};
