#include "dicom/PixelAccess.h"

#include <QTemporaryFile>

#include "core/Error.h"
#include "core/Logger.h"
#include "dicom/HeaderWriter.h"
#include "platform/Folders.h"

IDcmDataset* PixelAccess::Dataset(const TdcmHdrObj& header) {
    if (!m_dataset) m_dataset = NewDataset();
    const QString file = header.FileName();
    if (!m_dataset || file == m_file) return m_dataset.get();
    m_file = file;
    const bool isLoaded = m_dataset->LoadFile(file.toStdU16String().c_str());
    const QString reason = isLoaded ? QString() : QString::fromUtf16(m_dataset->GetLastError());
    const bool lacksPixels = header.HasWholePixelSequence() && !m_dataset->TagExists(0x7FE0, 0x0010, false);
    if (lacksPixels && LoadRepaired(header)) return m_dataset.get();
    if (!isLoaded) TLogger::getInstance()->LogError("ReadDCMHeader: " + reason);
    return m_dataset.get();
}

// Some programs write compressed pixels behind implicit elements, against their transfer syntax. The toolkit
// gets lost in such a file; it takes a copy whose elements are written anew, around the same compressed
// pixels.
bool PixelAccess::LoadRepaired(const TdcmHdrObj& header) {
    TdcmHdrObj whole;
    whole.SetReadPixelData(true);
    whole.SetFileName(header.FileName());
    QTemporaryFile copy(Folders::temp() + "XXXXXX.dcm");
    try {
        if (!copy.open() || copy.write(HeaderWriter::Write(whole, {true, true, true})) < 0 || !copy.flush())
            return false;
    } catch (const Error&) {
        return false;
    }
    return m_dataset->LoadFile(copy.fileName().toStdU16String().c_str()) &&
           m_dataset->LoadAllDataIntoMemory();
}

void PixelAccess::Close() {
    m_dataset.reset();
    m_file.clear();
    m_colorModel.clear();
}
