#pragma once

#include <QString>
#include <atomic>
#include <memory>
#include <mutex>

#include "core/Singleton.h"
#include "toolkit/tolvane_api.h"

/// Deletes a toolkit object by its own Free(): std::unique_ptr<IDcmDataset, ToolkitDeleter>.
struct ToolkitDeleter {
    template <class T>
    void operator()(T* object) const {
        object->Free();
    }
};
using DatasetPtr = std::unique_ptr<IDcmDataset, ToolkitDeleter>;

/// The only access to the toolkit module. Without the module every factory gives null and everything else
/// false or nothing; the next GetInstance tries again to load it. Any thread may call.
class TDICOM : public TSingleton {
public:
    /// Loads "tolvane.dll" on first use, from `dllpath` or else like every module (platform/Module.h).
    static TDICOM* GetInstance(const QString& dllpath = {},
                               const QString& dllname = QStringLiteral("tolvane.dll"));

    /// Tells the module in which character set to read datasets that name none. Call the function of the same
    /// name in EncodedTexts.h instead, which also tells the rest of the program.
    static void ReadUnnamedTextsIn(const QString& characterSet);

    /// Each new object has to be deleted by its Free().
    IDcmDataset* CreateDataset() const;
    IDcmRawImageFile* CreateRawImageFile() const;
    IDcmEchoScu* CreateEchoScu() const;
    IDcmStoreScu* CreateStoreScu() const;
    IDcmFindScu* CreateFindScu() const;
    IDcmMoveScu* CreateMoveScu() const;
    IDcmPrintScu* CreatePrintScu() const;

    /// Writes the report as an HTML page; false when it cannot be read. The flags are the toolkit's.
    bool ConvertSR2HtmlFile(const QString& inputDcmFile, const QString& outputHtmlFile,
                            const QString& cssFile, int readFlags, int renderFlags) const;

    void ConfigureCallbackAppender(const char16_t* logname, TolvaneLogCallback callback,
                                   const char16_t* pattern) const;
    void SetLogLevel(const char16_t* logname, quint32 loglevel) const;
    const char16_t* GetLogNameDcmtk() const;
    const char16_t* GetLogNameDicom() const;

    /// A new UID that ends in suffix; empty without the module.
    QString GenerateUniqueIdentifier(const QString& suffix) const;

    /// Ends the request that runs on this object in another thread.
    void CancelRequest(void* request) const;
    /// Why this thread's last request failed, in words; status becomes the peer's DIMSE status or 0.
    QString GetRequestError(quint32* status = nullptr) const;

    static QString LogLevelToStr(quint32 level);

private:
    friend class TSingleton;
    class Library;
    TDICOM();
    ~TDICOM() override;

    void Load(const QString& path);
    void TellUnnamedSet() const;
    template <class Function>
    Function Export(const char* name) const;
    template <class Object>
    Object* Create(const char* name) const;

    std::mutex m_loading;
    std::atomic<bool> m_isLoaded = false;
    std::unique_ptr<Library> m_library;  ///< set once, before m_isLoaded
};

/// A dataset that frees itself; null without the toolkit.
DatasetPtr NewDataset();

/// Runs a query. Throws Error when the port is no number.
bool ExecuteFindScu(IDcmFindScu& finder, const QString& callingAE, const QString& calledAE,
                    const QString& peerHost, const QString& port);
/// What a DIMSE status of a query or retrieve means; empty for success and for unknown numbers.
QString DimseStatusToStr(quint16 status);
