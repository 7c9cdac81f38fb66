/*
 * Loads the module under test from the folder Library beside the test program and looks up its
 * exports by name. This happens once, on the first call of Toolkit::get(), and a library or export
 * that is not found throws there. The helpers below build on it and turn failed calls on datasets
 * into exceptions, so tests need not check each step.
 */
#include "Toolkit.h"

#include <QCoreApplication>
#include <QLibrary>
#include <stdexcept>

namespace {

// The type of the field decides the cast, so a pointer always gets the signature that the header
// of the module declares.
template <typename Function>
void bind(QLibrary& library, const char* name, Function& function) {
    function = reinterpret_cast<Function>(library.resolve(name));
    if (!function) throw std::runtime_error(std::string("no export ") + name);
}

}  // namespace

// Uses one name for both the export and the field, so the two must be spelled alike. It needs
// local variables called library and toolkit.
#define BIND(name) bind(library, #name, toolkit.name)

const Toolkit& Toolkit::get() {
    // Initialized once, even with several threads. If the function throws, the next call tries
    // again.
    static const Toolkit bound = [] {
        QLibrary library(QCoreApplication::applicationDirPath() + "/Library/libtolvane.so");
        // Must be set before load(). It keeps the library in memory, so the bound pointers stay
        // valid after this local object is gone.
        library.setLoadHints(QLibrary::PreventUnloadHint);
        if (!library.load()) throw std::runtime_error(library.errorString().toStdString());
        Toolkit toolkit;
        BIND(CreateDataset);
        BIND(CreateRawImageFile);
        BIND(CreateEchoScu);
        BIND(CreateStoreScu);
        BIND(CreateFindScu);
        BIND(CreateMoveScu);
        BIND(CreatePrintScu);
        BIND(ConvertSR2Html);
        BIND(ConvertSR2HtmlFile);
        BIND(ConfigureCallbackAppender);
        BIND(SetLogLevel);
        BIND(GetLogNameDcmtk);
        BIND(GetLogNameDicom);
        BIND(GenerateUniqueIdentifier);
        BIND(SetUidRoot);
        BIND(SetUnnamedCharacterSet);
        BIND(CancelRequest);
        BIND(GetRequestError);
        return toolkit;
    }();
    return bound;
}

Owned<IDcmDataset> newDataset() {
    return Owned<IDcmDataset>(Toolkit::get().CreateDataset());
}

// Never returns an empty pointer: a file that cannot be read throws with the error text of the
// dataset.
Owned<IDcmDataset> load(const QString& file) {
    Owned<IDcmDataset> dataset = newDataset();
    if (!dataset->LoadFile(utf16(file)))
        throw std::runtime_error(QString::fromUtf16(dataset->GetLastError()).toStdString());
    return dataset;
}

// The text is copied into the QString, so it does not depend on the dataset afterwards.
QString textOf(IDcmDataset& dataset, std::uint16_t group, std::uint16_t element) {
    const char16_t* value = nullptr;
    return dataset.FindAndGetString(group, element, value, false) ? QString::fromUtf16(value) : "(absent)";
}

void put(IDcmDataset& dataset, std::uint16_t group, std::uint16_t element, const QString& value) {
    if (!dataset.PutAndInsertString(group, element, utf16(value), u"", true))
        throw std::runtime_error("cannot put " + value.toStdString());
}

QString requestError() {
    return QString::fromUtf16(Toolkit::get().GetRequestError(nullptr));
}
