/*
 * Loads the DLL at the first lookup and fills one constant pointer per listed function while the
 * object is being constructed. An object that exists therefore has these pointers set, and callers
 * need no null check before a call. A failed lookup ends the construction with an Error.
 */
#pragma once

#include "burning/embrix_api.h"
#include "core/Error.h"
#include "platform/Module.h"

/// The functions of the module Embrix that the viewer calls. The constructor finds them, and throws Error
/// when the module or a function is missing.
class TBurningLibrary {
    // Stays the first member: members are initialised in the order of their declaration, and the
    // pointers below need it in Find().
    Module m_module{"Embrix.dll"};

    template <class Function>
    Function* Find(const char* name) {
        if (!m_module.isLoaded() && !m_module.load()) throw Error(m_module.errorString());
        if (auto* function = m_module.resolve<Function*>(name)) return function;
        throw Error(m_module.fileName() + ": " + name);
    }

public:
// EMBRIX_FUNCTION(burn) declares the member "burn", typed after embrix::burn and looked up as
// "burn", so one word keeps the three in step.
#define EMBRIX_FUNCTION(name) decltype(embrix::name)* const name = Find<decltype(embrix::name)>(#name)
    EMBRIX_FUNCTION(setLogCallback);
    EMBRIX_FUNCTION(errorMessage);
    EMBRIX_FUNCTION(error_destruct);
    EMBRIX_FUNCTION(freeString);
    EMBRIX_FUNCTION(master_construct);
    EMBRIX_FUNCTION(master_destruct);
    EMBRIX_FUNCTION(is_supported_environment);
    EMBRIX_FUNCTION(getRecorderCount);
    EMBRIX_FUNCTION(recorder_construct_fromIndex);
    EMBRIX_FUNCTION(recorder_construct_fromDriveLetter);
    EMBRIX_FUNCTION(recorder_destruct);
    EMBRIX_FUNCTION(canWrite);
    EMBRIX_FUNCTION(getDriveLetter);
    EMBRIX_FUNCTION(hasMedium);
    EMBRIX_FUNCTION(medium_construct);
    EMBRIX_FUNCTION(medium_destruct);
    EMBRIX_FUNCTION(mediumIsBlank);
    EMBRIX_FUNCTION(mediaTypeName);
    EMBRIX_FUNCTION(totalSectors);
    EMBRIX_FUNCTION(freeSectors);
    EMBRIX_FUNCTION(burnData_construct);
    EMBRIX_FUNCTION(burnData_destruct);
    EMBRIX_FUNCTION(burnOptions_construct);
    EMBRIX_FUNCTION(burnOption_destruct);
    EMBRIX_FUNCTION(addFileSystem);
    EMBRIX_FUNCTION(setBurnVerification);
    EMBRIX_FUNCTION(writer_construct);
    EMBRIX_FUNCTION(writer_destruct);
    EMBRIX_FUNCTION(burn);
#undef EMBRIX_FUNCTION
};
