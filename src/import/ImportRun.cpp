/*
 * Turns staged files into finished DICOM objects and stores them one at a time. WriteFinalObject()
 * reads a staged file, removes the former patient's data, puts in the new elements, adapts the
 * pixels and writes the result to the target. ImportRun goes round in a circle: Next() starts a
 * worker for one object, the worker's outcome reaches End(), and End() reports it and calls Next()
 * again. An empty problem text means success throughout, and a failure does not stop the circle.
 */
#include "import/ImportRun.h"

#include <QFileInfo>
#include <QScopeGuard>
#include <QStorageInfo>
#include <algorithm>

#include "core/Background.h"
#include "core/Config.h"
#include "core/Error.h"
#include "core/Logger.h"
#include "database/Archive.h"
#include "dicom/Anonymizer.h"
#include "dicom/DcmHdrObj.h"
#include "dicom/PatientIdentity.h"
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

// Stops at the first element that fails, so the object may then hold some of the new values. An
// empty text counts as ASCII, and an empty list succeeds.
bool put(TdcmHdrObj& object, const Elements& elements, const QString& characterSet) {
    return std::all_of(elements.begin(), elements.end(), [&](const auto& element) {
        const auto& [tag, text] = element;
        return isAscii(text) ? object.AddTag(tag, text.toLatin1())
                             : object.AddTagUnicode(tag, text, characterSet);
    });
}

// Whether a staged DICOM file was of another patient than the one who gets the import.
bool isOfAnother(const TdcmHdrObj& object, const Elements& elements) {
    PatientIdentity patient;
    for (const auto& [tag, text] : elements) patient.Take(tag, text);
    // The comparison relies on the order of the enumerators: Corrected and those after it count as
    // another patient.
    return Compare(patient, PatientIdentity::Of(object)) >= PatientMatch::Corrected;
}

// The patient group goes in every case. Other tags, and the items within sequences, are touched
// only if the file was of another patient. Tags are gathered first and deleted after the loop, so
// that the entries do not change while they are walked through.
void forgetPatient(TdcmHdrObj& object, bool isOfAnother) {
    constexpr int patientGroup = 0x0010;
    QList<TTagArray> tags;
    for (const TdcmHdrObj::Entry& entry : object.Entries()) {
        const TTagArray tag = entry.Tag();
        if (tag.Group == patientGroup ||
            (isOfAnother && Anonymizer::TellsOfFormerPatient(tag, object.isSequenceItem())))
            tags << tag;
        else if (isOfAnother && entry.sequence)
            for (int number = 1; number <= entry.sequence->ItemsCount(); ++number)
                forgetPatient(*entry.sequence->GetSequenceItem(number), true);
    }
    for (TTagArray tag : std::as_const(tags)) object.DeleteTag(tag);
}

// False means that a text did not fit, and leaves the object partly filled; the caller then
// repeats everything with Unicode.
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
    // The cast keeps the index positive: where char is signed, a sample of 200 reads as -56.
    for (char& sample : pixels) sample = char(levels[quint8(sample)]);
    object.AddTag(Tag::PixelData, pixels, "OB", "PixelData");
    // The window is in the pixels now. This one maps 0 to 255 onto themselves, so a viewer does
    // not apply the user's window a second time.
    object.AddTag(Tag::WindowCenter, "128");
    object.AddTag(Tag::WindowWidth, "256");
}

}  // namespace

void WriteFinalObject(const FinalObject& order) {
    TdcmHdrObj object;
    // Must precede the reading, or there would be no pixels to change and write.
    object.SetReadPixelData(true);
    object.SetWriteWithPreamble(true);
    object.ReadDCMHeader(order.staged);
    if (!object.IsValid()) throw Error(order.staged + " cannot be read");
    // The comparison needs the old patient's tags, so it is made before they are deleted.
    forgetPatient(object, isOfAnother(object, order.elements));
    if (!putAll(object, order, order.characterSet)) {
        TLogger::getInstance()->Log(
            LOG_BASIC, source,
            order.characterSet + " lacks a character: " + order.target + " is in " + unicode);
        putAll(object, order, unicode);
    }
    if (order.window) applyWindow(object, *order.window);
    // Comes after the window, whose table could turn black into a lighter level.
    BlackenCoveredPixels(object, order.staged);
    if (!object.WriteDCMHeader(order.target, true)) throw Error(order.target + " cannot be written");
}

namespace {

void send(const QString& file, TDCMNetClass& server) {
    if (!server.StoreSCU(file, {}, true)) throw Error(server.NodeDescription() + ": " + server.LastError());
    TLogger::getInstance()->Log(LOG_DEBUG, source, "Image " + file + " successfully imported.");
}

// Names the reason for a failure. The text must not be empty then, as the receivers would take
// that for success; hence the general sentence at the end. The space is looked at only after a
// failure: with 3 MB free and a staged file of 8 MB, the disc is blamed.
QString problemOf(const StoredObject& stored, const QString& staged) {
    if (stored) return {};
    const QString box = Archive::Instance().Box().folder();
    if (QStorageInfo(box).bytesAvailable() < QFileInfo(staged).size())
        return TNyLocalize::Localize("ImportNoSpace", "The disc of the image box is full.");
    return stored.problem.isEmpty()
               ? TNyLocalize::Localize("ImportNotPlaced", "The image box did not take it. The log tells why.")
               : stored.problem;
}

}  // namespace

ImportRun::ImportRun(QList<FinalObject> objects, bool throughServer, QObject* parent)
    : QObject(parent), m_objects(std::move(objects)) {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    if (throughServer) {
        const TServerSettings& server = *info.GetServerSettings();
        // Shared with the worker, which keeps the client alive even if this run is destroyed
        // during a transfer.
        m_server = std::make_shared<TDCMNetClass>();
        m_server->IP = "127.0.0.1";
        m_server->Port = server.ServerPort;
        m_server->ServerAlias = TNyLocalize::Localize("StorageServer", "Storage server");
        m_server->SetLocalAET(server.AETitle);
        m_server->SetRemoteAET(server.AETitle);
        return;
    }
    m_options = {{}, !info.GetCustomSettings()->NoTSConversionOnImport, true};
}

ImportRun::~ImportRun() = default;

void ImportRun::Next() {
    // Cancelling takes effect here, between two objects. With an empty list Ended() is emitted
    // from within Start(), so receivers must be connected before.
    if (m_isCancelled || m_number >= m_objects.size()) return emit Ended();
    const FinalObject object = m_objects[m_number];
    if (m_server)
        return RunInBackground(
            this,
            [object, server = m_server] {
                // The target is only a stop on the way to the server. It is removed after success
                // and also when writing or sending throws.
                const auto end = qScopeGuard([&] { QFile::remove(object.target); });
                WriteFinalObject(object);
                send(object.target, *server);
            },
            [this](const auto& outcome) { End({}, LocalizedNodeReason(outcome.Problem())); });
    // The database names the file to write, so the target that the object came with is replaced in
    // a copy.
    const auto write = [object](const QString& file) {
        FinalObject placed = object;
        placed.target = file;
        WriteFinalObject(placed);
    };
    StoreNewObject(
        this, write,
        [this, staged = object.staged](const StoredObject& stored) {
            End(stored.path, problemOf(stored, staged));
        },
        m_options);
}

void ImportRun::End(const QString& stored, const QString& problem) {
    // The number has moved on before the receivers run, and Next() comes after them, so a Cancel()
    // from a receiver still prevents the next object.
    emit ObjectEnded(m_number++, stored, problem);
    Next();
}
