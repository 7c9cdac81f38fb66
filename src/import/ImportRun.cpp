#include "import/ImportRun.h"

#include <QFileInfo>
#include <QStorageInfo>
#include <algorithm>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/Tags.h"
#include "import/StagedPicture.h"
#include "network/DCMNetClass.h"
#include "network/forms/RequestErrors.h"
#include "picture/pixels/GreyTable.h"
#include "ui/language/Language.h"

namespace {

constexpr char source[] = "ImportModule";
constexpr char unicode[] = "ISO_IR 192";

bool isAscii(const QString& text) {
    return std::all_of(text.begin(), text.end(), [](QChar c) { return c.unicode() < 128; });
}

bool put(TdcmHdrObj& object, const Elements& elements, const QString& characterSet) {
    return std::all_of(elements.begin(), elements.end(), [&](const auto& element) {
        const auto& [tag, text] = element;
        return isAscii(text) ? object.AddTag(tag, text.toLatin1())
                             : object.AddTagUnicode(tag, text, characterSet);
    });
}

// A DICOM file that was opened can be another patient's.
void forgetPatient(TdcmHdrObj& object) {
    constexpr int patientGroup = 0x0010;
    QList<TTagArray> tags;
    for (const TdcmHdrObj::Entry& entry : object.Entries())
        if (entry.Tag().Group == patientGroup) tags << entry.Tag();
    for (TTagArray tag : std::as_const(tags)) object.DeleteTag(tag);
}

bool putAll(TdcmHdrObj& object, const FinalObject& order, const QString& characterSet) {
    if (!object.ConvertCharacterSet(characterSet) || !put(object, order.elements, characterSet)) return false;
    if (!object.TagExists(Tag::EncapsulatedDocument) && !put(object, order.ofPicture, characterSet))
        return false;
    if (order.otherPatientId.isEmpty()) return true;
    return put(*object.AddSequence(Tag::OtherPatientIDsSequence)->AddItem(), order.otherPatientId,
               characterSet);
}

void applyWindow(TdcmHdrObj& object, const GreyWindow& window) {
    if (object.ReadTagValue(Tag::PhotometricInterpretation) != "RGB") return;
    PixelFrame colours;
    colours.samples = 3;
    GreyScale scale;
    scale.width = window.width;
    scale.center = window.center;
    const std::vector<quint8> levels = GreyTable(colours, scale).levels();
    QByteArray pixels = object.ReadTagValueAsANSIString(Tag::PixelData);
    for (char& sample : pixels) sample = char(levels[quint8(sample)]);
    object.AddTag(Tag::PixelData, pixels, "OB", "PixelData");
    object.AddTag(Tag::WindowCenter, "128");
    object.AddTag(Tag::WindowWidth, "256");
}

}  // namespace

void WriteFinalObject(const FinalObject& order) {
    TdcmHdrObj object;
    object.SetReadPixelData(true);
    object.SetWriteWithPreamble(true);
    object.ReadDCMHeader(order.staged);
    if (!object.IsValid()) throw Error(order.staged + " cannot be read");
    forgetPatient(object);
    if (!putAll(object, order, order.characterSet)) {
        TLogger::getInstance()->Log(
            LOG_BASIC, source,
            order.characterSet + " lacks a character: " + order.target + " is in " + unicode);
        putAll(object, order, unicode);
    }
    if (order.window) applyWindow(object, *order.window);
    BlackenCoveredPixels(object, order.staged);
    if (!object.WriteDCMHeader(order.target, true)) throw Error(order.target + " cannot be written");
}

enum class ImportProblem { None, NotWritten, NoSpace, NotPlaced, NotSent };

struct ImportRun::Step {
    ImportProblem problem = ImportProblem::None;
    QString reason = {};
    std::optional<PlacedFile> placed = {};
};

namespace {

// Empty when the finished object lies at its target.
QString write(const FinalObject& object) {
    try {
        WriteFinalObject(object);
        return {};
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Import.CreateDCMFile", e, "Dataset.SaveFile");
        return QString::fromUtf8(e.what());
    }
}

bool send(const QString& file, TDCMNetClass& server) {
    TLogger* log = TLogger::getInstance();
    const bool isSent = server.StoreSCU(file, {}, true);
    if (isSent)
        log->Log(LOG_DEBUG, source, "Image " + file + " successfully imported.");
    else
        log->LogError("Error while trying to send image " + file + " to Quorin.", source);
    return isSent;
}

std::optional<PlacedFile> place(const QString& file, const PlacingOptions& options) {
    const auto placed = PlaceFile(file, options);
    if (!placed || CanReplace(placed->path, file)) return placed;
    TakeBack(*placed);
    return {};
}

QString textOf(ImportProblem problem) {
    switch (problem) {
        case ImportProblem::NoSpace:
            return TNyLocalize::Localize("ImportNoSpace", "The disc of the image box is full.");
        case ImportProblem::NotPlaced:
            return TNyLocalize::Localize("ImportNotPlaced",
                                         "The image box did not take it. The log tells why.");
        default:
            return {};
    }
}

}  // namespace

ImportRun::ImportRun(QList<FinalObject> objects, bool throughServer, QObject* parent)
    : QObject(parent), m_objects(std::move(objects)) {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    if (throughServer) {
        const TServerSettings& server = *info.GetServerSettings();
        m_server = std::make_shared<TDCMNetClass>();
        m_server->IP = "127.0.0.1";
        m_server->Port = server.ServerPort;
        m_server->ServerAlias = TNyLocalize::Localize("StorageServer", "Storage server");
        m_server->SetLocalAET(server.AETitle);
        m_server->SetRemoteAET(server.AETitle);
        return;
    }
    Archive& archive = Archive::Instance();
    if (!archive.IsOpen()) archive.Open();
    m_options = {archive.Box().folder(), !info.GetCustomSettings()->NoTSConversionOnImport};
}

ImportRun::~ImportRun() = default;

void ImportRun::Next() {
    if (m_isCancelled || m_number >= m_objects.size()) return emit Ended();
    const auto work = [object = m_objects[m_number], server = m_server, options = m_options]() -> Step {
        if (const QString reason = write(object); !reason.isEmpty())
            return {ImportProblem::NotWritten, reason};
        if (server) {
            if (send(object.target, *server)) return {};
            return {ImportProblem::NotSent, server->NodeDescription() + ": " + server->LastError()};
        }
        const auto placed = place(object.target, options);
        if (placed) return {ImportProblem::None, {}, placed};
        const bool isFull =
            QStorageInfo(options.imageBoxDir).bytesAvailable() < QFileInfo(object.target).size();
        return {isFull ? ImportProblem::NoSpace : ImportProblem::NotPlaced};
    };
    RunInBackground(this, work, [this](const auto& step) {
        End(step.ValueOr({ImportProblem::NotWritten, step.Problem()}));
    });
}

// Rows belong to this thread.
void ImportRun::End(const Step& step) {
    const int number = m_number++;
    QString problem = step.reason.isEmpty() ? textOf(step.problem) : LocalizedNodeReason(step.reason);
    if (step.placed && !Archive::Instance().Enter({*step.placed}).isEmpty())
        problem = textOf(ImportProblem::NotPlaced);
    QFile::remove(m_objects[number].target);
    emit ObjectEnded(number, step.placed ? step.placed->path : QString(), problem);
    Next();
}
