#pragma once

#include <QString>
#include <optional>

#include "platform/Module.h"

/// The data under which a dictation is filed. Murmel gets them as a JSON object with members of these names.
struct TDictateData {
    QString DictationName{}, InstitutionName{}, ReferringPhysician{}, Modality{}, StudyDescription{},
        StudyDate{}, StudyUID{}, AccessionNumber{}, PatientSex{}, PatientBirthdate{}, PatientName{},
        PatientID{};
};

QString DictateDataToJSON(const TDictateData& data);
/// Returns nothing when the text is no JSON object. Data that it lacks stay empty.
std::optional<TDictateData> JSONToDictateData(const QString& text);

/// Murmel's answer to a study: the problem, if there was one. It is sent as a JSON object.
struct TDictateAnswer {
    enum Problem {
        None,
        Unreadable,  ///< the study's data cannot be read
        NoLibrary,
        NotRunning,  ///< the dictation program does not run
        Refused,     ///< the dictation program has opened no new dictation
        Incomplete   ///< a new dictation is open, but without all of the study's data
    };
    Problem problem = None;
    QString detail{};  ///< the system's error message
    QString open{};    ///< name of the open dictation, which records what is spoken
};
QString DictateAnswerToJSON(const TDictateAnswer& answer);
std::optional<TDictateAnswer> JSONToDictateAnswer(const QString& text);

/// The library of the dictation program, which comes from another maker. The machine setting "libPath" names
/// it; without this setting it is the module Fennick. A name without a path is searched for among the suite's
/// modules.
class TDictationModule {
public:
    TDictationModule();

    static bool IsVoiceInstalled();
    /// Whether the library has every function that is needed.
    bool LoadedCorrectly() const { return FLoadedCorrectly; }
    QString ErrorString() const { return m_library.errorString(); }
    /// Opens a new dictation for this study.
    TDictateAnswer::Problem Dictate(const TDictateData& data) const;

private:
    using Check = bool (*)(char16_t* file, int size);
    using TakeTwo = bool (*)(const char16_t*, const char16_t*);
    using TakeThree = bool (*)(const char16_t*, const char16_t*, const char16_t*);

    Module m_library;
    Check FCheckNCHDictation = nullptr;
    TakeTwo FActivateNCHDictation = nullptr, FNewDictate = nullptr;
    TakeThree FSetDictateData = nullptr;
    bool FLoadedCorrectly = false;
};
