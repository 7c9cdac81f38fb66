/*
 * Forwards opening and checking of PDF documents to two functions that are resolved from
 * pdfreader.dll at the first call of either. The attempt is made once, even when threads arrive
 * together. After a failure, Open gives null and Check calls every document Damaged until the
 * program ends.
 */
#include "pdf/PdfFile.h"

#include "core/Logger.h"
#include "pdf/pdfreader_api.h"
#include "platform/Module.h"

namespace {

struct Reader {
    decltype(&::OpenPdf) open = nullptr;
    decltype(&::CheckPdf) check = nullptr;

    Reader() {
        Module module("pdfreader.dll");
        if (!module.load()) {
            TLogger::getInstance()->LogError("PDF documents cannot be shown: " + module.errorString());
            return;
        }
        open = module.resolve<decltype(open)>("OpenPdf");
        check = module.resolve<decltype(check)>("CheckPdf");
    }
};

const Reader& reader() {
    static const Reader loaded;
    return loaded;
}

}  // namespace

std::shared_ptr<const PdfFile> PdfFile::Open(const QByteArray& content) {
    return std::shared_ptr<const PdfFile>(reader().open ? reader().open(content) : nullptr);
}

PdfFile::State PdfFile::Check(const QByteArray& content) {
    return reader().check ? reader().check(content) : State::Damaged;
}
