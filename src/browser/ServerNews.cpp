/*
 * Turns notices of the storage server into translated sentences and sorts them for ServerWatch. A
 * notice is a list of strings with its kind first and the values of that kind after it, read by
 * position. ServerWatch uses the three questions to decide whether a notice is skipped, dropped or
 * put in the place of an older one, and then takes the sentence for the log, the news list and its
 * signals.
 */
#include "browser/ServerNews.h"

#include <QRegularExpression>

#include "dicom/SopClassNames.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

bool IsAboutServersState(const QStringList& notice) {
    // ServerWatch lists a notice of these kinds once and removes it as soon as the server runs. An
    // empty notice has an empty kind and gives false.
    static const QStringList kinds{"PortTaken", "CannotStart", "DatabaseDamaged", "DatabaseProblem"};
    return kinds.contains(notice.value(0));
}

bool IsAboutFullDisc(const QStringList& notice) {
    // The first text is the system's, the second the database's.
    static const QRegularExpression reason("No space left on device|disk is full");
    // Field 3 holds the reason. Either text may stand anywhere in it, but the match respects upper
    // and lower case.
    return notice.value(0) == "ObjectsRefused" && notice.value(3).contains(reason);
}

bool IsContinuedBy(const QStringList& notice, const QStringList& later) {
    // The place of the number that may differ: 2 for refused objects, 3 for images not forwarded.
    // With -1 no field is skipped, so other kinds are continued only by an exact repetition. For
    // example, a refusal with "4" in field 2 is continued by the same notice with "7" there.
    const int count = notice.value(0) == "ObjectsRefused" ? 2 : notice.value(0) == "NotForwarded" ? 3 : -1;
    if (notice.size() != later.size()) return false;
    for (int i = 0; i < notice.size(); ++i)
        if (i != count && notice[i] != later[i]) return false;
    return true;
}

QString ServerNewsText(const QStringList& notice,
                       const std::function<QString(const QString& studyUid)>& nameOfStudy) {
    const auto sentence = [](const char* key, const char* english, const QStringList& values) {
        return FillPlaceholders(TNyLocalize::Localize(key, english), values);
    };
    // value() gives an empty string for a field that is missing, so a short notice leaves a gap in
    // its sentence.
    const QString kind = notice.value(0), first = notice.value(1), second = notice.value(2),
                  third = notice.value(3);
    if (kind == "PortTaken")
        return sentence(
            "NewsPortTaken",
            "The storage server cannot start. (The port %s might be in use by another application)", {first});
    if (kind == "CannotStart")
        return sentence("NewsCannotStart", "The storage server cannot start: %s", {first});
    if (kind == "ConfigurationDamaged")
        return sentence("NewsConfigurationDamaged",
                        "The storage server's settings are damaged. It uses those of before. File: %s",
                        {first});
    if (kind == "DatabaseDamaged")
        return sentence(
            "NewsDatabaseDamaged",
            "The study database is damaged, and no images can be received. Please close this program on "
            "every screen and start it again: the server makes the database anew meanwhile.",
            {});
    if (kind == "DatabaseProblem")
        return sentence("NewsDatabaseProblem", "No images can be received: %s", {first});
    // Has to stand before the two general cases of ObjectsRefused, which would otherwise catch a
    // full disc as well.
    if (IsAboutFullDisc(notice))
        return sentence("NewsDiscFull",
                        "The disc of the image box was full, and images from %s were refused. Please delete "
                        "studies that are no longer needed, and send these images again.",
                        {first});
    if (kind == "ObjectsRefused" && second == "1")
        return sentence("NewsOneRefused", "An image from %s was refused: %s", {first, third});
    if (kind == "ObjectsRefused")
        return sentence("NewsManyRefused", "%s images from %s were refused: %s", {second, first, third});
    if (kind == "OtherPatient")
        return sentence("NewsOtherPatient", "%s has sent images with other patient data in this study: %s",
                        {first, nameOfStudy ? nameOfStudy(second) : second});
    if (kind == "NotForwarded")
        return sentence("NewsNotForwarded", "%s images were not forwarded to %s. Study: %s",
                        {third, first, nameOfStudy ? nameOfStudy(second) : second});
    if (kind == "KindNotForwarded")
        return sentence(
            "NewsKindNotForwarded",
            "%s does not take objects of this kind: %s. They are not forwarded; the log names the "
            "studies.",
            {first, SOPClassUIDToName(second)});
    if (kind == "NodeSilent")
        return sentence("NewsNodeSilent",
                        "%s did not answer. What is forwarded to it waits for up to a week.", {first});
    // A kind that is not handled above still reaches the user, as its bare fields joined by
    // spaces.
    return notice.join(' ');
}
