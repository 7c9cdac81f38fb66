#pragma once

#include <QObject>
#include <memory>

#include "picture/ViewMarks.h"
#include "picture/measuring/MeasurementScale.h"

class TdView;
class TROIData;

/// Measurements, calibration, scout lines and 3D cursor of one view, which owns this object. In a view with
/// tiles measurements concern the active tile, all else every tile.
class ViewMarking : public QObject {
    Q_OBJECT
public:
    explicit ViewMarking(TdView& view);
    ~ViewMarking() override;

    /// The marks for the view's state, made anew only when something has changed.
    std::shared_ptr<const ViewMarks> Snapshot() const;
    /// Called by the view when it has another picture, or none.
    void ImageChanged();

    /// @name Measurements
    /// @{
    /// Deletes the newest entry of the shown frame with its group. Calibrations are entries, too.
    void DeleteLastMeassurement();
    /// Deletes an entry with its group.
    void Delete(MeasurementStore::Id id);
    /// The entry grabbed last, else the newest one; nothing when there is none.
    std::optional<MeasurementEntry> GetCurrentWidget() const;
    /// Adds a copied measurement to the shown frame, moved aside when an equal one is there. Adds nothing
    /// when the image cannot take it.
    void SetWidget(MeasurementEntry entry);
    /// Measures the region in the text `measurement` on the shown frame, and returns it as a text. Empty when
    /// the text is no region, or without an image. Does not change the store.
    QString RecalculateROI(const QString& measurement) const;
    /// The entry that is grabbed by the modify tool or marked by the erase tool; 0 when there is none.
    MeasurementStore::Id ActiveEntry() const { return m_active; }
    void SetActiveEntry(MeasurementStore::Id id);
    MeasurementScale Scale() const;
    /// The modify tool gives this sample the values of the next measurement that it changes, if that is a
    /// region, and sets this to null. The viewer sets none, since its curves read the MeasurementStore. Not
    /// owned.
    TROIData* FLastModifiedROIData = nullptr;
    /// Paints the entries anew. Call after MeasurementStore::FillIn, which sends no signal.
    void Refresh() { Invalidate(); }
    /// @}

    /// @name Calibration
    /// @{
    /// Begins a calibration: the user is asked for the true length of each distance drawn.
    void StartCalibration();
    void EndCalibration();
    bool IsCalibrating() const { return m_calibrating; }
    /// Calibrates the shown image so that this line is `millimetres` long, in place of an earlier
    /// calibration. False, and no change, unless the length is above 0 and the line at least a pixel long.
    bool CalibrateFromLength(double millimetres, QPointF from, QPointF to);
    /// Asks for the true length of a line in millimetres, and proposes the `former` one. 0 when there is no
    /// answer, or when the view has another image by then. The view may have been deleted afterwards.
    double AskForLength(double former = 0);
    void DeleteCalibrationOfImage();
    void DeleteAllCalibrations();
    /// @}

    /// @name Where other images lie
    /// @{
    /// Shows the place of an image of another view; without geometry in common nothing is drawn.
    void SetScoutPilotDicomData(const DICOMdata& image);
    /// Removes scout lines and cursor.
    void ClearImage();
    void SetCursor3D(bool on);
    /// Copies scout lines and 3D cursor to a new tile.
    void TakeScoutLines(const ViewMarking& parent);
    bool Cursor3D() const { return m_cursor3D; }
    void SetScoutLineMode(TScoutLineMode mode);
    void SetScoutLineThickness(int pixels);  ///< 0 and below change nothing
    /// @}

private:
    void Remove(const QList<MeasurementStore::Id>& ids);
    /// Computes the values of the image's entries again, after a calibration was added or removed.
    void RenewValues();
    void StoreChanged(const QString& sopUid, int frame);
    void Invalidate();
    ViewMarking* OfActiveTile();  ///< null without tiles
    const ViewMarking* OfActiveTile() const;

    TdView& m_view;
    mutable std::shared_ptr<const ViewMarks> m_marks;
    mutable QMetaObject::Connection m_following;
    mutable const MeasurementStore* m_followed = nullptr;
    MeasurementStore::Id m_active = 0;
    bool m_calibrating = false, m_cursor3D = false;
    std::optional<ScoutPilot> m_pilot;
};
