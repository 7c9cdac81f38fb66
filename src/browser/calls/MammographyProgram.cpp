/*
 * Hands studies to an outside viewer through a function of a library that is loaded at the first
 * Open. Whether that viewer is present is determined once, in the constructor, so a changed
 * setting needs a new object.
 */
#include "browser/calls/MammographyProgram.h"

#include <QFileInfo>

#include "core/Config.h"
#include "core/Logger.h"
#include "platform/MachineSettings.h"

namespace {

// The parameters of the module's call: UIDs, one in each line.
struct StudiesToOpen {
    const char16_t* studies;
    const char16_t* seriesLeftOut;
};
using OpenStudies = void (*)(const StudiesToOpen*);

}  // namespace

MammographyProgram::MammographyProgram()
    : FBrevanIsConnected(
          QFileInfo(MachineSettings::outsideProgram(
                        "Brevan", TConfig::GetInstance()->GetInfo()->GetCustomSettings()->BrevanPath))
              .isFile()) {}

bool MammographyProgram::IsDefaultViewer() const {
    return FBrevanIsConnected &&
           !TConfig::GetInstance()->GetInfo()->GetCustomSettings()->UseInternalViewerAsDefault;
}

void MammographyProgram::Open(const TArrStudyInfo& studies) {
    // After a failed attempt the next call tries to load again.
    if (!m_interface.isLoaded() && !m_interface.load()) {
        const QString path = TConfig::GetInstance()->GetInfo()->InstallDir() + "BrevanInterface.dll";
        return TLogger::getInstance()->LogError("Couldn't load " + path + " library.");
    }
    const auto open = m_interface.resolve<OpenStudies>("OpenStudiesWithBrevan");
    if (!open || studies.isEmpty()) return;
    QStringList studyUids, seriesUids;
    for (const TStudyInfo& study : studies) {
        studyUids << study.StudyInstanceUID;
        // Only unticked series are named; a study with all series ticked adds just its own UID.
        for (const TSeriesInfo& series : study.Series)
            if (!series.Checked) seriesUids << series.SerInstUID;
    }
    // These strings own the text that `call` points to, so they must live until `open` returns.
    // Two studies give "1.2", a line break and "1.3".
    const std::u16string all = studyUids.join('\n').toStdU16String(),
                         leftOut = seriesUids.join('\n').toStdU16String();
    const StudiesToOpen call{all.c_str(), leftOut.c_str()};
    open(&call);
}
