/*
 * Checks how patients are told apart. ComparedWith sets an image against the opened patient, and
 * IsSamePatient compares two rows of studies. Both weigh name, number and birth date together,
 * since each of them can be missing, written differently or given twice; a missing fact speaks
 * neither for nor against.
 */
#include <gtest/gtest.h>

#include "database/StudyInfo.h"
#include "picture/PatientMix.h"

TEST(PatientMix, EmergenciesOfOneNameAreToldApartByTheirNumbers) {
    TPatientMixInfo opened;
    opened.StudyInstanceUID = "1.2.3";
    opened.PatientName = "Unknown, Male";
    opened.PatientSex = "M";
    DICOMdata image;
    image.PatientName = "Unknown^Male";
    image.Sex = "M";
    // A number that differs counts while no birth date settles the matter. Two equal real dates
    // outweigh it, but 19000101 counts as unknown and outweighs nothing. Spaces around a number
    // are ignored, and in the last row two different dates are enough.
    const struct {
        const char *openedId, *id, *openedBirth, *birth;
        bool differs;
    } cases[] = {{"E-1", "E-2", "", "", true},
                 {"E-1", " E-1", "", "", false},
                 {"E-1", "", "", "", false},
                 {"", "E-2", "", "", false},
                 {"E-1", "E-2", "19600229", "19600229", false},  // two hospitals' numbers of one patient
                 {"E-1", "E-2", "19000101", "19000101", true},   // entered where the birth date is not known
                 {"E-1", "", "19000101", "", false},
                 {"", "", "19600229", "19610301", true}};
    // Each case runs with the opened study's uid and with another one, as the uid must not change
    // the answer.
    for (const char* study : {"1.2.3", "1.2.4"})
        for (const auto& one : cases) {
            opened.PatientID = one.openedId;
            opened.PatientDOB = one.openedBirth;
            image.SUID = study;
            image.PatientID = one.id;
            image.Birthdate = one.birth;
            EXPECT_EQ(ComparedWith(opened, image).PatientDiffers, one.differs)
                << study << ' ' << one.openedId << ' ' << one.id;
        }
}

TEST(PatientMix, NewbornTwinsAreTwoPatients) {
    TPatientMixInfo opened;
    opened.StudyInstanceUID = "1.2.3";
    opened.PatientName = "Jones, Boy, A";
    opened.PatientID = "7";
    opened.PatientDOB = "20240131";
    opened.PatientSex = "M";
    DICOMdata image;
    image.Sex = "M";
    image.Birthdate = "20240131";
    for (const char* study : {"1.2.3", "1.2.4"})
        for (const auto& [name, id, differs] :
             {std::tuple("JONES^BOY^B", "8", true), std::tuple("JONES^BOY", "8", false),
              std::tuple("JONES^BOY^B", "7", false)}) {
            image.SUID = study;
            image.PatientName = name;
            image.PatientID = id;
            EXPECT_EQ(ComparedWith(opened, image).PatientDiffers, differs)
                << study << ' ' << name << ' ' << id;
        }
}

// Capitals, a title and the spellings ue or u for ü are no difference, while another family name
// is one, even with the same birth date and sex.
TEST(PatientMix, AnotherWritingOfANameIsNoOtherPatient) {
    TPatientMixInfo opened;
    opened.StudyInstanceUID = "1.2.3";
    opened.PatientName = "Müller, Hans";
    opened.PatientSex = "M";
    opened.PatientDOB = "19500203";
    DICOMdata image;
    image.Sex = "M";
    image.Birthdate = "19500203";
    for (const char* study : {"1.2.3", "1.2.4"})
        for (const auto& [name, differs] : {std::pair("MUELLER^HANS^^Dr.", false),
                                            std::pair("Muller^Hans", false), std::pair("Meier^Hans", true)}) {
            image.SUID = study;
            image.PatientName = name;
            EXPECT_EQ(ComparedWith(opened, image).PatientDiffers, differs) << study << ' ' << name;
        }
}

TEST(PatientMix, TwoStudiesAreOnePatientsWhenTwoFactsSaySo) {
    const auto study = [](const char* name, const char* id, const char* birth) {
        TStudyInfo row;
        row.PatientName = name;
        row.PatientID = id;
        row.PatientBD = birth;
        return row;
    };
    const TStudyInfo ida = study("Holm, Ida", "7", "19600229");
    // Name and number agree, and the missing birth date does not contradict them.
    EXPECT_TRUE(IsSamePatient(ida, study("HOLM, IDA, Dr.", "7", "")));
    EXPECT_TRUE(IsSamePatient(ida, study("Holm, Ida", "A-12", "19600229"))) << "another hospital's number";
    EXPECT_TRUE(IsSamePatient(ida, study("Berg, Ida", "7", "19600229"))) << "married";
    EXPECT_FALSE(IsSamePatient(ida, study("Holm, Ina", "8", "19600229"))) << "a twin";
    EXPECT_FALSE(
        IsSamePatient(study("Jones, Boy, A", "7", "19600229"), study("Jones, Boy, B", "8", "19600229")));
    EXPECT_FALSE(IsSamePatient(ida, study("Berg, Ole", "7", ""))) << "a number given twice";
    // Name and number agree here too, but two different known birth dates outweigh them.
    EXPECT_FALSE(IsSamePatient(ida, study("Holm, Ida", "7", "19610101")));
    // The name is all these two have in common: an unknown date that is equal on both sides is no
    // second fact.
    for (const char* unknown : {"", "19000101"})
        EXPECT_FALSE(IsSamePatient(study("Unknown", "E-1", unknown), study("Unknown", "E-2", unknown)));
    // 19000101 is not held against the real date in the other row, so name and number decide.
    EXPECT_TRUE(IsSamePatient(ida, study("Holm, Ida", "7", "19000101")));
}
