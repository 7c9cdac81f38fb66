/*
 * Checks what the print preview offers and draws for a viewer with imported phantom studies. Each
 * test imports series, opens them in tiled views, makes one view active and then lets PagesOf()
 * trigger the preview command and answer its dialog. The page count is read from a label of the
 * dialog, so the results depend on the active view, the layout and the selected frames.
 */
#include <QAbstractButton>
#include <QLabel>
#include <QSlider>

#include "ViewerInstallation.h"
#include "imageview/ReadingData.h"
#include "printing/PageView.h"
#include "ui/CommandTable.h"
#include "ui/PreparedAnswers.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

namespace {

class Printing : public ViewerInstallation {
protected:
    Phantom Series(const QString& studyUid, int number, int slices) {
        Phantom series(Phantom::CT);
        if (!studyUid.isEmpty()) series.studyUid = studyUid;
        series.seriesNumber = number;
        series.slices = slices;
        Import(series);
        return series;
    }
    // What the preview says about its pages when it prints this scope. `last` gets the picture of the last
    // page.
    QString PagesOf(const char* scope, QImage* last = nullptr) {
        QString pages;
        PreparedAnswers answers;
        // The handler is registered before the command is triggered, and `pages` is returned right
        // after trigger(), so the dialog has to be answered within that call.
        answers.Use([&](QDialog& preview) {
            preview.findChild<QAbstractButton*>(scope)->click();
            if (last) {
                auto* view = preview.findChild<PageView*>();
                // A slider limits its value to its range, so 99 lands on the last page of these
                // short previews.
                preview.findChild<QSlider*>("PageTrack")->setValue(99);
                EXPECT_TRUE(Until([&] { return !view->IsLoading(); }));
                *last = view->grab().toImage();
            }
            for (const QLabel* label : preview.findChildren<QLabel*>())
                if (label->text().startsWith("Pages ") || label->text() == "One page") pages = label->text();
            return int(QDialog::Rejected);
        });
        form->Commands()->Find("Druckvorschau1")->trigger();
        return pages;
    }
};

}  // namespace

TEST_F(Printing, TheSeriesOnTheScreenIsPrintedAndNoOther) {
    Settings().AutoTileViews = true;
    const Phantom first = Series({}, 1, 3), second = Series(first.studyUid, 2, 7), other = Series({}, 1, 4);
    Open({Row(first.studyUid), Row(other.studyUid)});
    for (TdView* view : Parts().views.VisibleViews())
        if (Parts().placement.PlaceOf(view).seriesUid == second.seriesUid) Parts().views.SetActiveView(view);
    EXPECT_EQ(PagesOf("ImSelect1"), "One page");
    EXPECT_EQ(PagesOf("ImSelect2"), "Pages 1/7 (7 images)");
    // Both series of the first study: 3 + 7 images.
    EXPECT_EQ(PagesOf("ImSelect3"), "Pages 1/10 (10 images)");

    Parts().data.selected.Add(form->GetActViewer()->Key());
    for (const SeriesEntry& entry : Parts().studies.Files({other.studyUid, other.seriesUid})->entries)
        Parts().data.selected.Add(FrameKey::parse(entry.key));
    // One frame of the active view and the 4 of the other study's series make 5.
    EXPECT_EQ(PagesOf("ImSelect4"), "Pages 1/5 (5 images)");
}

TEST_F(Printing, APictureIsPrintedAsItsOwnViewShowsIt) {
    Settings().AutoTileViews = true;
    const Phantom first = Series({}, 1, 4), second = Series(first.studyUid, 2, 1);
    Open({Row(first.studyUid)});
    const QList<TdView*> views = Parts().views.VisibleViews();
    views[1]->Display().AdjustImageToZoomPct(800);
    QImage beside, own;
    ASSERT_TRUE(views[0]->SetTiling(2, 2));
    Parts().views.SetActiveView(views[0]);
    // Four images of the tiled view and the single one beside it give five pages; the last is the
    // picture zoomed to 800 percent.
    ASSERT_EQ(PagesOf("ImSelect3", &beside), "Pages 5/5 (5 images)");
    Parts().views.SetActiveView(views[1]);
    PagesOf("ImSelect3", &own);
    EXPECT_EQ(beside, own);
}
