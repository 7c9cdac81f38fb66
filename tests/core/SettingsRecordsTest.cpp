/*
 * Checks the records that hold settings: range checks, character sets, colours, print attributes,
 * observers and window positions. Most tests fill a record with good and bad values, call its
 * correcting method and compare the result. The methods differ in what they do with a bad value:
 * some replace it, while the print check reports it in the log. No files are read here, and each
 * test makes its own records.
 */
#include "CoreInstallation.h"
#include "core/ColorSettings.h"
#include "core/LocalSettings.h"
#include "core/Observer.h"
#include "core/PrintSettings.h"
#include "core/SettingsRecords.h"

using Records = CoreInstallation;

TEST_F(Records, LocalValuesOutOfRangeGoBackToTheirDefaults) {
    TLocalSettings s;
    s.GeneralFontSize = 12;
    s.ToolButtonSize = 73;
    s.ListHeaderTextSize = 3;
    s.ListItemTextSize = 50;
    s.OverlayMinTextSize = 3;
    s.OverlayMaxTextSize = 101;
    s.ToolCursorSize = "32 ";
    s.DefaultCharacterSet = "iso_ir 100";
    // The second pass must change nothing: the values put in by the first have to be acceptable
    // themselves.
    for (int pass = 0; pass < 2; ++pass) {
        s.EnsureRanges();
        EXPECT_EQ(s.GeneralFontSize, 12);
        EXPECT_EQ(s.ToolButtonSize, 57);
        EXPECT_EQ(s.ListHeaderTextSize, 9);
        EXPECT_EQ(s.ListItemTextSize, 50);
        EXPECT_EQ(s.OverlayMinTextSize, 1);
        EXPECT_EQ(s.OverlayMaxTextSize, 50);
        EXPECT_EQ(s.ToolCursorSize, "32");
        EXPECT_EQ(s.DefaultCharacterSet, "ISO_IR 100");
    }
}

TEST_F(Records, TheCharacterSetFollowsTheChosenBehaviour) {
    TLocalSettings s;
    s.DefaultCharacterSet = "ISO_IR 101";
    EXPECT_EQ(s.GetCharSetAccordingToBehavior("ISO_IR 144"), "ISO_IR 144");
    // An unknown character set in the object gives way to the default set in the record.
    EXPECT_EQ(s.GetCharSetAccordingToBehavior("nonsense"), "ISO_IR 101");
    s.SetCharSetBehavior(cbApplicationDefault);
    EXPECT_EQ(s.GetCharSetAccordingToBehavior("ISO_IR 144"), "ISO_IR 101");
    s.SetCharSetBehavior(cbAlwaysUnicode);
    EXPECT_EQ(s.GetCharSetAccordingToBehavior("ISO_IR 144"), "ISO_IR 192");
    // A number outside the enumeration, as a damaged settings file might hold, ends at
    // cbSameAsOriginal.
    s.SetCharSetBehavior(TCharSetBehavior(5));
    EXPECT_EQ(s.CharSetBehavior(), cbSameAsOriginal);
}

TEST_F(Records, ColoursAreDimmedInBrightnessOnly) {
    TColorSettings colors;
    EXPECT_EQ(colors.GetDimmedColor(0x87C4F6), 0x87C4F6u);
    // Each channel loses 10: 0x87 becomes 0x7D, 0xC4 becomes 0xBA and 0xF6 becomes 0xEC. In the
    // next case 0x05 stops at 0 instead of wrapping round.
    EXPECT_EQ(TColorSettings::GetLightColor(0x87C4F6), 0x7DBAECu);
    EXPECT_EQ(TColorSettings::GetLightColor(0x05FF0A), 0x00F500u);
    // Even rows get the light colour, odd rows the normal one.
    EXPECT_EQ(colors.GetAlternateColor(0), colors.TableColumnLightColor);
    EXPECT_EQ(colors.GetAlternateColor(3), colors.TableColumnColor);
    colors.SetTableDimFactor(50);
    EXPECT_EQ(colors.GetDimmedColor(0xFFFFFF), 0x7E7E7Eu);  // each channel becomes 49/99 of its value
    EXPECT_EQ(colors.GetDimmedColor(0x0000FF), 0x00007Eu);
    EXPECT_EQ(colors.GetDimmedColor(0x00FF00), 0x007E00u);
    EXPECT_EQ(colors.GetDimmedColor(0xFF0000), 0x7E0000u);
    // A dark grey ends at black; the proportion given above holds for the bright colours.
    EXPECT_EQ(colors.GetDimmedColor(0x202020), 0u);
    // clBtnFace names a system colour and has no channels to dim, so it must come back unchanged.
    EXPECT_EQ(colors.GetDimmedColor(clBtnFace), clBtnFace);
}

TEST_F(Records, PrintersGetOnlyWhatTheyUnderstand) {
    TPrintSettings good;
    good.PrintPriority = "MED";
    good.FilmDestination = "BIN_7";
    good.EmptyImageDensity = "150";
    good.CheckPrintAttributes();
    EXPECT_TRUE(Logged().isEmpty());

    TPrintSettings bad;
    bad.PrintPriority = "med";
    bad.MediumType = "FILM";
    bad.FilmDestination = "bin_7";
    bad.EmptyImageDensity = "1.5";
    bad.Trim = "MAYBE";
    bad.RequestedDecimateCropBehavior = "x";
    bad.CheckPrintAttributes();
    // One message for each of the six bad values, in the order of the checks; film destination is
    // the third. Lower case alone makes "med" and "bin_7" invalid.
    ASSERT_EQ(Logged().size(), 6);
    EXPECT_EQ(Logged()[2].toStdString(),
              "[[PRINT SETTINGS]] >> Film Destination [bin_7] has wrong syntax. Correct values are "
              "(MAGAZINE, PROCESSOR, "
              "BIN_i (i = bin number))");
}

TEST_F(Records, ObserversAreCalledInOrderWhileTheyLive) {
    TNyObserver observer;
    QString calls;
    auto window = std::make_unique<QObject>();
    QObject other;
    observer.AddDicomSettingsObserver(&other, [&] { calls += 'A'; });
    observer.AddDicomSettingsObserver(window.get(), [&] { calls += 'B'; });
    // The same owner may register more than once, and each registration is called.
    observer.AddDicomSettingsObserver(&other, [&] { calls += 'A'; });
    observer.NotifyDicomSettingsObservers();
    EXPECT_EQ(calls, "ABA");
    // Destroying the owner ends its registration, so the second round adds only "AA".
    window.reset();
    observer.NotifyDicomSettingsObservers();
    EXPECT_EQ(calls, "ABAAA");

    calls.clear();
    observer.AddDicomSettingsObserver(&other, [] { throw std::runtime_error("refused"); });
    observer.AddDicomSettingsObserver(&other, [&] { calls += 'C'; });
    // An exception reaches the caller and stops the round: both rounds call the two A observers,
    // and C is never reached.
    for (int i = 0; i < 2; ++i) EXPECT_THROW(observer.NotifyDicomSettingsObservers(), std::runtime_error);
    EXPECT_EQ(calls, "AAAA");
}

TEST_F(Records, WindowsComeBackFromScreensThatAreGone) {
    // The main area covers x 10 to 1929 and y 30 to 1029; the second screen joins on its right but
    // ends at y 999.
    const QRect main(10, 30, 1920, 1000), second(1920, 0, 1000, 1000);
    TAppForms forms;
    for (TFormSizePos* form : forms.Forms()) *form = {100, 100, 800, 600, 0};
    forms.ViewerForm = {2700, 800, 500, 500, 0};         // a good corner on the second screen
    forms.StudyBrowserForm = {1790, 1002, 800, 600, 0};  // title bars of which too little is seen
    forms.LightBoxForm = {500, -100, 800, 600, 0};
    forms.LogForm = {5000, 0, 800, 1200, 0};
    // Assigned through the base type, because only the position part of this form is to be set.
    static_cast<TFormSizePos&>(forms.ReportWriterForm) = {5000, 0, 800, 600, 0};
    forms.ImportForm = {TFormSizePos::NotPlaced, TFormSizePos::NotPlaced, 3000, 600, 0};
    forms.AssureWindowsAreLocatedOnScreen(main, {main, second});
    EXPECT_EQ(forms.ViewerForm.Left, 2700);
    // Centred on the main area: 10 + (1920 - 800) / 2 = 570. Only 28 rows of this window were
    // visible.
    EXPECT_EQ(forms.StudyBrowserForm.Left, 570);
    EXPECT_EQ(forms.LightBoxForm.Left, 570);
    EXPECT_EQ(forms.LogForm.Left, 570);
    EXPECT_EQ(forms.LogForm.Top, 30);
    // The height of 1200 is cut to that of the area, so the top lands on its upper edge.
    EXPECT_EQ(forms.LogForm.Height, 1000);
    EXPECT_EQ(forms.ReportWriterForm.Left, 5000) << "chooses its place itself";
    // A window wider than the area keeps its width and starts at the left edge. Its top is
    // centred: 30 + (1000 - 600) / 2 = 230.
    EXPECT_EQ(forms.ImportForm.Left, 10);
    EXPECT_EQ(forms.ImportForm.Width, 3000);
    EXPECT_EQ(forms.ImportForm.Top, 230);
    forms.AssureWindowsAreLocatedOnScreen(main, {main});
    // Without the second screen the viewer is centred, too: 10 + (1920 - 500) / 2 = 720.
    EXPECT_EQ(forms.ViewerForm.Left, 720);
}

TEST_F(Records, SettersKeepTheirLimits) {
    TCustomSettings custom;
    custom.SetPriorAction(2);
    EXPECT_EQ(custom.PriorAction(), paAutoDialog);
    // 3 lies just above the last action and -1 below the first.
    for (const int none : {3, -1}) {
        custom.SetPriorAction(none);
        EXPECT_EQ(custom.PriorAction(), paNoAction);
    }
    TReportWriterSizePos report;
    report.SetObsHeight(99);
    report.SetHorSplit(20);
    EXPECT_EQ(report.ObsHeight(), 100);
    EXPECT_EQ(report.HorSplit(), 150);
}
