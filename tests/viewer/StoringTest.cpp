#include <QDir>
#include <QTest>

#include "ViewerInstallation.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "imageview/ReadingData.h"
#include "imageview/ViewMarking.h"
#include "support/DrawnPoints.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/CreatedObjects.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

namespace {

class Storing : public ViewerInstallation {
protected:
    MeasurementStore& measurements() { return Parts().data.measurements; }
    TdView& view() { return *form->GetActViewer(); }

    // Triggers the command and waits until so many new files stand in the folder of each study.
    void Store(const char* command, int files = 1) {
        const qsizetype before = Parts().created.Files().size();
        form->Commands()->Find(command)->trigger();
        EXPECT_TRUE(Until([&] { return Parts().created.Files().size() == before + files; }))
            << command << ": " << Parts().created.Files().join(' ').toStdString();
    }
    QStringList StatesOf(const Phantom& series) {
        return Archive::Instance().Box().presentationStates(series.studyUid);
    }
    // The program is closed and started again.
    void Restart(const Phantom& series) {
        MakeWindow();
        Open({Row(series.studyUid)});
    }
    // One of each kind, as a reader would draw it.
    void MeasureEverything() {
        MeasurementEntry empty;
        empty.sopUid = view().State().sopInstanceUid();
        empty.frame = view().State().frameNumber();
        const MeasurementScale scale(view().State());
        for (const MeasurementKind* kind : MeasurementKinds()) {
            if (kind->facts.gesture == Gesture::None) continue;
            empty.kind = kind->facts.number;
            empty.text = kind->facts.gesture == Gesture::Text ? "Größe \\ «Опухоль»" : "";
            for (const MeasurementEntry& entry : kind->Made(empty, DrawnBy(*kind), scale))
                measurements().Add(entry);
        }
        view().Marking().Snapshot();  // the values of the regions
    }
};

TEST_F(Storing, MeasurementsOfEveryKindComeBackWithTheirValues) {
    for (const Phantom::Kind kind :
         {Phantom::CT, Phantom::EnhancedMR, Phantom::Ultrasound, Phantom::Radiograph}) {
        Phantom series(kind);
        series.columns = 300;
        series.rows = 200;
        Import(series);
        Open({Row(series.studyUid)});
        view().Display().SetImageFlipRight(true);
        view().Display().SetImageRotationAngle(90);
        MeasureEverything();
        const QStringList texts = measurements().Texts();
        ASSERT_GT(texts.size(), 12);
        Store("Storemeasurements1");

        Restart(series);
        EXPECT_EQ(measurements().Texts(), texts) << kind;
        EXPECT_TRUE(view().State().flipRight);
        EXPECT_EQ(view().State().angle, 90);
        form->Commands()->Find("Storemeasurements1")->trigger();
        QTest::qWait(100);
        EXPECT_EQ(Parts().created.Files(), QStringList()) << "nothing has changed";
    }
}

}  // namespace
