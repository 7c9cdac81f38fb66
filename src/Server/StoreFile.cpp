#include <dcmtk/dcmdata/dcostrmf.h>
#include <dcmtk/dcmdata/dcwcache.h>

#include <QFile>
#include <QFileInfo>
#include <future>

#include "Server/DcmStoreSCP.h"
#include "Server/Thumbnail.h"
#include "ServerLib/Loggers.h"
#include "codec/Codecs.h"
#include "codec/FileStructure.h"
#include "platform/DurableFiles.h"
#include "platform/OutsideNames.h"
#include "serveradmin/model/UidRoot.h"

namespace {

constexpr unsigned short invalidStreamCode = 9;

OFCondition notWritten() {
    return makeOFCondition(OFM_dcmdata, invalidStreamCode, OF_error, "File could not be written completely");
}

QString fileName(const std::string& path) {
    return QString::fromStdString(path);
}

std::string nameAndUid(E_TransferSyntax syntax) {
    const DcmXfer xfer(syntax);
    return std::string(xfer.getXferName()) + "/" + xfer.getXferID();
}

// Ultrasound machines put unrelated pictures into one series.
bool isUltrasound(const std::string& sopClass) {
    return sopClass == UID_UltrasoundImageStorage || sopClass == UID_UltrasoundMultiframeImageStorage;
}

std::string ownSeriesUid(const std::string& sopInstance) {
    const std::string uid = sopInstance + ".1";
    return OutsideNames::isValidUID(uid) ? uid : MakeUidFrom(sopInstance);
}

}  // namespace

OFCondition DcmStoreSCP::SaveFile(StoreData& data) {
    if (!data.association || !data.association->params || !data.server) return EC_IllegalParameter;
    DcmDataset* dataset = data.fileFormat.getDataset();
    if (!dataset) return EC_IllegalCall;

    std::string path;
    if (!CreateFilename(data, path)) return EC_CouldNotGenerateFilename;
    data.fileName = path + ".dcm";
    const FilesInWork::Claim claim(m_filesInWork, data.fileName);
    if (QFileInfo(fileName(data.fileName)).isFile()) {
        SCP_LOG(WARN, data.associationId, "File '" << data.fileName << "' already exists (not saved again)");
        return registerFile(data, dataset->getOriginalXfer());
    }

    const E_TransferSyntax original = dataset->getOriginalXfer();
    E_TransferSyntax target = storageSyntaxFor(*dataset);
    if (!dataset->canWriteXfer(target)) {
        const OFCondition converted = ConvertDataset(data, target);
        if (converted.bad()) {
            SCP_LOG(WARN, data.associationId,
                    "Conversion to " << nameAndUid(target) << " failed (" << converted.text() << ")");
            SCP_LOG(WARN, data.associationId, "Store with original representation " << nameAndUid(original));
            target = original;
        }
    }
    SCP_LOG(DEBUG, data.associationId, "Store file as '" << data.fileName << "' with " << nameAndUid(target));
    addCharacterSet(data);
    OFCondition result = writeFile(data, target);
    if (result.bad()) {
        SCP_LOG(ERROR, data.associationId, "Failed storing file '" << data.fileName << "'");
        return result;
    }
    SCP_LOG(TRACE, data.associationId, "File stored to '" << data.fileName << "'");
    result = registerNewFile(data, target);
    if (result.bad()) {
        QFile::remove(fileName(data.fileName));
        return result;
    }
    OFString sopClass;
    data.fileFormat.getDataset()->findAndGetOFString(DCM_SOPClassUID, sopClass);
    if (m_configuration.server.advanced.thumbnailenabled && m_imageSOPClasses.count(sopClass.c_str()))
        CreateThumbnail(data.associationId, data.fileName, path + ".bmp",
                        m_configuration.server.advanced.thumbnailwidth);
    return EC_Normal;
}

E_TransferSyntax DcmStoreSCP::storageSyntaxFor(DcmDataset& dataset) const {
    if (m_storageSyntax == EXS_Unknown) return dataset.getOriginalXfer();
    return Codecs::suits(dataset, m_storageSyntax) ? m_storageSyntax : EXS_LittleEndianExplicit;
}

bool DcmStoreSCP::CreateFilename(StoreData& data, std::string& path) {
    DcmDataset* dataset = data.fileFormat.getDataset();
    // What a sender writes here becomes folder and file names.
    auto uid = [dataset](const DcmTagKey& tag) {
        OFString value;
        dataset->findAndGetOFString(tag, value);
        const std::string text = QByteArray(value.c_str()).trimmed().toStdString();
        return OutsideNames::isValidUID(text) ? text : std::string();
    };
    std::string series = uid(DCM_SeriesInstanceUID);
    const std::string study = uid(DCM_StudyInstanceUID);
    const std::string sopClass = uid(DCM_SOPClassUID);
    const std::string sopInstance = uid(DCM_SOPInstanceUID);
    if (series.empty() || study.empty() || sopClass.empty() || sopInstance.empty()) return false;

    if (m_configuration.server.advanced.oneimageperseries && isUltrasound(sopClass)) {
        series = ownSeriesUid(sopInstance);
        dataset->putAndInsertOFStringArray(DCM_SeriesInstanceUID, series.c_str());
    }
    const std::string studyFolder = m_imageBox + study + "/";
    const std::string seriesFolder = studyFolder + series + "/";
    DurableFiles::makeFolder(fileName(studyFolder));
    DurableFiles::makeFolder(fileName(seriesFolder));
    path = seriesFolder + sopInstance;
    return true;
}

OFCondition DcmStoreSCP::ConvertDataset(StoreData& data, E_TransferSyntax target) {
    const uint32_t id = data.associationId;
    Codecs::ConversionOptions options;
    options.jpegQuality = m_configuration.autorouting.general.jpegquality;
    options.jpeg2000Ratio = m_configuration.autorouting.general.j2kratio;
    options.log = [id](dcmtk::log4cplus::LogLevel level, const std::string& text) {
        getScpLogger().log(level, ("<" + std::to_string(id) + "> " + text).c_str());
    };
    return Codecs::convert(data.fileFormat, target, options);
}

void DcmStoreSCP::addCharacterSet(StoreData& data) {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    if (!advanced.addcharset) return;
    DcmDataset* dataset = data.fileFormat.getDataset();
    OFString old;
    dataset->findAndGetOFStringArray(DCM_SpecificCharacterSet, old);
    if (!old.empty() && old != "ISO_IR 6") return;

    SCP_LOG(TRACE, data.associationId, "Modify Specific Characterset attribute");
    const OFCondition result =
        dataset->putAndInsertString(DCM_SpecificCharacterSet, advanced.charset.c_str());
    if (result.bad())
        SCP_LOG(
            WARN, data.associationId,
            "Failed to add specific character set '" << advanced.charset << "' (" << result.text() << ")");
    else
        SCP_LOG(DEBUG, data.associationId,
                "Specific Characterset modified with '" << advanced.charset << "' (was '" << old << "')");
}

OFCondition DcmStoreSCP::writeFile(StoreData& data, E_TransferSyntax syntax) {
    const DcmConfiguration::Server::Advanced& advanced = m_configuration.server.advanced;
    const std::string temporary = receivedFile(data.associationId) + ".new";
    OFCondition result;
    offile_off_t size = 0;
    {
        DcmOutputFileStream stream{OFFilename(temporary.c_str())};
        result = stream.status();
        if (result.good()) {
            DcmWriteCache cache;
            data.fileFormat.transferInit();
            result = data.fileFormat.write(
                stream, syntax, advanced.encodingtype == 1 ? EET_UndefinedLength : EET_ExplicitLength, &cache,
                E_GrpLenEncoding(advanced.grouplengthencoding),
                advanced.datapadding ? EPD_withPadding : EPD_withoutPadding, Uint32(advanced.filepadding),
                Uint32(advanced.itempadding), 0, EWM_updateMeta);
            data.fileFormat.transferEnd();
            size = stream.tell();
        }
    }
    // The toolkit says nothing when its last bytes do not fit on the disc. It counts them before deflating;
    // such a file tells by its end whether it is complete.
    const bool deflated = DcmXfer(syntax).getStreamCompression() != ESC_none;
    const bool complete = result.good() && (deflated ? FileStructure::check(temporary).isSound()
                                                     : QFileInfo(fileName(temporary)).size() == size);
    if (complete && DurableFiles::flush(fileName(temporary)) &&
        DurableFiles::rename(fileName(temporary), fileName(data.fileName)))
        return EC_Normal;
    QFile::remove(fileName(temporary));
    return result.bad() ? result : notWritten();
}

OFCondition DcmStoreSCP::registerNewFile(StoreData& data, E_TransferSyntax syntax) {
    // Both wait for the disc; side by side they share one wait.
    std::future<bool> listed = std::async(
        std::launch::async,
        [folder = QFileInfo(fileName(data.fileName)).path()] { return DurableFiles::flush(folder); });
    const OFCondition result = registerFile(data, syntax);
    return listed.get() || result.bad() ? result : notWritten();
}

OFCondition DcmStoreSCP::registerFile(StoreData& data, E_TransferSyntax syntax) {
    if (!m_database) return EC_Normal;
    try {
        m_database->RegisterFile(data.fileFormat.getDataset(), data.fileName, DcmXfer(syntax).getXferID(),
                                 data.association->params->DULparams.callingAPTitle);
        return EC_Normal;
    } catch (const std::exception& error) {
        SCP_LOG(ERROR, data.associationId,
                "Failed to register instance '" << data.fileName << "' in database: " << error.what());
        return EC_InternalError;
    }
}
