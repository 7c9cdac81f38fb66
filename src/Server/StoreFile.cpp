#include <dcmtk/dcmdata/dcwcache.h>

#include <QDir>
#include <QFile>
#include <QFileInfo>
#include <QScopeGuard>
#include <QtEndian>
#include <cerrno>
#include <mutex>
#include <optional>
#include <set>

#include "Server/DcmStoreSCP.h"
#include "Server/ObjectFile.h"
#include "Server/Thumbnail.h"
#include "ServerLib/Loggers.h"
#include "codec/Codecs.h"
#include "codec/ObjectQuality.h"
#include "platform/DurableFiles.h"
#include "platform/OutsideNames.h"
#include "serveradmin/model/ServerNotices.h"
#include "serveradmin/model/UidRoot.h"

namespace {

QString fileName(const std::string& path) {
    return QString::fromStdString(path);
}

std::string folderOf(const std::string& path) {
    return path.substr(0, path.rfind('/') + 1);
}

std::string nameAndUid(E_TransferSyntax syntax) {
    const DcmXfer xfer(syntax);
    return std::string(xfer.getXferName()) + "/" + xfer.getXferID();
}

// The value without the blanks that some senders put at its end.
std::string textValue(DcmItem& item, const DcmTagKey& tag) {
    OFString value;
    item.findAndGetOFString(tag, value);
    return QByteArray(value.c_str()).trimmed().toStdString();
}

// Whether this is an image of an ultrasound machine, which may put unrelated pictures into one series.
bool isUltrasound(const std::string& sopClass) {
    return sopClass == UID_UltrasoundImageStorage || sopClass == UID_UltrasoundMultiframeImageStorage;
}

std::string ownSeriesUid(const std::string& sopInstance) {
    const std::string uid = sopInstance + ".1";
    return OutsideNames::isValidUID(uid) ? uid : MakeUidFrom(sopInstance);
}

// The position of the dataset, behind the file header. 0 when there is no header that tells its length.
qint64 startOfDataset(QFile& file) {
    const QByteArray start = file.read(144);
    if (start.size() < 144 || start.mid(128, 12) != QByteArray("DICM\2\0\0\0UL\4\0", 12)) return 0;
    return 144 + qint64(qFromLittleEndian<quint32>(start.constData() + 140));
}

// Compares the datasets only, since the file header names the sender, which may be another one.
bool isSameObject(const std::string& a, const std::string& b) {
    constexpr qint64 blockSize = 1 << 20;
    QFile one(fileName(a)), other(fileName(b));
    for (QFile* file : {&one, &other})
        if (!file->open(QIODevice::ReadOnly | QIODevice::Unbuffered)) return false;
    const qint64 start = startOfDataset(one), startOfOther = startOfDataset(other);
    if (start == 0 || startOfOther == 0 || one.size() - start != other.size() - startOfOther) return false;
    one.seek(start);
    other.seek(startOfOther);
    while (!one.atEnd())
        if (const QByteArray block = one.read(blockSize); block.isEmpty() || block != other.read(blockSize))
            return false;
    return true;
}

ObjectQuality qualityOf(DcmDataset& dataset) {
    return {DcmXfer(dataset.getOriginalXfer()).getXferID(), [&](uint16_t group, uint16_t element) {
                return textValue(dataset, {group, element});
            }};
}

// Which of the patient's data differ, for the log.
std::string otherPatientData(DcmDataset& received, DcmDataset& stored) {
    std::string names;
    for (const DcmTagKey& tag : {DCM_PatientName, DCM_PatientID, DCM_PatientBirthDate})
        if (textValue(received, tag) != textValue(stored, tag))
            names += (names.empty() ? "" : ", ") + std::string(DcmTag(tag).getTagName());
    return names;
}

std::string systemReason() {
    return qt_error_string(errno).toStdString();
}

// Moves a file to its place and makes the folders. Tries twice, since a study that is deleted at this moment
// takes its folder with it.
bool moveInto(const std::string& file, const std::string& place) {
    const std::string seriesFolder = folderOf(place),
                      studyFolder = folderOf(seriesFolder.substr(0, seriesFolder.size() - 1));
    for (int attempt = 0; attempt < 2; ++attempt)
        if (DurableFiles::makeFolder(fileName(studyFolder)) &&
            DurableFiles::makeFolder(fileName(seriesFolder)) &&
            DurableFiles::rename(fileName(file), fileName(place)))
            return true;
    return false;
}

// Keeps a file's former content until the rows of the new one are entered.
class FormerFile {
public:
    FormerFile(const std::string& path, const std::string& aside) : m_path(path), m_aside(aside) {
        QFile::remove(fileName(aside));
        m_isKept = LinkFile(path, aside);
    }
    ~FormerFile() { QFile::remove(fileName(m_aside)); }
    FormerFile(const FormerFile&) = delete;
    FormerFile& operator=(const FormerFile&) = delete;

    bool IsKept() const { return m_isKept; }
    void PutBack() { DurableFiles::rename(fileName(m_aside), fileName(m_path)); }

private:
    const std::string m_path, m_aside;
    bool m_isKept = false;
};

// True at the first call for a study, so that people are told only once that it has images of other patients.
bool isFirstMix(const std::string& study) {
    static std::mutex lock;
    static std::set<std::string> told;
    const std::lock_guard guard(lock);
    return told.insert(study).second;
}

}  // namespace

// Gives the file of an object the corrections that were made to its study here. False when there are none to
// make.
bool DcmStoreSCP::correct(StoreData& data, const std::string& file, bool isRefused) const {
    DcmDataset& dataset = *data.fileFormat.getDataset();
    switch (m_database->Correct(textValue(dataset, DCM_StudyInstanceUID),
                                textValue(dataset, DCM_SeriesInstanceUID), file, isRefused)) {
        case DcmCorrection::None:
            return false;
        case DcmCorrection::Refused:
            throw Refusal(STATUS_STORE_Error_CannotUnderstand,
                          "Its study is anonymous here, and documents name patients");
        case DcmCorrection::Failed:
            throw Refusal(STATUS_STORE_Refused_OutOfResources,
                          "What is known of corrections of its study cannot be read");
        case DcmCorrection::Lost:
            throw Refusal(STATUS_STORE_Refused_OutOfResources,
                          "What was corrected in its study is lost: delete it here first, " +
                              textValue(dataset, DCM_StudyInstanceUID));
        case DcmCorrection::Done:
            break;
    }
    SCP_LOG(INFO, data.associationId, "Object of a corrected study (corrected, too)");
    return true;
}

void DcmStoreSCP::readAgain(StoreData& data) {
    data.fileFormat.clear();
    data.structure = FileStructure::check(data.receivedFile);
    const OFCondition loaded = Codecs::loadFile(data.fileFormat, data.receivedFile, data.structure, false);
    if (loaded.bad()) throw Refusal(STATUS_STORE_Refused_OutOfResources, loaded.text());
    // A corrected file keeps its form, so that the same object has the same content when it is sent again.
    data.isReformed = true;
}

void DcmStoreSCP::SaveFile(StoreData& data) {
    if (correct(data, data.receivedFile)) readAgain(data);
    DcmDataset& dataset = *data.fileFormat.getDataset();
    const std::string path = CreateFilename(data);
    data.fileName = path + ".dcm";
    E_TransferSyntax syntax = dataset.getOriginalXfer();
    const std::string encoded = data.receivedFile + ".new";
    const auto cleaning = qScopeGuard([&] { QFile::remove(fileName(encoded)); });
    const bool isEncodedAnew = !isStoredAsReceived(data);
    if (isEncodedAnew) {
        syntax = convert(data);
        addCharacterSet(data);
        writeFile(data, syntax, encoded);
    }
    const std::string& file = isEncodedAnew ? encoded : data.receivedFile;
    SCP_LOG(DEBUG, data.associationId, "Store file as '" << data.fileName << "' with " << nameAndUid(syntax));
    if (!placeFile(data, file, syntax)) return SaveFile(data);
    SCP_LOG(TRACE, data.associationId, "File stored to '" << data.fileName << "'");
    if (m_configuration.server.advanced.thumbnailenabled &&
        m_imageSOPClasses.count(textValue(dataset, DCM_SOPClassUID)))
        CreateThumbnail(data.associationId, data.fileName, path + ".bmp",
                        m_configuration.server.advanced.thumbnailwidth);
}

E_TransferSyntax DcmStoreSCP::storageSyntaxFor(DcmDataset& dataset) const {
    if (m_storageSyntax == EXS_Unknown) return dataset.getOriginalXfer();
    return Codecs::suits(dataset, m_storageSyntax) ? m_storageSyntax : EXS_LittleEndianExplicit;
}

// The path of the file without its ending. Folders and file are named by the sender's UIDs, so these are
// checked.
std::string DcmStoreSCP::CreateFilename(StoreData& data) {
    DcmDataset& dataset = *data.fileFormat.getDataset();
    const auto uid = [&](const DcmTagKey& tag) {
        const std::string text = textValue(dataset, tag);
        if (OutsideNames::isValidUID(text)) return text;
        throw Refusal(STATUS_STORE_Error_CannotUnderstand,
                      std::string(text.size() > 64 ? "More than 64 characters in " : "No valid ") +
                          DcmTag(tag).getTagName());
    };
    const std::string study = uid(DCM_StudyInstanceUID), sopInstance = uid(DCM_SOPInstanceUID);
    uid(DCM_SOPClassUID);
    const std::string received = uid(DCM_SeriesInstanceUID),
                      series = seriesFor(dataset, m_imageBox + study + "/", received, sopInstance);
    data.isInOtherSeries = series != received;
    if (data.isInOtherSeries) dataset.putAndInsertOFStringArray(DCM_SeriesInstanceUID, series.c_str());
    return m_imageBox + study + "/" + series + "/" + sopInstance;
}

// The series that an object is stored in. Each ultrasound image may get a series of its own, as the settings
// say. An image that is stored already keeps its series.
std::string DcmStoreSCP::seriesFor(DcmDataset& dataset, const std::string& studyFolder,
                                   const std::string& received, const std::string& sopInstance) const {
    if (!isUltrasound(textValue(dataset, DCM_SOPClassUID))) return received;
    const std::string own = ownSeriesUid(sopInstance);
    const auto isStoredIn = [&](const std::string& series) {
        return QFileInfo::exists(fileName(studyFolder + series + "/" + sopInstance + ".dcm"));
    };
    const bool isAlone = m_configuration.server.advanced.oneimageperseries;
    const std::string &wanted = isAlone ? own : received, &other = isAlone ? received : own;
    return !isStoredIn(wanted) && isStoredIn(other) ? other : wanted;
}

// Whether the settings allow a dataset of this form to be stored without being encoded anew.
bool DcmStoreSCP::keepsForm(const FileStructure::Form& form) const {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    const bool hasWantedLengths =
        advanced.encodingtype == 1 ? !form.hasDefinedLengths : !form.hasUndefinedLengths;
    const bool hasWantedGroups = advanced.grouplengthencoding == EGL_noChange ||
                                 (advanced.grouplengthencoding != EGL_withGL && !form.hasGroupLengths);
    return hasWantedLengths && hasWantedGroups && !advanced.datapadding && !form.hasPadding &&
           !form.isIrregular;
}

// The form that objects get while they arrive. None when the settings ask for padding or for group lengths in
// all groups: these need a second run.
std::optional<StoredForm> DcmStoreSCP::storedForm() const {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    if (advanced.datapadding || advanced.grouplengthencoding == EGL_withGL) return {};
    return StoredForm{.syntax = m_storageSyntax,
                      .lengths = advanced.encodingtype == 1 ? EET_UndefinedLength : EET_ExplicitLength,
                      .groupLengths = E_GrpLenEncoding(advanced.grouplengthencoding),
                      .isMet = [this](const FileStructure::Form& form) { return keepsForm(form); }};
}

// Whether the received bytes are what would be written anyway.
bool DcmStoreSCP::isStoredAsReceived(StoreData& data) const {
    DcmDataset& dataset = *data.fileFormat.getDataset();
    DcmMetaInfo& header = *data.fileFormat.getMetaInfo();
    return data.structure.isSound() && (data.isReformed || keepsForm(data.structure.form)) &&
           storageSyntaxFor(dataset) == dataset.getOriginalXfer() && !lacksCharacterSet(dataset) &&
           !data.isInOtherSeries &&
           textValue(header, DCM_MediaStorageSOPClassUID) == textValue(dataset, DCM_SOPClassUID) &&
           textValue(header, DCM_MediaStorageSOPInstanceUID) == textValue(dataset, DCM_SOPInstanceUID);
}

// Brings the pixels into the wanted form where that is possible. Returns the syntax that they have then.
E_TransferSyntax DcmStoreSCP::convert(StoreData& data) {
    DcmDataset& dataset = *data.fileFormat.getDataset();
    const E_TransferSyntax original = dataset.getOriginalXfer(), target = storageSyntaxFor(dataset);
    if (dataset.canWriteXfer(target)) return target;
    const uint32_t id = data.associationId;
    Codecs::ConversionOptions options;
    options.jpegQuality = m_configuration.autorouting.general.jpegquality;
    options.jpeg2000Ratio = m_configuration.autorouting.general.j2kratio;
    options.log = [id](dcmtk::log4cplus::LogLevel level, const std::string& text) {
        getScpLogger().log(level, ("<" + std::to_string(id) + "> " + text).c_str());
    };
    const OFCondition converted = Codecs::convert(data.fileFormat, target, options);
    if (converted.good()) return target;
    SCP_LOG(WARN, id, "Conversion to " << nameAndUid(target) << " failed (" << converted.text() << ")");
    SCP_LOG(WARN, id, "Store with original representation " << nameAndUid(original));
    return original;
}

bool DcmStoreSCP::lacksCharacterSet(DcmDataset& dataset) const {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    if (!advanced.addcharset || advanced.charset.empty()) return false;
    OFString present;
    dataset.findAndGetOFStringArray(DCM_SpecificCharacterSet, present);
    return present.empty() || present == "ISO_IR 6";
}

void DcmStoreSCP::addCharacterSet(StoreData& data) {
    DcmDataset& dataset = *data.fileFormat.getDataset();
    if (!lacksCharacterSet(dataset)) return;
    const std::string& charset = m_configuration.server.advanced.charset;
    SCP_LOG(TRACE, data.associationId, "Modify Specific Characterset attribute");
    const OFCondition result = dataset.putAndInsertString(DCM_SpecificCharacterSet, charset.c_str());
    if (result.bad())
        SCP_LOG(WARN, data.associationId,
                "Failed to add specific character set '" << charset << "' (" << result.text() << ")");
    else
        SCP_LOG(DEBUG, data.associationId, "Specific Characterset modified with '" << charset << "'");
}

void DcmStoreSCP::writeFile(StoreData& data, E_TransferSyntax syntax, const std::string& file) {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    ObjectFile stream(file);
    DcmWriteCache cache;
    data.fileFormat.transferInit();
    const OFCondition result = data.fileFormat.write(
        stream, syntax, advanced.encodingtype == 1 ? EET_UndefinedLength : EET_ExplicitLength, &cache,
        E_GrpLenEncoding(advanced.grouplengthencoding),
        advanced.datapadding ? EPD_withPadding : EPD_withoutPadding, Uint32(advanced.filepadding),
        Uint32(advanced.itempadding), 0, EWM_updateMeta);
    data.fileFormat.transferEnd();
    const std::string& problem = stream.Close();
    if (!problem.empty()) throw Refusal(STATUS_STORE_Refused_OutOfResources, problem);
    if (result.bad())
        throw Refusal(STATUS_STORE_Error_CannotUnderstand,
                      std::string("Cannot be encoded: ") + result.text());
}

// Whether the object replaces the stored one. If not, the stored one is at least as good.
bool DcmStoreSCP::replacesStoredFile(StoreData& data, const std::string& file) {
    const std::string name = "File '" + data.fileName + "' ";
    if (isSameObject(file, data.fileName)) {
        SCP_LOG(INFO, data.associationId, name << "already exists (not saved again)");
        return false;
    }
    const FileStructure::Result structure = FileStructure::check(data.fileName);
    if (m_database->Keeps(data.fileName)) {
        // The received file has the content from before the correction, so it must not replace even a damaged
        // file unasked. When both files are incomplete, the object was never complete, and the stored one is
        // not damaged.
        if (!structure.isWhole() && data.structure.isWhole())
            throw Refusal(STATUS_STORE_Error_CannotUnderstand,
                          "Corrected here, and damaged since: delete it first");
        SCP_LOG(WARN, data.associationId, name << "was corrected here (not replaced by what was received)");
        return false;
    }
    DcmFileFormat stored;
    DcmDataset& received = *data.fileFormat.getDataset();
    const auto isPoorer = [&] {
        Codecs::loadFile(stored, data.fileName);
        return qualityOf(received).isPoorerThan(qualityOf(*stored.getDataset()));
    };
    if (MayTakePlace(data.structure, structure, isPoorer)) {
        SCP_LOG(
            WARN, data.associationId,
            name << (structure.isWhole() ? "had another content (replaced)" : "was damaged (saved again)"));
        return true;
    }
    if (!data.structure.isWhole())
        throw Refusal(STATUS_STORE_Error_CannotUnderstand, "Damaged, and a sound one is stored");
    data.isPoorer = true;
    const std::string others = otherPatientData(received, *stored.getDataset());
    SCP_LOG(WARN, data.associationId,
            name << "was received as a lossy copy or former report (not replaced by it"
                 << (others.empty() ? "" : "; not taken over: " + others) << ")");
    return false;
}

// Moves the file to its place and enters its rows. False when its study was corrected since the object
// arrived. The object is then corrected, too, and its place has to be found anew.
bool DcmStoreSCP::placeFile(StoreData& data, const std::string& file, E_TransferSyntax syntax) {
    const auto unavailable = [](const std::string& reason) {
        return Refusal(STATUS_STORE_Refused_OutOfResources, reason);
    };
    const FilesInWork::Claim claim(m_filesInWork, data.fileName);
    const bool exists = QFileInfo(fileName(data.fileName)).isFile();
    const bool isNew = !exists || replacesStoredFile(data, file);
    const Server::DcmDatabase::OnItsWay onItsWay = m_database->Expect(data.fileName, exists && isNew);
    std::optional<FormerFile> former;
    if (isNew) {
        if (!DurableFiles::writeOut(fileName(file))) throw unavailable(systemReason());
        if (exists && !former.emplace(data.fileName, data.receivedFile + ".old").IsKept())
            throw unavailable(systemReason());
        if (!moveInto(file, data.fileName)) throw unavailable(systemReason());
    }
    const auto takeOut = [&] {
        if (former)
            former->PutBack();
        else if (isNew)
            QFile::remove(fileName(data.fileName));
    };
    const auto correctAndTakeBack = [&](bool isRefused) {
        constexpr int most = 3;
        try {
            if ((!isNew && !isRefused) || data.corrections == most ||
                !correct(data, data.fileName, isRefused))
                return false;
        } catch (...) {
            takeOut();
            throw;
        }
        ++data.corrections;
        if (!DurableFiles::rename(fileName(data.fileName), fileName(data.receivedFile)))
            throw unavailable("Its study is being corrected");
        if (former) former->PutBack();
        // Removes the folders of the series and the study when they are empty.
        const QString series = QFileInfo(fileName(data.fileName)).path();
        if (QDir().rmdir(series)) QDir().rmdir(QFileInfo(series).path());
        readAgain(data);
        return true;
    };
    if (correctAndTakeBack(false)) return false;
    std::future<DcmEntry> entry =
        m_database->RegisterFile(data.fileFormat.getDataset(), data.fileName, DcmXfer(syntax).getXferID(),
                                 data.association->params->DULparams.callingAPTitle, exists && isNew);
    // The file is flushed while the rows are entered. The folder comes second, since the file's flush has
    // often written its entry already.
    const bool isFlushed = (!isNew || DurableFiles::flush(fileName(data.fileName))) &&
                           DurableFiles::flush(fileName(folderOf(data.fileName)));
    const std::string problem = isFlushed ? std::string() : systemReason();
    const DcmEntry result = entry.get();
    if (result == DcmEntry::Entered || result == DcmEntry::OtherPatient) {
        if (result == DcmEntry::OtherPatient) {
            const std::string study = textValue(*data.fileFormat.getDataset(), DCM_StudyInstanceUID);
            SCP_LOG(WARN, data.associationId,
                    "Images with other patient data are in study " << study << ": '" << data.fileName << "'");
            if (isFirstMix(study))
                ServerNotice::Tell(ServerNotice::otherPatient,
                                   {QString::fromLatin1(data.association->params->DULparams.callingAPTitle),
                                    QString::fromStdString(study)});
        }
        if (!problem.empty()) throw unavailable(problem);
        return true;
    }
    if (result == DcmEntry::Refused && correctAndTakeBack(true)) return false;
    takeOut();
    if (result == DcmEntry::Refused)
        throw Refusal(STATUS_STORE_Error_CannotUnderstand, "Another study has this series or image");
    if (result == DcmEntry::Gone) throw unavailable("The study was deleted meanwhile");
    const std::string reason = m_database->GetProblem();
    throw unavailable(reason.empty() ? "The study database cannot be written now" : reason);
}
