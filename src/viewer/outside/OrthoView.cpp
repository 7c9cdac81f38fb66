/*
 * Hands the marked images, or else the series in the active view, to OrthoView. If the program
 * answers on the port from its preferences, the images are sent to it over DICOM; otherwise they
 * are copied into a temporary folder with which the program is started. Finding out and
 * transferring happen in the background, starting the program and reporting in the callback. Each
 * way through Export() leads to Ended(), which resets m_isRunning and either refreshes the study
 * or shows the problem.
 */
#include "viewer/outside/OrthoView.h"

#include <QDir>
#include <QFile>
#include <QTcpSocket>
#include <QXmlStreamReader>

#include "core/Background.h"
#include "core/Config.h"
#include "core/FolderContents.h"
#include "core/Logger.h"
#include "core/ServerSettings.h"
#include "network/DCMNetClass.h"
#include "platform/MachineSettings.h"
#include "platform/Program.h"
#include "ui/MessageDialog.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "viewer/StudyModel.h"
#include "viewer/outside/ChosenFiles.h"

namespace {

constexpr int connectMs = 1000;
const char* const here = "127.0.0.1";

void log(const QString& text) {
    TLogger::getInstance()->Log(LOG_DEBUG, "Plugin Manager", text);
}

// Looked up on each call, so a changed setting takes effect without a restart.
QString program() {
    return Program::find(MachineSettings::outsideProgram(
        "OrthoView", TConfig::GetInstance()->GetInfo()->GetCustomSettings()->OrthoViewFileName));
}

// The port and title at which the program receives images. It stores them among the preferences of Java
// programs.
struct Listener {
    QString port, title;

    static Listener Read() {
        QFile file(QDir::homePath() +
                   "/.java/.userPrefs/com/orthoview/ortho/preferences/WK/workstation/prefs.xml");
        Listener listener;
        // Without the file both values stay empty, and Answers() then takes the program as not
        // running.
        if (!file.open(QFile::ReadOnly)) return listener;
        for (QXmlStreamReader xml(&file); !xml.atEnd(); xml.readNext()) {
            // The values are attributes of the entry elements, so other tokens are skipped. If a
            // key occurs twice, the last one counts.
            if (!xml.isStartElement() || xml.name() != QLatin1String("entry")) continue;
            const auto key = xml.attributes().value("key"), value = xml.attributes().value("value");
            if (key == QLatin1String("dicom_incoming_local_port")) listener.port = value.toString();
            if (key == QLatin1String("dicom_incoming_local_aetitle")) listener.title = value.toString();
        }
        return listener;
    }
    bool Answers() const {
        // The conversion gives 0 for an empty text, for one that is no number and for values above
        // 65535, so no connection is tried with these.
        if (port.toUShort() == 0) return false;
        QTcpSocket socket;
        socket.connectToHost(here, port.toUShort());
        // Blocks for up to a second, which is why it is called from the background part of
        // Export(). It shows only that something listens on the port, not that it is OrthoView.
        return socket.waitForConnected(connectMs);
    }
};

// All that the background part needs, gathered beforehand and passed by value, so it does not
// depend on the views or on later changes of the settings.
struct HandOver {
    QStringList files;
    QString ownTitle;
    TStoreSettings settings;
    QString folder;  ///< for copies of the files
};
// Three results are possible: a problem; no problem and isCopied, when the program still has to be
// started; or neither, when the images were sent.
struct Outcome {
    QString problem;
    bool isCopied = false;  ///< the files are in the folder, with which the program has to be started
};

QString send(const HandOver& images, const Listener& listener) {
    log("OrthoView already running. File transfer to OrthoView listening at port " + listener.port);
    TDCMNetClass client;
    client.StoreSettings = images.settings;
    client.IP = here;
    client.Port = listener.port;
    client.SetLocalAET(images.ownTitle);
    client.SetRemoteAET(listener.title);
    QString firstProblem;
    const bool isSent =
        client.StoreFiles(images.files, {}, true, [&](const QString& path, const QString& problem) {
            log(problem.isEmpty() ? QStringLiteral("Sending file to OrthoView successful")
                                  : "Sending file to OrthoView failed: " + path + ": " + problem);
            // Keeps the first problem, since that is the one to be shown; later ones are only
            // logged.
            if (firstProblem.isEmpty()) firstProblem = problem;
            return problem.isEmpty();
        });
    log("Communication closed");
    // An empty result means success. If sending failed without a problem at a single file, such as
    // when no connection came about, the client's last error is used, or a general text if that is
    // empty, too.
    if (!firstProblem.isEmpty() || isSent) return firstProblem;
    return client.LastError().isEmpty() ? QStringLiteral("Sending file(s) to OrthoView failed")
                                        : client.LastError();
}

// Copies the files under numbers, since files of several folders can have the same name.
QString copy(const HandOver& images) {
    if (!CreateDirectoryLogged(images.folder)) return "Could not create " + images.folder;
    // Removes the copies of the previous hand-over. After ten files and then three, 000004.dcm to
    // 000010.dcm would otherwise remain and be opened with the new images.
    DeleteFilesByMask(images.folder, "*.*");
    int number = 0;
    for (const QString& file : images.files) {
        // Six digits with leading zeros, counted from 1: the first file becomes 000001.dcm and the
        // twelfth 000012.dcm, so sorting by name keeps the order.
        const QString name = QStringLiteral("%1.dcm").arg(++number, 6, 10, QChar('0'));
        QFile source(file);
        // Stops at the first file that cannot be copied, so the program is not started with an
        // incomplete set.
        if (!source.copy(images.folder + name)) return file + ": " + source.errorString();
    }
    return {};
}

}  // namespace

bool OrthoView::IsInstalled() {
    return !program().isEmpty();
}

void OrthoView::Export() {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    const ChosenFiles chosen = TickedFilesOrSeries(m_parts);
    const HandOver images{chosen.files, info.GetServerSettings()->AETitle, TStoreSettings::Current(),
                          info.TempDir() + "OrthoView/"};
    // Set before the work begins and reset only in Ended(), so it covers the transfer and, if the
    // program is started here, also the time until it ends.
    m_isRunning = true;
    const auto handOver = [images]() -> Outcome {
        const Listener listener = Listener::Read();
        // Leaves isCopied false, so the callback does not start the program a second time, whether
        // or not sending worked.
        if (listener.Answers()) return {send(images, listener)};
        const QString problem = copy(images);
        return {problem, problem.isEmpty()};
    };
    RunInBackground(this, handOver, [this, study = chosen.studyUid, images](const auto& outcome) {
        if (!outcome) return Ended(study, outcome.Problem());
        // Covers sent images, where the problem is empty, as well as failed sending or copying.
        if (!outcome->isCopied) return Ended(study, outcome->problem);
        const QString build = TConfig::GetInstance()->GetInfo()->GetCustomSettings()->OrthoViewBuildName;
        const QStringList arguments{"/ReuseExistingWindow", "/K", build, images.folder};
        log("OrthoView not running. Calling OVLauncher.exe with parameter:");
        log(program() + ' ' + arguments.join(' '));
        // Ended() is called when the program has ended or could not be started, so the study is
        // refreshed only after the reader has finished there.
        RunProgram(this, program(), arguments,
                   [this, study](const QString& problem) { Ended(study, problem); });
    });
}

void OrthoView::Ended(const QString& studyUid, const QString& problem) {
    m_isRunning = false;
    // Refreshes the study that was on the screen at the start, even if the reader has moved on to
    // another one.
    if (problem.isEmpty()) return m_parts.studies.Refresh(m_parts.studies.IndexOf(studyUid));
    TLogger::getInstance()->LogError(problem, "Plugin Manager");
    ShowMessage(&m_parts.window, {.text = TNyLocalize::Localize(
                                      "OrthoViewFailed", "The images could not be handed to OrthoView."),
                                  .details = problem,
                                  .type = QMessageBox::Critical});
}
