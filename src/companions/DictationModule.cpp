/*
 * Converts studies and Murmel's answers to and from JSON, and passes a study to the dictation
 * program through functions of its library. The library is found and loaded at run time, so the
 * suite also runs without it. The table of fields drives both the JSON and the calls to the
 * library. The constructor looks up the functions, and Dictate then calls them in a fixed order
 * and turns the outcome into a problem code.
 */
#include "companions/DictationModule.h"

#include <QJsonDocument>
#include <QJsonObject>
#include <QRegularExpression>
#include <array>

#include "core/Texts.h"
#include "platform/MachineSettings.h"

namespace {

constexpr int fileNameSize = 520;

// Ties a name to a member of TDictateData. The name is both the key in the JSON and the field's
// name for the library, so changing it affects both.
struct Field {
    const char* name;
    QString TDictateData::*value;
};
// Kept apart from the other fields because the library gets it when the dictation is created, not
// through FSetDictateData.
constexpr Field nameField = {"DictationName", &TDictateData::DictationName};
// The fields of a dictation, in the order in which the program gets them.
constexpr Field fields[] = {{"InstitutionName", &TDictateData::InstitutionName},
                            {"ReferringPhysician", &TDictateData::ReferringPhysician},
                            {"Modality", &TDictateData::Modality},
                            {"StudyDescription", &TDictateData::StudyDescription},
                            {"StudyDate", &TDictateData::StudyDate},
                            {"StudyUID", &TDictateData::StudyUID},
                            {"AccessionNumber", &TDictateData::AccessionNumber},
                            {"PatientSex", &TDictateData::PatientSex},
                            {"PatientBirthdate", &TDictateData::PatientBirthdate},
                            {"PatientName", &TDictateData::PatientName},
                            {"PatientID", &TDictateData::PatientID}};

// A path in the machine's settings comes first; otherwise Fennick.dll is asked for it. The text is
// copied into the QString while that module still exists. The result is empty when neither knows a
// path.
QString libraryName() {
    const QString named = MachineSettings::value("SOFTWARE\\Veltmark\\Murmel", "libPath");
    if (!named.isEmpty()) return named;
    Module fennick("Fennick.dll");
    const auto path = fennick.load() ? fennick.resolve<const char16_t* (*)()>("GetNCHDllPath") : nullptr;
    return path ? QString::fromUtf16(path()) : QString();
}

// Replaces characters that no file name can have, since the dictation program makes a file of this name.
QString validDictationName(QString name) {
    // Each forbidden character becomes an underscore: "CT: head/neck" turns into "CT_ head_neck".
    static const QRegularExpression forbidden(R"(["*/:<>?\\|])");
    return name.replace(forbidden, "_");
}

// Finds a function of the dictation program's library. Libraries built for Windows add the size of the
// arguments to the names of their functions.
template <class F>
F resolve(const Module& library, const char* name, const char* plainName) {
    // In "_newDictate@8" the 8 stands for two arguments of 4 bytes each. The plain name is tried
    // only when the decorated one is absent.
    const F decorated = library.resolve<F>(name);
    return decorated ? decorated : library.resolve<F>(plainName);
}

}  // namespace

QString DictateDataToJSON(const TDictateData& data) {
    QJsonObject json{{nameField.name, data.*nameField.value}};
    for (const Field& field : fields) json.insert(QLatin1String(field.name), data.*field.value);
    return QString::fromUtf8(QJsonDocument(json).toJson(QJsonDocument::Compact));
}

// Gives nothing when the text is no JSON object. A key that is absent or holds no text leaves its
// field empty and does not fail the whole study.
std::optional<TDictateData> JSONToDictateData(const QString& text) {
    const QJsonDocument json = QJsonDocument::fromJson(text.toUtf8());
    if (!json.isObject()) return {};
    TDictateData data;
    data.*nameField.value = json[QLatin1String(nameField.name)].toString();
    for (const Field& field : fields) data.*field.value = json[QLatin1String(field.name)].toString();
    return data;
}

QString DictateAnswerToJSON(const TDictateAnswer& answer) {
    // The problem travels as a number, so both programs must number the values of
    // TDictateAnswer::Problem alike.
    const QJsonObject json{{"problem", answer.problem}, {"detail", answer.detail}, {"open", answer.open}};
    return QString::fromUtf8(QJsonDocument(json).toJson(QJsonDocument::Compact));
}

std::optional<TDictateAnswer> JSONToDictateAnswer(const QString& text) {
    const QJsonDocument json = QJsonDocument::fromJson(text.toUtf8());
    if (!json.isObject()) return {};
    return TDictateAnswer{TDictateAnswer::Problem(json["problem"].toInt()), json["detail"].toString(),
                          json["open"].toString()};
}

TDictationModule::TDictationModule() : m_library(libraryName()) {
    if (!m_library.load()) return;
    FCheckNCHDictation = resolve<Check>(m_library, "_checkNCHDictation@8", "checkNCHDictation");
    FActivateNCHDictation = resolve<TakeTwo>(m_library, "_activateNCHDictation@8", "activateNCHDictation");
    FNewDictate = resolve<TakeTwo>(m_library, "_newDictate@8", "newDictate");
    FSetDictateData = resolve<TakeThree>(m_library, "_setDictateData@12", "setDictateData");
    // All four functions are needed; if one is missing, Dictate answers NoLibrary and calls none
    // of them.
    FLoadedCorrectly = FCheckNCHDictation && FActivateNCHDictation && FNewDictate && FSetDictateData;
}

bool TDictationModule::IsVoiceInstalled() {
    return !Module::find(libraryName()).isEmpty();
}

// The order matters: the check fills in the program that is to be activated, and the new dictation
// must exist before its fields are set.
TDictateAnswer::Problem TDictationModule::Dictate(const TDictateData& data) const {
    if (!FLoadedCorrectly) return TDictateAnswer::NoLibrary;
    // Large enough even when the library takes the size for a number of characters, not of bytes.
    std::array<char16_t, fileNameSize + 1> program{};
    // The size given is one less than the array's, so a zero still ends the text if the library
    // fills all 520 characters.
    if (!FCheckNCHDictation(program.data(), fileNameSize)) return TDictateAnswer::NotRunning;
    FActivateNCHDictation(program.data(), u"");
    // Without a new dictation the fields would be written into the last one.
    if (!FNewDictate(Utf16(validDictationName(data.DictationName)), u"")) return TDictateAnswer::Refused;
    bool isComplete = true;
    // The &= does not stop at a failure: the remaining fields are still sent, and the answer is
    // then Incomplete.
    for (const Field& field : fields)
        isComplete &= FSetDictateData(Utf16(QString(field.name)), Utf16(data.*field.value), u"");
    return isComplete ? TDictateAnswer::None : TDictateAnswer::Incomplete;
}
