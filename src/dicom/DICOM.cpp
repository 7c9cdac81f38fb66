/*
 * Loads the toolkit module once for the whole program and passes calls on to the functions it
 * exports. GetInstance loads on demand; the wrappers then look up their function by name through
 * Export, and a null pointer from there becomes a null, false or empty result. Two locks are in
 * play: m_loading keeps two threads from loading at once, and choosing guards the character set
 * for unnamed texts, which can be chosen before or after loading. The free functions at the end
 * create datasets, run queries and put status numbers into words.
 */
#include "dicom/DICOM.h"

#include "core/Error.h"
#include "core/Logger.h"
#include "core/Texts.h"
#include "dicom/MetaInformation.h"
#include "platform/Module.h"

namespace {

QString fromToolkit(const char16_t* text) {
    return text ? QString::fromUtf16(text) : QString();
}

// Held while unnamedSet changes and while the module is told of it, so that the module ends up
// with the latest choice.
std::mutex choosing;
QString unnamedSet;  // the character set for texts that name none, also before the module is loaded

}  // namespace

class TDICOM::Library : public Module {
public:
    using Module::Module;
};

// Constructor and destructor are defined here, where Library is complete, because m_library cannot
// destroy an incomplete type.
TDICOM::TDICOM() = default;
TDICOM::~TDICOM() = default;

// The two parts are joined as they stand, so a dllpath that is not empty has to end with a
// separator. After a successful load the arguments no longer matter, since Load returns at once.
TDICOM* TDICOM::GetInstance(const QString& dllpath, const QString& dllname) {
    TDICOM* instance = TSingleton::Of<TDICOM>();
    instance->Load(dllpath + dllname);
    return instance;
}

void TDICOM::Load(const QString& path) {
    // Once the module is loaded, calls end here without a lock. The second test below catches a
    // thread that waited for the lock while another one loaded.
    if (m_isLoaded) return;
    const std::lock_guard lock(m_loading);
    if (m_isLoaded) return;
    auto library = std::make_unique<Library>(path);
    TLogger* logger = TLogger::getInstance();
    logger->Log(LOG_DEBUG, "TOLVANEDLL - Loading library (" + path + ")");
    if (!library->load()) {
        logger->LogError("TOLVANEDLL - Failed loading library (" + path +
                         "), Error: " + library->errorString());
        return;
    }
    // The UID root is set before m_isLoaded lets other threads in, so none of them can ask for a
    // UID before the module knows the root.
    if (const auto setRoot = library->resolve<decltype(&::SetUidRoot)>("SetUidRoot"))
        setRoot(Utf16(UidRoot()));
    // Export reads m_library without a lock as soon as it sees m_isLoaded, so the pointer has to
    // be in place before the flag.
    m_library = std::move(library);
    m_isLoaded = true;
    // This has to follow m_isLoaded, because Export gives null before. A choice made meanwhile is
    // not lost: either it is already in unnamedSet, or ReadUnnamedTextsIn finds the module loaded
    // and tells it.
    const std::lock_guard choice(choosing);
    TellUnnamedSet();
}

// The caller has to hold choosing, because unnamedSet is read here.
void TDICOM::TellUnnamedSet() const {
    if (const auto choose = Export<decltype(&::SetUnnamedCharacterSet)>("SetUnnamedCharacterSet"))
        choose(Utf16(unnamedSet));
}

void TDICOM::ReadUnnamedTextsIn(const QString& characterSet) {
    const std::lock_guard choice(choosing);
    unnamedSet = characterSet;
    // Of is used and not GetInstance, which could start a load: Load locks choosing, and this
    // thread already holds it. Without the module nothing happens here, and Load passes the choice
    // on later.
    TSingleton::Of<TDICOM>()->TellUnnamedSet();
}

// Function has to be the exact pointer type of the export. The lookup goes by name alone, so a
// wrong type would show only when the function is called.
template <class Function>
Function TDICOM::Export(const char* name) const {
    return m_isLoaded ? m_library->resolve<Function>(name) : nullptr;
}

template <class Object>
Object* TDICOM::Create(const char* name) const {
    const auto create = Export<Object* (*)()>(name);
    return create ? create() : nullptr;
}

IDcmDataset* TDICOM::CreateDataset() const {
    return Create<IDcmDataset>("CreateDataset");
}
IDcmRawImageFile* TDICOM::CreateRawImageFile() const {
    return Create<IDcmRawImageFile>("CreateRawImageFile");
}
IDcmEchoScu* TDICOM::CreateEchoScu() const {
    return Create<IDcmEchoScu>("CreateEchoScu");
}
IDcmStoreScu* TDICOM::CreateStoreScu() const {
    return Create<IDcmStoreScu>("CreateStoreScu");
}
IDcmFindScu* TDICOM::CreateFindScu() const {
    return Create<IDcmFindScu>("CreateFindScu");
}
IDcmMoveScu* TDICOM::CreateMoveScu() const {
    return Create<IDcmMoveScu>("CreateMoveScu");
}
IDcmPrintScu* TDICOM::CreatePrintScu() const {
    return Create<IDcmPrintScu>("CreatePrintScu");
}

bool TDICOM::ConvertSR2HtmlFile(const QString& inputDcmFile, const QString& outputHtmlFile,
                                const QString& cssFile, int readFlags, int renderFlags) const {
    const auto convert = Export<decltype(&::ConvertSR2HtmlFile)>("ConvertSR2HtmlFile");
    // An empty cssFile goes to the toolkit as null, not as an empty path.
    return convert && convert(Utf16(inputDcmFile), Utf16(outputHtmlFile),
                              cssFile.isEmpty() ? nullptr : Utf16(cssFile), readFlags, renderFlags);
}

void TDICOM::ConfigureCallbackAppender(const char16_t* logname, TolvaneLogCallback callback,
                                       const char16_t* pattern) const {
    if (const auto configure = Export<decltype(&::ConfigureCallbackAppender)>("ConfigureCallbackAppender"))
        configure(logname, callback, pattern);
}

void TDICOM::SetLogLevel(const char16_t* logname, quint32 loglevel) const {
    if (const auto set = Export<decltype(&::SetLogLevel)>("SetLogLevel")) set(logname, loglevel);
}

const char16_t* TDICOM::GetLogNameDcmtk() const {
    const auto get = Export<decltype(&::GetLogNameDcmtk)>("GetLogNameDcmtk");
    return get ? get() : nullptr;
}

const char16_t* TDICOM::GetLogNameDicom() const {
    const auto get = Export<decltype(&::GetLogNameDicom)>("GetLogNameDicom");
    return get ? get() : nullptr;
}

QString TDICOM::GenerateUniqueIdentifier(const QString& suffix) const {
    constexpr int length = 65;  // 64 characters and the terminator
    char16_t uid[length] = {};
    const auto generate = Export<decltype(&::GenerateUniqueIdentifier)>("GenerateUniqueIdentifier");
    return generate && generate(Utf16(suffix), uid, length) ? QString::fromUtf16(uid) : QString();
}

void TDICOM::CancelRequest(void* request) const {
    if (const auto cancel = Export<decltype(&::CancelRequest)>("CancelRequest")) cancel(request);
}

QString TDICOM::GetRequestError(quint32* status) const {
    quint32 dimseStatus = 0;
    const auto get = Export<decltype(&::GetRequestError)>("GetRequestError");
    const QString text = get ? fromToolkit(get(&dimseStatus)) : QString();
    // Written in every case, so that without the module the caller gets 0 and not a leftover
    // value.
    if (status) *status = dimseStatus;
    return text;
}

// Levels are multiples of 10000 that serve as an index: 20000 gives names[2], "INFO". 25000 is no
// multiple and 70000 lies behind the last name, so both give "UNKNOWN".
QString TDICOM::LogLevelToStr(quint32 level) {
    static constexpr const char* names[] = {"TRACE", "DEBUG", "INFO", "WARN", "ERROR", "FATAL", "Off"};
    return level % 10000 == 0 && level / 10000 < std::size(names) ? names[level / 10000] : "UNKNOWN";
}

DatasetPtr NewDataset() {
    // A unique_ptr does not call its deleter on null, so Free() is not called when the factory
    // gave nothing.
    return DatasetPtr(TDICOM::GetInstance()->CreateDataset());
}

bool ExecuteFindScu(IDcmFindScu& finder, const QString& callingAE, const QString& calledAE,
                    const QString& peerHost, const QString& port) {
    bool isNumber = false;
    // Blanks around the number are allowed: " 104 " gives 104. An empty text is no number and
    // throws.
    const int number = port.trimmed().toInt(&isNumber);
    if (!isNumber) throw Error(QStringLiteral("\"%1\" is no port number").arg(port));
    return finder.Find(Utf16(callingAE), Utf16(calledAE), Utf16(peerHost), quint16(number));
}

// The whole number has to match, so success, 0x0000, and the pending status 0xFF00 both give an
// empty text.
QString DimseStatusToStr(quint16 status) {
    switch (status) {
        case 0xA701:
            return QStringLiteral("Refused: Out of resources (Number of matches).");
        case 0xA702:
            return QStringLiteral("Refused: Out of resources (Sub operations).");
        case 0xA800:
            return QStringLiteral("Failed: SOP Class not supported.");
        case 0xA801:
            return QStringLiteral("Failed: Move Destination unknown.");
        case 0xA900:
            return QStringLiteral("Failed: Identifier does not match SOP Class.");
        case 0xB000:
            return QStringLiteral("Warning: Sub operations complete. One or more failures.");
        case 0xC000:
            return QStringLiteral("Failed: Unable to process.");
        case 0xFE00:
            return QStringLiteral("Cancel: Sub operations terminated due to cancel indication.");
        default:
            return {};
    }
}
