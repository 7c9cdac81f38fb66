#include "Commands.h"
#include "Node.h"
#include "core/Error.h"

namespace {

// The values by which studies can be searched, and which are printed for each study found.
constexpr std::pair<const char*, QString TStudyInfo::*> keys[] = {
    {"PatientName", &TStudyInfo::PatientName},
    {"PatientID", &TStudyInfo::PatientID},
    {"PatientBirthDate", &TStudyInfo::PatientBD},
    {"PatientSex", &TStudyInfo::PatientSex},
    {"StudyDate", &TStudyInfo::StudyDate},
    {"AccessionNumber", &TStudyInfo::AccessionNumber},
    {"ReferringPhysicianName", &TStudyInfo::PhysiciansName},
    {"InstitutionName", &TStudyInfo::InstitutionName},
    {"StudyDescription", &TStudyInfo::StudyDescription},
    {"ModalitiesInStudy", &TStudyInfo::Modalities},
    {"StudyInstanceUID", &TStudyInfo::StudyInstanceUID},
};

QString TStudyInfo::*fieldOf(const QString& name) {
    for (const auto& [key, field] : keys)
        if (name == key) return field;
    throw Error("Studies are not searched by " + name);
}

}  // namespace

int runFind(const QStringList& arguments) {
    QStringList args = arguments;
    const auto client = takeNode(args);
    if (args.isEmpty()) args = {"PatientName=", "PatientID=", "StudyDate=", "StudyInstanceUID="};
    TStudyInfo filter;
    QStringList names;
    for (const QString& arg : args) {
        names << arg.section('=', 0, 0);
        filter.*fieldOf(names.last()) = arg.section('=', 1);
    }
    client->FilterModality = filter.Modalities;

    client->OnRows = [&](const TArrStudyInfo& rows) {
        for (const TStudyInfo& row : rows) {
            QStringList line;
            for (const QString& name : names) line << name + '=' + row.*fieldOf(name);
            print(line.join('\t'));
        }
    };
    TArrStudyInfo rows;
    if (!client->FindSCUStudy(filter, rows)) failRequest(*client);
    return 0;
}
