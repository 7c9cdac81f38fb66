/*
 * Compares pairs of patients by name, ID and date of birth and expects one verdict for each, then
 * checks the form that makes different spellings of a name comparable. Tables of cases drive both
 * tests. Each pair is compared in both directions, because a value that the object lacks gives
 * LeftOut, while one that the known patient lacks still gives Same.
 */
#include <gtest/gtest.h>

#include "dicom/PatientIdentity.h"

namespace {

using enum PatientMatch;

// A birthYear of 0 gives an invalid date, which stands for a missing one. Other years share the
// same day, so two dates differ by the year alone.
PatientIdentity patient(const char* name, const char* id, int birthYear) {
    return {QString::fromUtf8(name), id, birthYear ? QDate(birthYear, 2, 3) : QDate()};
}

}  // namespace

TEST(PatientIdentity, HasOneAnswer) {
    // One clear difference gives Renamed for the name and Corrected for ID or date; two give
    // Another, as does a pair with too little in common. A question mark is an unreadable letter,
    // not a difference, so M?ller still fits Müller. A third name part of A or B is passed over
    // while ID and date agree, but with two IDs it tells twins apart.
    const struct {
        PatientIdentity object, known;
        PatientMatch answer, turnedRound;
    } cases[] = {
        // The same name, written in another way.
        {patient("Müller^Hans", "4712", 1950), patient("MUELLER^HANS", "4712", 1950), Same, Same},
        {patient("Doe, John", "A7 ", 0), patient("DOE^JOHN^^Dr.^", " a7", 0), Same, Same},
        {patient("Yamada^Tarou=山田^太郎", "7", 0), patient("Yamada, Tarou", "7", 0), Same, Same},
        {patient("Öz^Ali", "7", 0), patient("OEZ^ALI", "7", 0), Same, Same},
        {patient("", "", 0), patient("", "", 0), Same, Same},
        {patient("O'Connor^Jean-Pierre", "7", 0), patient("OCONNOR^JEAN PIERRE", "7", 0), Same, Same},
        // One side lacks a value that the other has.
        {patient("Holm^Ida", "7", 0), patient("Holm^Ida", "7", 1950), LeftOut, Same},
        {patient("Holm^Ida", "", 1950), patient("Holm^Ida", "7", 1950), LeftOut, Same},
        {patient("", "7", 1950), patient("Holm^Ida", "7", 1950), LeftOut, Same},
        {patient("M?ller^Hans", "7", 0), patient("Müller^Hans", "7", 0), LeftOut, Same},
        {patient("M\uFFFD\uFFFDller^Hans", "7", 0), patient("Müller^Hans", "7", 0), LeftOut, Same},
        {patient("??^??", "7", 0), patient("山田^太郎", "7", 0), LeftOut, Same},
        // One of name, ID and date of birth differs.
        {patient("Holm^Ida", "7", 1950), patient("Holm^Ina", "7", 1950), Renamed, Renamed},
        {patient("Müller^Hans", "0004712", 0), patient("MUELLER^HANS", "4712", 0), Corrected, Corrected},
        {patient("Holm^Ida", "7", 1950), patient("Holm^Ida", "7", 1951), Corrected, Corrected},
        {patient("Unknown", "E-1", 0), patient("Unknown", "E-2", 0), Corrected, Corrected},
        {patient("Noé^Ida", "7", 0), patient("No^Ida", "7", 0), Renamed, Renamed},
        {patient("Holm^Ida^Maria", "A-12", 1950), patient("Holm^Ida^M.", "7", 1950), Corrected, Corrected},
        {patient("Jones^Boy^A", "7", 1950), patient("Jones^Boy^B", "7", 1950), Same, Same},
        // Newborn twins.
        {patient("Jones^Boy^A", "7", 1950), patient("JONES, BOY, B", "8", 1950), Another, Another},
        // Nothing says that both are the same person.
        {patient("Unbekannt^1", "NF1", 0), patient("Holm^Ida", "7", 1950), Another, Another},
        {patient("", "", 1950), patient("Holm^Ida", "7", 1950), Another, Another},
        {patient("RS-017", "", 0), patient("Holm^Ida", "7", 1950), Another, Another},
        {patient("", "R1", 0), patient("Holm^Ida", "7", 1950), Another, Another},
        {patient("", "7", 1951), patient("Holm^Ida", "7", 1950), Another, Another},
        {patient("Holm^Ida", "8", 1951), patient("Holm^Ida", "7", 1950), Another, Another},
        {patient("??^??", "8", 0), patient("Holm^Ida", "7", 0), Another, Another},
    };
    for (const auto& [object, known, answer, turnedRound] : cases) {
        const std::string text = (object.name + ", " + object.id + " for " + known.name).toStdString();
        EXPECT_EQ(Compare(object, known), answer) << text;
        EXPECT_EQ(Compare(known, object), turnedRound) << text;
    }
}

TEST(PatientIdentity, NamesHaveOneForm) {
    // Umlauts and their spelling with an e meet in the bare vowel: Müller and Mueller both give
    // MULLER. Blanks, points and hyphens vanish, and parts after the given name are dropped. A
    // lone family name keeps its caret. If the group before the = is empty, the next one is used.
    const struct {
        const char *name, *comparable;
    } cases[] = {{"Müller^Hans", "MULLER^HANS"},
                 {"Mueller, Hans, Dr.", "MULLER^HANS"},
                 {"MULLER^HANS^^^", "MULLER^HANS"},
                 {"Weiß^Zoë", "WEISS^ZOE"},
                 {"Sørensen^Jürgen Æ.", "SORENSEN^JURGENA"},
                 {"^^=Παπαδοπούλου^Ζωή", "ΠΑΠΑΔΟΠΟΥΛΟΥ^ΖΩΗ"},
                 {"=กิติ^สุดา", "กิติ^สุดา"},
                 {"St. Röhr-Öst^Anna", "STROHROST^ANNA"},
                 {"Holm", "HOLM^"},
                 {"^^^", ""},
                 {"", ""}};
    for (const auto& one : cases)
        EXPECT_EQ(ComparableName(QString::fromUtf8(one.name)), QString::fromUtf8(one.comparable)) << one.name;
    // These two differ in a vowel sign alone, which must not be removed like an accent.
    EXPECT_NE(ComparableName("กิติ"), ComparableName("กุติ"));
}
