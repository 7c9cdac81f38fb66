/*
 * Operates the print preview with clicks, keys, wheel and drags, and checks the page text, the
 * preview and the spooled files. Open builds a form from the material and waits until its images
 * are loaded; helpers that change what is shown wait in the same way. Questions of the program are
 * answered by PreparedAnswers, which also records them. A small server between the form and the
 * printer program can break a connection at a chosen moment.
 */
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QRadioButton>
#include <QSlider>
#include <QTcpServer>
#include <QTcpSocket>
#include <QTest>

#include "PrintingInstallation.h"
#include "picture/measuring/MeasurementStore.h"
#include "printing/PageView.h"
#include "printing/PrintPreviewForm.h"
#include "printing/PrinterCombo.h"
#include "support/PeerPrograms.h"
#include "support/TriggerCommands.h"
#include "ui/CommandTable.h"

namespace {

class PrintPreviewFormTest : public PrintingInstallation {
protected:
    void SetUp() override {
        Phantom ct(Phantom::CT);
        ct.slices = 7;
        Add(ct);
        Open();
    }
    void TearDown() override { form.reset(); }
    void Open() {
        // The new form is built before the old one is destroyed. A test that expects stored
        // choices must therefore close the old form first. The view belongs to the form, so its
        // pointer has to be fetched anew.
        form = std::make_unique<TPrintPreviewForm>();
        form->SetMaterial(material);
        form->resize(1090, 1040);
        form->show();
        view = form->findChild<PageView*>();
        ASSERT_TRUE(Until([this] { return !view->IsLoading(); }));
    }
    template <class Widget>
    Widget* Part(const char* name) {
        // Finds a widget by its object name and gives null if there is none of this name and type.
        return form->findChild<Widget*>(name);
    }
    void Choose(const char* name) {
        Part<QAbstractButton>(name)->click();
        ASSERT_TRUE(Until([this] { return !view->IsLoading(); }));
    }
    QComboBox* Layouts() {
        // The layout box is found as the first combo box beside the button that adds layouts, so
        // it depends on the order of the widgets in that group.
        return Part<QWidget>("btnAddPrintLayout")->parentWidget()->findChildren<QComboBox*>()[0];
    }
    void Drag(QPoint from, QPoint to, Qt::KeyboardModifiers modifiers = {}) {
        QTest::mousePress(view, Qt::LeftButton, modifiers, from);
        for (const QPoint at : {(from + to) / 2, to}) {
            // The moves are built by hand because QTest::mouseMove takes no modifiers. They name
            // the left button as held, without which they would not count as a drag.
            QMouseEvent move(QEvent::MouseMove, at, view->mapToGlobal(at), Qt::NoButton, Qt::LeftButton,
                             modifiers);
            QApplication::sendEvent(view, &move);
        }
        QTest::mouseRelease(view, Qt::LeftButton, modifiers, to);
    }
    QString PageText() {
        for (const QLabel* label : form->findChildren<QLabel*>())
            if (label->text().startsWith("Pages ") || label->text() == "One page") return label->text();
        // An empty text means that no label tells the pages, which fails the comparison in the
        // calling test.
        return {};
    }
    // Writes what a printer would get into the spooler folder.
    void SpoolPages() {
        auto* print = Part<QAbstractButton>("PrintBtn");
        print->click();
        // The button is disabled while a job runs, so its being enabled again marks the end.
        ASSERT_TRUE(Until([&] { return print->isEnabled(); }));
    }
    QImage Shown() { return view->grab().toImage(); }

    std::unique_ptr<TPrintPreviewForm> form;
    PageView* view = nullptr;
    PreparedAnswers answers;
};

// Forwards a connection to a printer, and breaks it once the printer has been told to print.
class LineToPrinter : public QTcpServer {
public:
    explicit LineToPrinter(quint16 printer) {
        // Without a port number the system picks a free one, which the test asks for with
        // serverPort.
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, this, [this, printer] {
            QTcpSocket* caller = nextPendingConnection();
            auto* called = new QTcpSocket(caller);
            called->connectToHost(QHostAddress::LocalHost, printer);
            connect(caller, &QTcpSocket::readyRead, called, [=, this] {
                const QByteArray bytes = caller->readAll();
                // The length is given because the pattern contains zero bytes and would otherwise
                // end at the first. The flag is set anew with each block from the caller, so a
                // later connection starts unbroken.
                m_isOrdered = bytes.contains(QByteArray("\0\0\0\1\2\0\0\0\x30\1", 10));  // N-ACTION
                called->write(bytes);
            });
            connect(called, &QTcpSocket::readyRead, caller, [=, this] {
                // The order itself has been passed on, but the printer's answer to it is dropped
                // and both ends are cut. The caller therefore cannot know whether the film was
                // exposed.
                caller->write(m_isOrdered ? QByteArray() : called->readAll());
                for (QTcpSocket* end : {caller, called})
                    if (m_isOrdered) end->abort();
            });
        });
    }

private:
    bool m_isOrdered = false;
};

}  // namespace

TEST_F(PrintPreviewFormTest, PagesFollowScopeAndLayout) {
    EXPECT_EQ(PageText(), "One page");
    EXPECT_TRUE(Part<QSlider>("PageTrack")->isHidden());
    Choose("ImSelect2");
    Layouts()->setEditText("2x3");
    // Seven images in a layout of six places need two pages.
    EXPECT_EQ(PageText(), "Pages 1/2 (7 images)");
    QTest::keyClick(Part<QAbstractButton>("ImSelect2"), Qt::Key_PageDown);  // the button still has the focus
    EXPECT_EQ(PageText(), "Pages 2/2 (7 images)");
    QTest::keyClick(form.get(), Qt::Key_PageDown);
    // Page Down on the last page changes nothing. The slider counts from 0, so 1 is the second
    // page.
    EXPECT_EQ(Part<QSlider>("PageTrack")->value(), 1);
    for (int i = 0; i < 8; ++i) {  // as a touch pad turns it
        EXPECT_EQ(Part<QSlider>("PageTrack")->value(), 1);
        // Eight turns of 15 units add up to 120, one notch of an ordinary wheel. After seven, at
        // 105, the page must still be the same.
        QWheelEvent event({9, 9}, {9, 9}, {}, {0, 15}, {}, {}, Qt::NoScrollPhase, false);
        QApplication::sendEvent(view, &event);
    }
    EXPECT_EQ(Part<QSlider>("PageTrack")->value(), 0);

    SpoolPages();
    EXPECT_EQ(answers.Asked(), QStringList());
    EXPECT_EQ(Spooled(), (QStringList{"PrintOut0.bmp", "PrintOut1.bmp"}));
}

TEST_F(PrintPreviewFormTest, WithoutAPrinterItSaysWhereThePagesLie) {
    EXPECT_TRUE(Part<QLabel>("lbNoPrinter")->isVisible());
    EXPECT_TRUE(Part<QLabel>("lbNoPrinter")->text().endsWith(Info().SpoolerDir()));
    Info().GetDicomSettings()->DicomPrinters.push_back(std::make_unique<TDPrinter>());
    Info().GetDicomSettings()->DicomPrinters.back()->Name = "Film";
    // Adding the printer to the settings does not reach the open form; the observers have to be
    // told.
    Info().Observers()->NotifyDicomSettingsObservers();
    EXPECT_TRUE(Part<QLabel>("lbNoPrinter")->isHidden());
}

TEST_F(PrintPreviewFormTest, EnterMakesNoSecondFilmOfOneThatMayBeExposed) {
    const PrinterProgram printer(installation.path("printer"));
    const LineToPrinter line(printer.port());
    auto film = std::make_unique<TDPrinter>();
    film->Name = film->AETitle = "FILM";
    film->IP = "127.0.0.1";
    // The form gets the port of the line in between, not that of the printer.
    film->Port = QString::number(line.serverPort());
    Info().GetDicomSettings()->DicomPrinters.push_back(std::move(film));
    Info().Observers()->NotifyDicomSettingsObservers();
    // Sets the film size by trying it on every combo box. An editable box such as the layouts
    // takes any text, so the layout has to be set after this loop.
    for (QComboBox* box : form->findChildren<QComboBox*>()) box->setCurrentText("14INX17IN");
    Choose("ImSelect2");
    Layouts()->setEditText("2x3");
    ASSERT_EQ(PageText(), "Pages 1/2 (7 images)");

    SpoolPages();
    const QString question = "The film may already have been exposed. Print it once more?";
    // One question for each of the two pages. Two SP_ files on the printer's side show that the
    // prepared answer led to no repetition.
    EXPECT_EQ(answers.Asked(), QStringList({question, question}))
        << answers.Details().join('\n').toStdString();
    EXPECT_EQ(QDir(installation.path("printer")).entryList({"SP_*.dcm"}).size(), 2);
}

TEST_F(PrintPreviewFormTest, LayoutsAndChoicesAreThereAgain) {
    QLineEdit* typed = Layouts()->lineEdit();
    typed->clear();
    // 8 is refused for being above 7, and x because no digit stands before it, so only the 1 gets
    // in.
    QTest::keyClicks(typed, "8x1");
    EXPECT_EQ(typed->text(), "1") << "no digit above 7 and no letter first";
    typed->clear();
    QTest::keyClicks(typed, "7x7");
    Choose("btnAddPrintLayout");
    Part<QCheckBox>("ShowStudyInf")->click();
    // Closing comes before Open so that the new form can find the choices of the old one.
    form->close();
    Open();
    EXPECT_EQ(Layouts()->currentText(), "7x7");
    EXPECT_FALSE(Part<QCheckBox>("ShowStudyInf")->isChecked());
    // Removes layouts one after another until the text shown is no longer in the list or the list
    // is empty. With the last one the file goes as well.
    while (Layouts()->findText(Layouts()->currentText()) >= 0 && Layouts()->count() > 0)
        Part<QAbstractButton>("btnRemovePrintLayout")->click();
    EXPECT_EQ(Layouts()->currentText(), "1x1");
    EXPECT_FALSE(QFile::exists(Info().ConfigDir() + "PrintLayout.cfg"));
}

TEST_F(PrintPreviewFormTest, PaperShowsWhatThePreviewShows) {
    const QImage before = Shown();
    const QPoint middle = view->Place(0).center();
    // The same spot is dragged with Shift, without it, and with the window tool, so the preview
    // holds several kinds of change before it is compared with the page.
    Drag(middle, middle + QPoint(0, -60), Qt::ShiftModifier);
    Drag(middle, middle + QPoint(70, 40));
    Part<QAbstractButton>("WindowButton")->click();
    Drag(middle, middle + QPoint(40, 90));
    const QImage preview = Shown();
    EXPECT_NE(preview, before);

    // The middle button sets the window with every tool, and only while it is down.
    QTest::mouseClick(view, Qt::MiddleButton, {}, middle);
    QTest::mouseMove(view, middle + QPoint(90, 0));
    // The middle button has been released before the move, so the picture must not change any
    // more.
    EXPECT_EQ(Shown(), preview);

    SpoolPages();
    const QImage page(Info().SpoolerDir() + "PrintOut0.bmp");
    ASSERT_FALSE(page.isNull());
    const QSize small(32, 40);
    const QRect paper = view->PaperPlace();
    // Both pictures are reduced to 32 x 40 pixels, which averages out the different resolutions
    // and the edges of letters. What is left may differ by less than 24 of 255 grey levels at the
    // worst pixel.
    const QImage a = preview.copy(paper).scaled(small, Qt::IgnoreAspectRatio, Qt::SmoothTransformation),
                 b = page.scaled(small, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    int difference = 0;
    for (int y = 0; y < small.height(); ++y)
        for (int x = 0; x < small.width(); ++x)
            difference = std::max(difference, std::abs(qGray(a.pixel(x, y)) - qGray(b.pixel(x, y))));
    EXPECT_LT(difference, 24);
}

TEST_F(PrintPreviewFormTest, ImagesAreArrangedAndRemoved) {
    Choose("ImSelect2");
    Layouts()->setEditText("2x2");
    ASSERT_TRUE(Until([this] { return !view->IsLoading(); }));
    const QImage before = Shown();
    Part<QAbstractButton>("DragDropBtn")->click();
    // Dropping the fourth image on the first place must change the order, and with it the preview.
    Drag(view->Place(3).center(), view->Place(0).center());
    EXPECT_NE(Shown(), before);
    Part<QAbstractButton>("BitBtn10")->click();
    // Each click removes the image in the first place. With four places per page, 6 and 5 images
    // still need two pages, while 4 or fewer fit on one.
    for (int left = 6; left >= 1; --left) {
        QTest::mouseClick(view, Qt::LeftButton, {}, view->Place(0).center());
        ASSERT_TRUE(Until([this] { return !view->IsLoading(); }));
        EXPECT_EQ(PageText(), left > 4 ? QString("Pages 1/2 (%1 images)").arg(left) : "One page");
    }
    // With one image left the tool falls back to zooming, and choosing removal again brings a
    // message. Choosing the scope anew fills the pages with all seven images.
    EXPECT_EQ(view->CurrentTool(), PageView::Zoom);
    Part<QAbstractButton>("BitBtn10")->click();
    EXPECT_TRUE(answers.Asked().value(0).contains("At least one image must remain."));
    Choose("ImSelect2");
    EXPECT_EQ(PageText(), "Pages 1/2 (7 images)") << "nothing was deleted";
}

TEST_F(PrintPreviewFormTest, RealSizeIsForImagesWhoseSizeIsKnown) {
    auto* real = Part<QCheckBox>("cbRealSizePrint");
    EXPECT_TRUE(real->isEnabled());
    Part<QCheckBox>("ShowStudyInf")->setChecked(false);
    // Real size switches the study texts on again and locks the layout.
    real->click();
    EXPECT_TRUE(Part<QCheckBox>("ShowStudyInf")->isChecked()) << "the name must be read";
    EXPECT_FALSE(Layouts()->isEnabled());

    Phantom clip(Phantom::Ultrasound);
    Add(clip);
    // The material is handed over when a form is opened, so the added clip needs a new form.
    Open();
    EXPECT_FALSE(Part<QCheckBox>("cbRealSizePrint")->isEnabled());
}

TEST_F(PrintPreviewFormTest, AReportIsPrintedAlone) {
    for (int line = 0; line < 200; ++line) material.report += QString("<p>Line %1</p>").arg(line);
    Open();
    // Measuring the report may take longer than loading, so the page text is awaited separately.
    // The report then locks the choice of a single image and the layout.
    EXPECT_TRUE(Until([this] { return PageText().startsWith("Pages 1/"); }));
    EXPECT_FALSE(Part<QRadioButton>("ImSelect1")->isEnabled());
    EXPECT_FALSE(Layouts()->isEnabled());
}

TEST_F(PrintPreviewFormTest, EveryCommandRuns) {
    TriggerEveryCommand(*form->Commands());
}
