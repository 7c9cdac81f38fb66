/*
 * Puts the workstation through three checks at the start: screen, date format, then installed
 * files. They are joined by &&, so the first one that returns false ends the sequence and no
 * further message appears. The messages have no parent window. Problems of screen and date format
 * can be passed by the user's answer, while a missing or outdated library cannot.
 */
#include "ui/SystemCheck.h"

#include <QDate>
#include <QGuiApplication>
#include <QScreen>

#include "core/Dates.h"
#include "core/Files.h"
#include "core/IniFile.h"
#include "core/NyInfo.h"
#include "platform/Module.h"
#include "ui/MessageDialog.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

// Compared with physical pixels, not with the scaled size that Qt reports.
constexpr QSize smallestScreen(1024, 720);
const QString toolkitVersion = QStringLiteral("4.1.0.0");
const QString paragraph = QStringLiteral("\n\n");

// No is the default, so pressing Enter by habit does not carry on; nothing but Yes gives true.
bool userGoesOn(const QString& text) {
    return ShowMessage(nullptr, {.text = text,
                                 .type = QMessageBox::Warning,
                                 .buttons = QMessageBox::Yes | QMessageBox::No,
                                 .defaultButton = QMessageBox::No}) == QMessageBox::Yes;
}

bool screenComplies(const TNyInfo& info) {
    const QScreen* screen = QGuiApplication::primaryScreen();
    // The screen's size in its own pixels, whatever the scaling.
    const QSize size = (QSizeF(screen->size()) * screen->devicePixelRatio()).toSize();
    // One short side is enough to ask: 1280 x 700 fails by its height. A 1920 x 1080 screen at a
    // ratio of 2 is reported as 960 x 540, but passes because it was multiplied back.
    if (size.width() < smallestScreen.width() || size.height() < smallestScreen.height()) {
        const QString text = TNyLocalize::Localize(
            "1",
            "This application requires a display resolution of at least 1024 x 720 pixel.%sYour current "
            "resolution is %d x %d pixel. (If this is not your set up screen resolution, please check the "
            "system's dpi settings.)%sDo you wish to proceed anyway?");
        // The values fill the placeholders in the order of the text, so a change to one needs the
        // same change in the other.
        const QStringList values{paragraph, QString::number(size.width()), QString::number(size.height()),
                                 paragraph};
        if (!userGoesOn(FillPlaceholders(text, values))) return false;
    }
    const int depth = screen->depth();
    // A depth of 8 counts as grayscale and passes, as do 24 and 32; 15 and 16 are colour modes
    // with too few shades.
    const bool tooFewColors = depth < 8 || depth == 15 || depth == 16;
    // The ini file is opened just for a depth that fails, and its entry silences the question.
    if (tooFewColors &&
        !IniFile(info.GetApplicationIniPath()).ReadBool("CustomSettings", "NoColorDepthCheck")) {
        const QString text = TNyLocalize::Localize(
            "2",
            "This application requires a color depth of at least 24 bit (True Color) or a "
            "grayscale depth of at least 8 bit.%sDo you wish to proceed anyway?");
        return userGoesOn(FillPlaceholders(text, {paragraph}));
    }
    return true;
}

bool dateFormatComplies() {
    QDate read;
    const QDate today = QDate::currentDate();
    // Writes today's date in the set format and reads it back. It must be the same day: if 3 April
    // came back as 4 March, the format would be refused although it could be parsed.
    if (TryParseDateText(FormatSettings().DateToStr(today), read) && read == today) return true;
    const QString text =
        TNyLocalize::Localize("3",
                              "The short date format set for your computer is not supported.%sWith the "
                              "currently chosen date format the previous studies management will not "
                              "work correctly.%sPlease change the short date format in the PC settings. "
                              "We recommend a format that only uses numbers (no letters), e.g. "
                              "dd.MM.yyyy, MM/dd/yy or yyyy-MM-dd.");
    // This is a warning: confirming it with OK lets the start go on.
    return ShowMessage(nullptr, {.text = FillPlaceholders(text, {paragraph, paragraph}),
                                 .type = QMessageBox::Warning}) == QMessageBox::Ok;
}

// Returns false so that a check can show its message and fail in one statement.
bool fail(const QString& text) {
    ShowMessage(nullptr, {.text = text, .type = QMessageBox::Critical});
    return false;
}

bool filesComply(const TNyInfo& info) {
    const QString toolkit = Module::find("tolvane.dll");
    if (toolkit.isEmpty())
        return fail(
            QStringLiteral("File %1 is missing! Aborting startup.").arg(info.LibraryDir() + "libtolvane.so"));
    // Comes after the test for an empty path, because the version is read from the file that was
    // found.
    if (!VersionIsAtLeast(GetFileVersionString(toolkit, 4), toolkitVersion))
        return fail(QStringLiteral("File version of %1 must at least be %2").arg(toolkit, toolkitVersion));
    if (Module::find("vendor.dll").isEmpty()) return fail("File vendor.dll is missing! Aborting startup.");
    return true;
}

}  // namespace

bool TSystemCheck::Complies(const TNyInfo& info) {
    return screenComplies(info) && dateFormatComplies() && filesComply(info);
}
