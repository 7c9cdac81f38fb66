#pragma once

#include <QString>
#include <functional>

/// One sample of a region in a time series: its value in one image at one time.
class TROIData {
public:
    TROIData(int value, double time, const QString& sopInstUid, const QString& measurementString)
        : FValue(value), FTime(time), FSOPInstUID(sopInstUid), FMeasurementString(measurementString) {}
    ~TROIData() {
        if (OnDelete) OnDelete(*this, FMeasurementString);
    }
    TROIData(const TROIData&) = delete;
    TROIData& operator=(const TROIData&) = delete;

    int Value() const { return FValue; }
    double Time() const { return FTime; }
    const QString& SOPInstUID() const { return FSOPInstUID; }
    /// The stored text of the region.
    const QString& MeasurementString() const { return FMeasurementString; }

    /// Takes the values of the changed region, then calls OnUpdate.
    void UpdateMeasurement(int value, const QString& measurementString) {
        FValue = value;
        FMeasurementString = measurementString;
        if (OnUpdate) OnUpdate(*this, value, measurementString);
    }

    std::function<void(TROIData&, const QString& measurementString)> OnDelete;
    std::function<void(TROIData&, int value, const QString& measurementString)> OnUpdate;

private:
    int FValue;
    double FTime;
    QString FSOPInstUID, FMeasurementString;
};
