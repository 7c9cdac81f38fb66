/*
 * Declares the access of the tests to the module: a table of its functions, a smart pointer for
 * its objects and small helpers that take Qt strings. Tests create objects through the table and
 * hold them as Owned, which releases them at the end of their scope.
 */
#pragma once

#include <QString>
#include <memory>

#include "toolkit/tolvane_api.h"

/// The module as its callers see it: loaded at run time, its exports bound by name.
struct Toolkit {
    // decltype only reads the declared type, so the tests need not be linked with the module. A
    // new field also needs its BIND line in Toolkit::get().
    decltype(&::CreateDataset) CreateDataset;
    decltype(&::CreateRawImageFile) CreateRawImageFile;
    decltype(&::CreateEchoScu) CreateEchoScu;
    decltype(&::CreateStoreScu) CreateStoreScu;
    decltype(&::CreateFindScu) CreateFindScu;
    decltype(&::CreateMoveScu) CreateMoveScu;
    decltype(&::CreatePrintScu) CreatePrintScu;
    decltype(&::ConvertSR2Html) ConvertSR2Html;
    decltype(&::ConvertSR2HtmlFile) ConvertSR2HtmlFile;
    decltype(&::ConfigureCallbackAppender) ConfigureCallbackAppender;
    decltype(&::SetLogLevel) SetLogLevel;
    decltype(&::GetLogNameDcmtk) GetLogNameDcmtk;
    decltype(&::GetLogNameDicom) GetLogNameDicom;
    decltype(&::GenerateUniqueIdentifier) GenerateUniqueIdentifier;
    decltype(&::SetUidRoot) SetUidRoot;
    decltype(&::SetUnnamedCharacterSet) SetUnnamedCharacterSet;
    decltype(&::CancelRequest) CancelRequest;
    decltype(&::GetRequestError) GetRequestError;

    static const Toolkit& get();
};

// Releases objects through their own Free() and not with delete, so the module that made them also
// destroys them.
struct FreeObject {
    template <typename Object>
    void operator()(Object* object) const {
        object->Free();
    }
};
template <typename Object>
using Owned = std::unique_ptr<Object, FreeObject>;

// Copies nothing: the pointer is valid only while the string lives unchanged. A temporary lasts
// until the end of the full expression, which is enough for an argument of a call.
inline const char16_t* utf16(const QString& text) {
    return reinterpret_cast<const char16_t*>(text.utf16());
}

Owned<IDcmDataset> newDataset();
Owned<IDcmDataset> load(const QString& file);
/// The element's text; "(absent)" when there is no such element.
QString textOf(IDcmDataset& dataset, std::uint16_t group, std::uint16_t element);
void put(IDcmDataset& dataset, std::uint16_t group, std::uint16_t element, const QString& value);
/// Why this thread's last request failed.
QString requestError();
