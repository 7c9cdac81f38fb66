// Gallery pages: putting studies onto discs.
#include <QDir>
#include <QFile>
#include <QLineEdit>

#include "Gallery.h"
#include "core/Config.h"
#include "database/Archive.h"
#include "database/ImageBox.h"
#include "exchange/disc/BurnCDForm.h"
#include "exchange/disc/CDProcNameDialog.h"
#include "exchange/disc/CDSize.h"
#include "exchange/disc/MediumContentForm.h"
#include "exchange/disc/RobotSetupForm.h"

namespace {

// A study to be laid out in the archive: `images` files of `size` bytes each.
struct Example {
    const char *date, *uid;
    int images;
    qint64 size;  // bytes of each image
};

// Files without content, but of the right size.
TArrStudyInfo exampleStudies(bool isLarge) {
    // The first three studies come to 402,595,000 bytes, all four to 1,087,075,000.
    const Example examples[] = {{"14/05/2025", "1.2.276.0.45.20250514.4711.101", 97, 415'000},
                                {"02/09/2023", "1.2.276.0.45.20230902.4711.77", 612, 545'000},
                                {"11/01/2022", "1.2.276.0.45.20220111.4711.64", 2, 14'400'000},
                                {"23/03/2021", "1.2.276.0.45.20210323.4711.51", 1240, 552'000}};
    // The archive is opened first, because its box names the folder of each study below.
    Archive::Instance().Open();
    TArrStudyInfo studies;
    for (const Example& example : examples) {
        TStudyInfo study;
        study.PatientName = "Lindqvist, Maren";
        study.PatientID = "4711-0098";
        study.StudyDate = example.date;
        study.StudyInstanceUID = example.uid;
        study.Checked = TriStateCheck::Checked;
        const QString folder = Archive::Instance().Box().studyFolder(example.uid) + "1/";
        QDir().mkpath(folder);
        for (int image = 0; image < example.images; ++image) {
            QFile file(folder + QString::number(image) + ".dcm");
            // Setting the length is enough, no data is written. Opening for writing empties a file
            // left by an earlier page, so calling this again gives the same files.
            if (file.open(QIODevice::WriteOnly)) file.resize(example.size);
        }
        studies << study;
    }
    // The fourth study is only taken off the list; its files have been made in either case.
    if (!isLarge) studies.removeLast();
    return studies;
}

// Describes a recorder by files in a folder and names this folder in TESSARO_RECORDERS, then
// builds the form with the example studies. The sectors are 512 for each megabyte: 703 gives
// 359936.
QWidget* makeDialog(const char* profile, int megabytes, bool isWritten, bool isLarge = false) {
    const QString device = TConfig::GetInstance()->GetInfo()->TempDir() + "recorder";
    QDir().mkpath(device);
    QFile medium(device + "/medium.ini");
    if (medium.open(QIODevice::WriteOnly))
        medium.write(
            QString("[Medium]\nProfile=%1\nSectors=%2\n").arg(profile).arg(megabytes * 512).toLatin1());
    QFile image(device + "/disc.img");
    // All disc pages share this folder, so the image of a written disc must go before a page with
    // an empty one is made.
    image.remove();
    if (isWritten && image.open(QIODevice::WriteOnly)) image.write("x");
    qputenv("TESSARO_RECORDERS", QFile::encodeName(device));
    auto* form = new TBurnCDForm;
    form->NewBurnProject(exampleStudies(isLarge));
    return form;
}

// Both gauges get the same figures; only width and height are exchanged.
QWidget* makeGauge(bool isUpright) {
    auto* gauge = new TCDSize;
    gauge->SetMedium(TCDSize::Medium::Present, 4482, 600);
    gauge->SetMemShaded(900);
    isUpright ? gauge->resize(36, 400) : gauge->resize(400, 36);
    return gauge;
}

QWidget* makeContent() {
    auto* form = new TMediumContentForm;
    form->PassCDContent({QString(111, '-'), "  STUDY from 14/05/2025", QString(111, '-'), "  ID = 4711-0098",
                         "  Name = Lindqvist, Maren", "  Date Of Birth = 03/11/1968",
                         "  Study Description = Lumbar spine without contrast", "  Study Modality = MR",
                         "  Number of Images = 97"},
                        true);
    return form;
}

}  // namespace

static const GalleryPage disc("disc", [] { return makeDialog("1B", 4482, false); });
static const GalleryPage written("disc-written", [] { return makeDialog("1B", 4482, true); });
// The only page with all four studies: about 1087 million bytes against 703 megabytes, so they do
// not fit.
static const GalleryPage small("disc-small", [] { return makeDialog("09", 703, false, true); });
static const GalleryPage none("disc-none", [] {
    QWidget* form = makeDialog("", 0, false);
    // The variable set by makeDialog is removed once the form is built; whatever reads the
    // environment from then on finds no recorder folder.
    qunsetenv("TESSARO_RECORDERS");
    return form;
});
static const GalleryPage gauge("disc-gauge", [] { return makeGauge(false); });
static const GalleryPage uprightGauge("disc-gauge-upright", [] { return makeGauge(true); });
static const GalleryPage content("disc-content", makeContent);
static const GalleryPage project("disc-project", [] { return new TCDProcNameDialog; });
static const GalleryPage robot("disc-robot", [] { return new TRobotSetupForm; });
