/*
 * Collects frame size, frame time, compressor and choice of images in a dialog, and has a worker
 * write them into an AVI file. TntBitBtn1Click copies the settings into a Work object that window
 * and worker share; Work::Write runs in the background, and Ended receives its outcome and closes
 * the dialog. Meanwhile the two sides talk through two atomics: the timer reads the number of
 * written frames, and closing the window sets the stop flag. A non-null m_work means that a movie
 * is being written, and both the timer and done() depend on that.
 */
#include "viewer/output/AviWriterForm.h"

#include <QCheckBox>
#include <QComboBox>
#include <QFileInfo>
#include <QProgressBar>
#include <QRadioButton>
#include <QScopeGuard>
#include <QSpinBox>
#include <QTimer>
#include <QVBoxLayout>
#include <QtConcurrent>

#include "core/Background.h"
#include "core/Error.h"
#include "ui/Busy.h"
#include "ui/DialogParts.h"
#include "ui/FileDialogs.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/reading/CinePlayer.h"

namespace {

constexpr int maxSide = 2400;
constexpr int maxFrameTime = 10000;
constexpr int showEveryMs = 100;

// The range has to be set before the value: a new QSpinBox goes from 0 to 99, so a width of 512
// set first would be cut to 99.
QSpinBox* spinBox(const char* name, int least, int most, int value, int step = 1) {
    auto* box = new QSpinBox;
    box->setObjectName(name);
    box->setRange(least, most);
    box->setValue(value);
    box->setSingleStep(step);
    return box;
}

}  // namespace

// The movie that is being written. The window and its worker share this object.
struct TAviWriterForm::Work {
    const OutputPictures output;
    const QList<FrameKey> images;
    const int step;
    const QString file;
    const AviWriter::Options options;
    std::atomic<int> done = 0;
    std::atomic<bool> isStopped = false;

    // The next picture is made while one is written.
    void Write() {
        AviWriter movie(file, options);
        const auto render = [this](int first) {
            return QtConcurrent::run(&PartWorkers(), [this, first] { return output.Page(images, first); });
        };
        // One picture is rendered ahead. takeResult() makes the future invalid, which is why the
        // guard below asks isValid() before it waits.
        QFuture<QImage> next = render(0);
        // The worker of the next picture uses this object, so the function waits for its end.
        const auto end = qScopeGuard([&next] {
            if (next.isValid()) next.waitForFinished();
        });
        // Each step is one page and gives one frame. With 10 images and 4 on a page, the pages
        // start at 0, 4 and 8, and the last one is partly filled.
        for (int first = 0; first < images.size(); first += step) {
            const QImage picture = next.takeResult();
            // The stop flag is looked at once per frame, before another render is started, so
            // nothing is left to wait for. Finish() is skipped on this way out.
            if (isStopped) return;
            // Started before Add(), so that rendering and compressing overlap, yet no more than
            // one finished picture waits in memory.
            if (first + step < images.size()) next = render(first + step);
            // The next render may already be running here; the guard waits for it while the
            // exception leaves the function.
            if (picture.isNull()) throw Error(images[first].file + " cannot be shown");
            movie.Add(picture);
            ++done;
        }
        movie.Finish();
    }
};

// FRatio is taken once from the output's size and stays fixed, so rounding in the fields cannot
// add up. At 512 x 384 it is 0.75; the lower bound of 8 keeps a width of zero out of the division.
TAviWriterForm::TAviWriterForm(const Material& material, QWidget* AOwner)
    : TNyCustomForm(AOwner),
      m_material(material),
      FRatio(double(material.output.Size().height()) / qMax(8, material.output.Size().width())),
      m_width(spinBox("SpinEdit1", 8, maxSide, material.output.Size().width(), 8)),
      m_height(spinBox("SpinEdit2", 1, maxSide, material.output.Size().height())),
      m_frameTime(spinBox("SpinEdit3", 1, maxFrameTime,
                          material.frameTimeMs > 0 ? material.frameTimeMs : CinePlayer::DefaultInterval)),
      cbSeries(new QRadioButton("Current series")),
      cbSelection(new QRadioButton("Current selection")),
      cbCompressor(new QComboBox),
      GrayScaleCheckBox(new QCheckBox("Grayscale")),
      m_rate(MakeLabel("note")),
      m_note(MakeLabel("note", "The frames carry the overlay texts with the patient's name.", "lbTexts")),
      m_count(MakeLabel("note")),
      pgVid(new QProgressBar),
      m_timer(new QTimer(this)) {
    setWindowTitle("Save as movie");
    cbSeries->setObjectName("cbSeries");
    cbSelection->setObjectName("cbSelection");
    GrayScaleCheckBox->setObjectName("GrayScaleCheckBox");
    cbSeries->setChecked(true);
    cbSelection->setEnabled(!material.selection.isEmpty());
    // The item's data holds the compressor's value, which TntBitBtn1Click reads back, so the order
    // and the texts of the list may change. The first entry is the one preselected.
    cbCompressor->addItem("Uncompressed", AviWriter::Uncompressed);
    if (AviWriter::IsAvailable(AviWriter::Cinepak))
        cbCompressor->addItem("Cinepak Codec", AviWriter::Cinepak);
    if (AviWriter::IsAvailable(AviWriter::Video1))
        cbCompressor->addItem("Microsoft Video Codec 1", AviWriter::Video1);
    pgVid->setTextVisible(false);

    auto* buttons = new TButtonRow;
    btnCancel = buttons->AddButton("btnCancel", "Cancel");
    m_save = buttons->AddMainButton("TntBitBtn1", "Save as AVI");
    connect(btnCancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(m_save, &QPushButton::clicked, this, &TAviWriterForm::TntBitBtn1Click);
    // The height follows while the user types a width, but the width itself is rounded when
    // editing ends; rounding earlier would change the number under the user's fingers.
    connect(m_width, &QSpinBox::valueChanged, this, &TAviWriterForm::FollowWidth);
    connect(m_width, &QSpinBox::editingFinished, this, &TAviWriterForm::SpinEdit1Exit);
    connect(m_height, &QSpinBox::valueChanged, this, &TAviWriterForm::SpinEdit2Change);
    connect(m_height, &QSpinBox::editingFinished, this, &TAviWriterForm::SpinEdit1Exit);
    connect(m_frameTime, &QSpinBox::valueChanged, this, &TAviWriterForm::ShowRate);
    connect(cbSeries, &QRadioButton::toggled, this, &TAviWriterForm::ShowRate);
    // m_work can be used unchecked: the timer starts after it is set, and Ended stops the timer
    // before clearing it.
    connect(m_timer, &QTimer::timeout, this, [this] {
        pgVid->setValue(m_work->done);
        m_count->setText(FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                          {QString::number(m_work->done), QString::number(FrameCount())}));
    });
    LayOutDialog(this, MakeFields(), buttons);
    UpdateLanguage();
    // The fields got their values before the signals were connected, so size and rate are brought
    // up to date by hand. A preset of 500 x 375 becomes 496 x 372.
    SpinEdit1Exit();
    ShowRate();
    m_save->setFocus();
}

TAviWriterForm::~TAviWriterForm() = default;

QLayout* TAviWriterForm::MakeFields() {
    auto* size = new QHBoxLayout;
    size->setSpacing(16);
    size->addLayout(MakeField("lbX", "X:", m_width));
    size->addLayout(MakeField("lbY", "Y:", m_height));
    size->addStretch();
    auto* time = new QHBoxLayout;
    time->setSpacing(16);
    time->addLayout(MakeField("lbFrameTime", "Frame time in ms", m_frameTime));
    time->addWidget(m_rate, 1, Qt::AlignBottom);
    auto* compressor = new QHBoxLayout;
    compressor->setSpacing(16);
    compressor->addLayout(MakeField("lbCompressor", "Compressor", cbCompressor));
    compressor->addWidget(GrayScaleCheckBox, 1, Qt::AlignBottom);
    auto* progress = new QHBoxLayout;
    progress->addWidget(pgVid, 1);
    progress->addWidget(m_count);
    pgVid->hide();
    const OutputPictures& output = m_material.output;
    // The warning about the patient's name is needed only if the frames show texts. The progress
    // bar stays hidden until writing starts.
    m_note->setVisible(output.ShowTexts());

    auto* content = new QVBoxLayout;
    content->setSpacing(8);
    content->addWidget(MakeLabel("heading", "Frame size in pixels", "lbFrameSize"));
    content->addLayout(size);
    content->addLayout(time);
    content->addSpacing(8);
    content->addWidget(MakeLabel("heading", "Selection", "lbSelection"));
    content->addWidget(cbSeries);
    content->addWidget(cbSelection);
    content->addSpacing(8);
    content->addLayout(compressor);
    content->addSpacing(16);
    content->addWidget(m_note);
    content->addLayout(progress);
    return content;
}

// Fits the height to the width. Compressors need sides that are multiples of 4, some players widths that are
// multiples of 8.
void TAviWriterForm::FollowWidth() {
    // Without the blocker the new height would call SpinEdit2Change, which would change the width
    // in turn. Width 500 at ratio 0.75 gives 375, rounded to 376.
    const QSignalBlocker quiet(m_height);
    m_height->setValue(qMax(4, qRound(m_width->value() * FRatio / 4) * 4));
}

void TAviWriterForm::SpinEdit1Exit() {
    {
        const QSignalBlocker quiet(m_width);
        // Integer division rounds down to a multiple of 8: 500 becomes 496. As the signal is
        // blocked, FollowWidth has to be called explicitly afterwards.
        m_width->setValue(qMax(8, m_width->value() / 8 * 8));
    }
    FollowWidth();
}

void TAviWriterForm::SpinEdit2Change(int height) {
    const QSignalBlocker quiet(m_width);
    // Height 250 at ratio 0.75 gives 333, rounded down to 328. The typed height stays until the
    // field is left; then SpinEdit1Exit fits it to the width, here 248.
    m_width->setValue(qMax(8, qRound(height / FRatio) / 8 * 8));
}

int TAviWriterForm::FrameCount() const {
    // A selection gives a frame per image, a series a frame per page, rounded up: 10 images at 4
    // per page make (10 + 3) / 4 = 3. This has to match the steps in Work::Write, or the progress
    // bar would not end at its maximum.
    const int step = m_material.output.ImagesOnPage();
    return cbSelection->isChecked() ? int(m_material.selection.size())
                                    : (int(m_material.series.size()) + step - 1) / step;
}

void TAviWriterForm::ShowRate() {
    m_rate->setText(FillPlaceholders(
        TNyLocalize::Localize("MovieRate", "Frames per second: %s, frames: %s"),
        {locale().toString(1000.0 / m_frameTime->value(), 'g', 3), QString::number(FrameCount())}));
}

void TAviWriterForm::TntBitBtn1Click() {
    const QString file = SaveFileName(this, windowTitle(), "AviExport.avi", "AVI Video (*.avi)");
    if (file.isEmpty()) return;
    if (QFileInfo(file).suffix().compare("avi", Qt::CaseInsensitive) != 0) {
        ShowMessage(this, {.text = TNyLocalize::Localize("MovieExtension", "Extension must be AVI"),
                           .type = QMessageBox::Warning});
        return;
    }
    const bool isSelection = cbSelection->isChecked();
    // A copy is changed, so m_material keeps the layout from which FrameCount still calculates.
    OutputPictures output = m_material.output;
    if (isSelection) output.rules.like.tiles.clear();  // each selected image is a frame of its own
    output.isNative = false;
    // The values of the widgets are copied here because a worker must not touch widgets.
    m_work.reset(new Work{output,
                          isSelection ? m_material.selection : m_material.series,
                          output.ImagesOnPage(),
                          file,
                          {{m_width->value(), m_height->value()},
                           m_frameTime->value(),
                           AviWriter::Compressor(cbCompressor->currentData().toInt()),
                           GrayScaleCheckBox->isChecked()}});
    SetWorking(this, true);
    // Cancel has to stay usable, as it leads to done() and so to the stop flag.
    DisableControlsExcept({btnCancel});
    m_note->hide();
    pgVid->show();
    pgVid->setRange(0, FrameCount());
    m_timer->start(showEveryMs);
    // The worker's lambda holds its own shared_ptr, so Work stays alive until Write returns, even
    // if the window is gone.
    RunInBackground(
        this, [work = m_work] { work->Write(); }, [this](const auto& outcome) { Ended(outcome.Problem()); });
}

void TAviWriterForm::Ended(const QString& failure) {
    m_timer->stop();
    SetWorking(this, false);
    // Cleared before the dialog is closed, since done() refuses to close while m_work is set. The
    // local pointer keeps the stop flag readable below.
    const std::shared_ptr<Work> work = std::exchange(m_work, nullptr);
    if (!failure.isEmpty())
        ShowMessage(this, {.text = TNyLocalize::Localize("MovieFailed", "The movie could not be written."),
                           .details = failure,
                           .type = QMessageBox::Critical});
    // Accepted means a complete movie; a failed or stopped one ends as Rejected.
    TNyCustomForm::done(failure.isEmpty() && !work->isStopped ? Accepted : Rejected);
}

// Closing the window while a movie is written only stops the writing.
void TAviWriterForm::done(int result) {
    if (!m_work) return TNyCustomForm::done(result);
    // The dialog stays open until the worker notices the flag and Ended runs.
    m_work->isStopped = true;
    btnCancel->setEnabled(false);
}
