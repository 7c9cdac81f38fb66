// Gallery pages: windows for dynamic studies.
#include "Gallery.h"
#include "picture/measuring/Measurement.h"
#include "picture/measuring/MeasurementStore.h"
#include "viewer/phases/MultiPhaseManager.h"
#include "viewer/phases/SeriesGroupSelectionForm.h"
#include "viewer/phases/TimeIntensityCurveForm.h"

static const GalleryPage curves("curves", [] {
    // Both objects outlive the form. The manager is built on the store, so the store has to come
    // first.
    static MeasurementStore store;
    static TMultiPhaseManager manager(store);
    TStudyInfo study;
    study.StudyInstanceUID = "1.2.3";
    study.PatientName = "Lindqvist^Maren";
    constexpr int means[][6] = {{40, 62, 180, 240, 210, 160}, {35, 40, 70, 120, 150, 158}};
    // Two curves of six regions bring the store to 12 entries and end the loop. On a later call
    // the static store is already full, so nothing is added twice.
    for (int curve = 0; store.All().size() < 12; ++curve) {
        TROIDataSeries series;
        for (int phase = 0; phase < 6; ++phase) {
            MeasurementEntry region;
            region.sopUid = QString("1.2.3.%1").arg(phase);
            region.kind = Measurement::Rectangle;
            region.text = QString::number(means[curve][phase]);
            region.points = {{10.0 * curve, 10}, {10.0 * curve + 5, 20}};
            // The phases are 12 seconds apart, so the six points of a curve cover one minute.
            const QDateTime start(QDate(2026, 5, 14), QTime(10, 0));
            series << PhaseRegion{store.Add(region), start.addSecs(12 * phase)};
        }
        manager.AddROIDataSeries(study.StudyInstanceUID, series);
    }
    auto* form = new TTimeIntensityCurveForm(manager, nullptr);
    // The diagram is loaded for the same study UID under which the series were added above.
    form->LoadROIDataIntoDiagram(study, true);
    return form;
});
static const GalleryPage group("group-series", [] {
    auto* form = new TSeriesGroupSelectionForm;
    for (const char* phase : {"Native", "Arterial", "Portal venous", "Late"})
        form->AddSelectionItem({"1.2.3", phase}, phase, true);
    // The scout differs from the four phases in its last argument, so the list shows both states.
    form->AddSelectionItem({"1.2.3", "Scout"}, "Scout", false);
    return form;
});
