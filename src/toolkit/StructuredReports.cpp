/*
 * Turns a structured report file into an HTML page: the file is loaded, its dataset converted to
 * UTF-8, parsed as a report and rendered into a string. Each step runs only when the one before
 * succeeded, and a failure at any of them ends in one logged line and an empty string.
 */
#include "toolkit/StructuredReports.h"

#include <dcmtk/config/osconfig.h>
#include <dcmtk/dcmsr/dsrdoc.h>

#include <sstream>

#include "codec/Codecs.h"
#include "toolkit/Dataset.h"
#include "toolkit/Logging.h"

std::string StructuredReports::toHtml(const std::string& file, const std::string& cssFile, int readFlags,
                                      int renderFlags) {
    const auto refuse = [&](const std::string& reason) {
        OFLOG_ERROR(Logging::dicom(), "Report " << file << " cannot be shown: " << reason);
        return std::string();
    };
    DcmFileFormat object;
    OFCondition result = Codecs::loadFile(object, file);
    if (result.bad()) return refuse(result.text());
    // The dataset leaves the file object here and belongs to texts, which must outlive read().
    Dataset texts(std::unique_ptr<DcmDataset>(object.getAndRemoveDataset()));
    if (!texts.ConvertToUtf8()) return refuse("its texts do not fit their character set");
    DSRDocument document;
    result = document.read(texts.content(), std::size_t(readFlags));
    std::ostringstream page;
    if (result.good())
        result =
            document.renderHTML(page, std::size_t(renderFlags), cssFile.empty() ? nullptr : cssFile.c_str());
    return result.good() ? page.str() : refuse(result.text());
}
