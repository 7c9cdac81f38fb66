// The module itself: what it does once per process, and its exports.
#include <csignal>
#include <cstdlib>
#include <fstream>

#include "codec/Codecs.h"
#include "toolkit/Guarded.h"
#include "toolkit/Logging.h"
#include "toolkit/NewFile.h"
#include "toolkit/RawImageFile.h"
#include "toolkit/Request.h"
#include "toolkit/StructuredReports.h"
#include "toolkit/Texts.h"
#include "toolkit/UniqueIdentifiers.h"
#include "toolkit/tolvane_api.h"

// The header for callers declares the exports, and this line makes them visible.
#pragma GCC visibility push(default)

namespace {

// Runs while the module is loaded, before a caller can reach an export. A value of TCP_NODELAY
// that is already set stays. The two checks at the end only log, so the module loads even when
// they fail.
const bool isPrepared = [] {
    // Without TCP_NODELAY each object waits 40 ms for nothing. A program that loads this module in a thread
    // sets it before, since changing the environment while other threads read it can end the program.
    setenv("TCP_NODELAY", "1", 0);
    // Writing to a connection that the other side has closed raises SIGPIPE, which by default ends
    // the whole process. With the signal ignored the write returns an error instead.
    std::signal(SIGPIPE, SIG_IGN);
    Codecs::registerAll();
    if (!dcmDataDict.isDictionaryLoaded())
        OFLOG_ERROR(Logging::dicom(), "The DICOM data dictionary is missing");
    if (!CharacterSets("GB18030").toUtf8("\xCD\xF5"))
        OFLOG_ERROR(Logging::dicom(), "The conversion of character sets is missing");
    return true;
}();

std::u16string reportPage(const char16_t* file, const char16_t* cssFile, int readFlags, int renderFlags) {
    return CharacterSets::utf16(
        StructuredReports::toHtml(fromCaller(file), fromCaller(cssFile), readFlags, renderFlags));
}

}  // namespace

IDcmDataset* CreateDataset() {
    return create<Dataset>();
}
IDcmRawImageFile* CreateRawImageFile() {
    return create<RawImageFile>();
}

// Works in two calls. With a null output it only stores the needed length in len, counted in
// char16_t with the closing zero; the second call brings the buffer and its length. A page of 5000
// units needs 5001, so a buffer of 5000 is refused and len stays as it was. Each call renders the
// report anew.
bool ConvertSR2Html(const char16_t* inputDcmFile, char16_t* output, int* len, const char16_t* cssFile,
                    int readFlags, int renderFlags) {
    return guarded([&] {
        const std::u16string page = reportPage(inputDcmFile, cssFile, readFlags, renderFlags);
        const int needed = int(page.size()) + 1;
        if (page.empty() || !len || (output && *len < needed)) return false;
        if (output) std::copy_n(page.c_str(), needed, output);
        *len = needed;
        return true;
    });
}

bool ConvertSR2HtmlFile(const char16_t* inputDcmFile, const char16_t* outputHtmlFile, const char16_t* cssFile,
                        int readFlags, int renderFlags) {
    return guarded([&] {
        const std::string page =
            StructuredReports::toHtml(fromCaller(inputDcmFile), fromCaller(cssFile), readFlags, renderFlags);
        if (page.empty()) return false;
        NewFile file(fromCaller(outputHtmlFile));
        // The stream is a temporary that closes at the end of this statement, so the bytes are
        // written out before finish compares the size. A write that failed shows there as a wrong
        // size.
        std::ofstream(file.name(), std::ios::binary) << page;
        return file.finish(page.size());
    });
}

void ConfigureCallbackAppender(const char16_t* logName, TolvaneLogCallback callback,
                               const char16_t* pattern) {
    guarded([&] {
        Logging::sendTo(fromCaller(logName), callback, fromCaller(pattern));
        // After an exception guarded returns {}, which a void function could not do, so the work
        // returns a value that is not used.
        return true;
    });
}

void SetLogLevel(const char16_t* logName, std::uint32_t logLevel) {
    guarded([&] {
        Logging::setLevel(fromCaller(logName), logLevel);
        return true;
    });
}

const char16_t* GetLogNameDcmtk() {
    // Static, so that the pointer stays valid after the call.
    static const std::u16string name = CharacterSets::utf16(Logging::dcmtkName);
    return name.c_str();
}

const char16_t* GetLogNameDicom() {
    static const std::u16string name = CharacterSets::utf16(Logging::dicomName);
    return name.c_str();
}

bool GenerateUniqueIdentifier(const char16_t* suffix, char16_t* uid, int len) {
    return guarded([&] {
        const std::u16string made = CharacterSets::utf16(UniqueIdentifiers::make(fromCaller(suffix)));
        // The length includes the closing zero: a UID of 30 characters needs a len of at least 31.
        if (made.empty() || !uid || len < int(made.size()) + 1) return false;
        std::copy_n(made.c_str(), made.size() + 1, uid);
        return true;
    });
}

void SetUidRoot(const char16_t* root) {
    guarded([&] {
        UniqueIdentifiers::setRoot(fromCaller(root));
        return true;
    });
}

void SetUnnamedCharacterSet(const char16_t* term) {
    guarded([&] {
        CharacterSets::readUnnamedIn(fromCaller(term));
        return true;
    });
}

void CancelRequest(void* request) {
    Request::cancel(request);
}

const char16_t* GetRequestError(std::uint32_t* status) {
    return Request::lastError(status);
}

#pragma GCC visibility pop
