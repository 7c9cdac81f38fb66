// A folder of DICOM files in one view, with all of its tools. GALLERY_FOLDER names the folder that is opened
// at once, GALLERY_SERIES one of its series (from 0).

#include "imageview/View.h"

#include <QComboBox>
#include <QDirIterator>
#include <QKeyEvent>
#include <QPushButton>
#include <QScrollBar>
#include <QShortcut>
#include <QVBoxLayout>
#include <QtConcurrent>

#include "Gallery.h"
#include "database/ReadStudies.h"
#include "database/SeriesSource.h"
#include "imageview/SelectedImages.h"
#include "imageview/ViewMarking.h"
#include "picture/MouseTool.h"
#include "picture/measuring/Kind.h"
#include "picture/measuring/MeasurementStore.h"
#include "picture/pixels/DcmCacheList.h"
#include "picture/states/PrivatePRContainer.h"
#include "ui/FileDialogs.h"

namespace {

// One line of a combo box: the caption that is shown and the number that addChoice stores with it
// and passes to the action.
struct NamedNumber {
    const char* name;
    int number;
};

// Gives the fixed mouse tools first and then the measuring tools, so a new kind of measurement
// turns up in the box without a change here.
QList<NamedNumber> tools() {
    QList<NamedNumber> all{{"Stack", MouseTool::Stack},
                           {"Window", MouseTool::Window},
                           {"Window from region", MouseTool::WindowFromRegion},
                           {"Magnifier", MouseTool::Magnifier},
                           {"Zoom, pan", MouseTool::ZoomPan},
                           {"Erase", MouseTool::Erase},
                           {"Modify", MouseTool::Modify},
                           {"Rotate", MouseTool::Rotate}};
    for (const MeasurementKind* kind : MeasurementKinds()) {
        const int number = int(kind->facts.number);
        // A kind without a gesture is left out. The second test asks whether the number leads back
        // to this very kind, so of several kinds with one number a single one is listed.
        if (kind->facts.gesture != Gesture::None && KindOfTool(number) == kind)
            all += {kind->facts.caption, number};
    }
    return all;
}

// The numbers go to SetColorScheme and are not positions in the list: the second entry is -1, and
// 12 is left out. That is why addChoice hands on the stored number and not the index.
constexpr NamedNumber schemes[] = {
    {"Grey", 1},  {"Grey negative", -1}, {"Hot", 2},      {"Rainramp", 3}, {"GE_Color", 4},
    {"Gold", 5},  {"NIH_Ice", 6},        {"Cardiac", 7},  {"Hotiron", 8},  {"NIH", 9},
    {"Bone", 10}, {"Blackbody", 11},     {"Spektrum", 13}};

// A chosen folder goes through open, which fills the series box; the change of its index calls
// showSeries, and that calls show for one image. Wheel, scroll bar and arrow keys end in show as
// well, so the range is checked in one place.
class ViewPage : public QWidget {
public:
    ViewPage() : view(new TdView(this)) {
        resize(1100, 850);
        cache.SetMaxCacheInMB(1024);
        // The view is given the addresses of members of this page. They are declared before the
        // view and so exist when it is made, and the destructor ends the view before them.
        view->FMeasureList = &measurements;
        view->PresState = &presentations;
        view->FSelectedImages = &selection;
        view->CacheList = &cache;
        view->Display().SetShowOverlay(true);
        view->SetShowSelectBox(true);

        bar = new QHBoxLayout;
        auto* layout = new QVBoxLayout(this);
        layout->addLayout(bar);
        layout->addWidget(view, 1);
        addButton("Open ...", [this] {
            QString folder;
            if (SelectFolder("Open a folder", {}, folder)) open(folder);
        });
        bar->addWidget(series = new QComboBox, 1);
        // This signal also comes when code changes the box: with -1 when it is cleared and with 0
        // when the first item is added. showSeries has to cope with both.
        connect(series, &QComboBox::currentIndexChanged, this, [this](int index) { showSeries(index); });
        addChoice(tools(), [this](int tool) { view->Set_DCMtool(tool); });
        addChoice(schemes, [this](int scheme) { view->Display().SetColorScheme(scheme); });
        addButton("Turn", [this] {
            view->Display().SetImageRotationAngle(view->Display().ImageRotationAngle() + 90);
        });
        addButton("Flip", [this] { view->Display().SetImageFlipRight(!view->Display().ImageFlipRight()); });
        addButton("Sharpen", [this] { view->Display().DCMSharpenImage(1); });
        addButton("Plain", [this] { view->Display().DCMResetAllFilter(); });
        addButton("Fit", [this] { view->Display().SetFitInZoom(true); });
        // Switches between two layouts: without tiles it asks for 2 by 2, with tiles for 1 by 1.
        addButton("2 x 2", [this] {
            view->SetTiling(view->Tiles().isEmpty() ? 2 : 1, view->Tiles().isEmpty() ? 2 : 1);
        });
        addButton("Sync", [this] { view->SetSynchronize(!view->Synchronize()); });
        addButton("Texts", [this] { view->Display().SetShowOverlay(!view->Display().ShowOverlay()); });

        // With Ctrl held the wheel zooms. Otherwise a negative delta, the wheel turned towards the
        // user, goes one image on.
        connect(view, &TdView::OnMouseWheel, this, [this](TdView*, QWheelEvent* event) {
            event->modifiers() & Qt::ControlModifier ? zoom(event->angleDelta().y())
                                                     : step(event->angleDelta().y() < 0 ? 1 : -1);
        });
        // The view has already moved to another image number by itself; show is called with that
        // number so that the file name follows it.
        connect(view, &TdView::OnScrollbarChange, this, [this] { show(view->LoadedImageNumber()); });
        connect(view, &TdView::OnSelectImage, this, [this](TdView* v) { selection.Add(v->Key()); });
        connect(view, &TdView::OnDeselectImage, this, [this](TdView* v) { selection.Remove(v->Key()); });
        connect(new QShortcut(Qt::Key_Down, this), &QShortcut::activated, this, [this] { step(1); });
        connect(new QShortcut(Qt::Key_Up, this), &QShortcut::activated, this, [this] { step(-1); });
        connect(new QShortcut(QKeySequence::Undo, this), &QShortcut::activated, this,
                [this] { measurements.Undo().undo(); });
        // Comes last because open needs the series box and the connections made above.
        if (const QString folder = qEnvironmentVariable("GALLERY_FOLDER"); !folder.isEmpty()) open(folder);
    }
    // As a child of the page, the view would otherwise be deleted by the base class, when the
    // members are already gone. Deleting it here also takes it off the list of children, so it is
    // not deleted twice.
    ~ViewPage() override { delete view; }  // the view ends before the lists that it uses

private:
    template <class Action>
    void addButton(const QString& text, Action action) {
        auto* button = new QPushButton(text);
        // Without focus, a button that was clicked does not keep the keyboard for itself.
        button->setFocusPolicy(Qt::NoFocus);
        connect(button, &QPushButton::clicked, this, action);
        bar->addWidget(button);
    }

    // Takes both the QList from tools and the plain array of schemes, since all it needs is a loop
    // over NamedNumber.
    template <class Entries, class Action>
    void addChoice(const Entries& entries, Action action) {
        auto* choice = new QComboBox;
        // With focus, the box would be a rival for the arrow keys that step through the images.
        choice->setFocusPolicy(Qt::NoFocus);
        for (const NamedNumber& entry : entries) choice->addItem(entry.name, entry.number);
        // activated comes when the user picks an entry, not when the box is filled, so the view
        // keeps its own starting values until then.
        connect(choice, &QComboBox::activated, this,
                [=](int index) { action(choice->itemData(index).toInt()); });
        bar->addWidget(choice);
    }

    // Collects the paths in the calling thread, reads the files in a pool thread and returns to
    // the thread of the page for the result, since widgets may be touched only there. The local
    // list of paths hides the member of the same name.
    void open(const QString& folder) {
        QStringList files;
        for (QDirIterator found(folder, QDir::Files, QDirIterator::Subdirectories); found.hasNext();)
            files << found.next();
        QtConcurrent::run([files] {
            return ReadStudies(files, true);
        }).then(this, [this](const TArrStudyInfo& found) {
            // A folder without studies leaves the series shown so far in place.
            if (found.isEmpty()) return;
            studies.clear();
            series->clear();
            entries.clear();
            for (const TStudyInfo& study : found) {
                studies.push_back(FromRecord(study));
                // The study was added just before, so size minus one is its position. Position and
                // uid together are what showSeries needs to find the files again.
                for (const SeriesDescription& description : studies.back()->Series())
                    entries.append({int(studies.size()) - 1, description.uid, description.description});
            }
            // The entries must be complete by now: the first item added to the empty box becomes
            // the current one, and showSeries(0) runs at once.
            for (const Entry& entry : entries) series->addItem(entry.name.isEmpty() ? entry.uid : entry.name);
            // An unset variable gives 0, which is current already, so nothing is loaded twice. A
            // number beyond the last series clears the choice, and the first series stays in view.
            series->setCurrentIndex(qEnvironmentVariableIntValue("GALLERY_SERIES"));
        });
    }

    void showSeries(int index) {
        if (index < 0 || index >= entries.size()) return;
        // The member shares ownership of the list, so it stays alive for show and step until
        // another series is chosen.
        files = studies[size_t(entries[index].study)]->Files(entries[index].uid, -1, stInstanceNo);
        view->SetFiles(files);
        // Starts in the middle: of 20 images the one with index 10. An empty series gives 0, which
        // show turns down.
        show(int(files->entries.size()) / 2);
    }

    void show(int index) {
        // Before a series has been chosen there is no list. An index outside the list is ignored,
        // which makes this the stop at both ends.
        if (!files || index < 0 || index >= files->entries.size()) return;
        view->SetLoadedImageNumber(index);
        view->SetFilename(files->entries[index].key);
    }

    // At image 0 a step of -1 asks for -1 and nothing happens; the images do not start again from
    // the other end.
    void step(int by) { show(view->LoadedImageNumber() + by); }
    void zoom(int turn) { turn > 0 ? view->dcmZoomIn() : view->dcmZoomOut(); }

    // Ties a line of the series box to its series: entries and box have the same order, so the
    // index of the box is valid here too.
    struct Entry {
        int study;
        QString uid, name;
    };

    MeasurementStore measurements;
    TprivatePRContainer presentations;
    SelectedImages selection;
    TdcmCacheList cache;
    // Owns the sources; Entry::study is an index into this vector, so the two lists are cleared
    // and filled together.
    std::vector<std::unique_ptr<SeriesSource>> studies;
    QList<Entry> entries;
    std::shared_ptr<const SeriesFiles> files;
    QHBoxLayout* bar;
    QComboBox* series;
    TdView* view;
};

const GalleryPage page("view", [] { return new ViewPage; });

}  // namespace
