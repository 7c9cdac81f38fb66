#include <QApplication>
#include <QDir>
#include <QPushButton>

#include "UiInstallation.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "ui/Colors.h"
#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {

struct Styles : UiInstallation {
    ~Styles() override { TLogger::getInstance()->SetOnLogNotify({}); }
    TStyleHandler handler;
};

}  // namespace

TEST_F(Styles, AFolderGivesItsValidStylesAndTheDesktop) {
    QDir().mkpath(Path("Styles"));
    QFile::copy(Folders::styles() + "TessaroDark.vsf", Path("Styles/a.vsf"));
    QFile::copy(Folders::styles() + "TessaroLight.vsf", Path("Styles/b.vsf"));
    Write("Styles/damaged.vsf", "[Style]\nFormat=1\nName=Half\n[Colors]\nWindow=#262626\n");
    QStringList logged;
    TLogger::getInstance()->SetOnLogNotify([&](const TLogRecord& record) {
        if (record.Level == LOG_WARNING) logged << record.LogMessage;
    });
    TLogger::getInstance()->SetLogLimit(LOG_WARNING);
    TLogger::getInstance()->SetLogDestination(TLogger::ToCallback);

    handler.LoadVCLStylesFromDisk(Path("Styles/"));
    QStringList names;
    handler.AssignStyles(names);
    EXPECT_EQ(names, (QStringList{"Tessaro Dark", "Tessaro Light", "Windows"}));
    ASSERT_EQ(logged.size(), 1);
    EXPECT_TRUE(logged[0].contains("damaged.vsf is not valid"));

    handler.LoadVCLStylesFromDisk(Path("Nowhere/"));
    handler.AssignStyles(names);
    EXPECT_EQ(names, QStringList{"Windows"});
}

TEST_F(Styles, AnOpenWindowChangesAtOnce) {
    handler.LoadVCLStylesFromDisk(Folders::styles());
    handler.SetVCLStyle("Tessaro Dark");
    QPushButton button("OK");
    button.setIcon(NyIcon("ok"));
    button.show();
    const auto ground = [&] { return button.grab().toImage().pixelColor(3, button.height() / 2); };
    const auto icon = [&] { return button.icon().pixmap(24).toImage(); };
    const QImage darkIcon = icon();
    EXPECT_LT(ground().lightness(), 100);

    handler.SetVCLStyle("Tessaro Light");
    Settle();
    EXPECT_GT(ground().lightness(), 200);
    EXPECT_NE(icon(), darkIcon);

    handler.SetVCLStyle("No such style");
    EXPECT_EQ(TStyleHandler::ActiveStyle(), "Tessaro Light");
}

TEST_F(Styles, TextsStandOutInEveryTable) {
    handler.LoadVCLStylesFromDisk(Folders::styles());
    for (const char* style : {"Tessaro Dark", "Tessaro Light"}) {
        handler.SetVCLStyle(style);
        TColorSettings settings;
        TStyleHandler::ApplyToColorSettings(settings);
        const QColor text = ToQColor(settings.TableFont);
        for (const TColor ground :
             {settings.TableColumnColor, settings.TableColumnLightColor, settings.NetworkColor,
              settings.ImageBoxColor, settings.FileSystemColor, settings.TableSelection})
            EXPECT_GT(Contrast(text, ToQColor(ground)), 4.5)
                << style << ' ' << ToQColor(ground).name().toStdString();
    }
}

TEST(Colors, SettingsHoldRedInTheLowByte) {
    EXPECT_EQ(ToQColor(0x007FEE), QColor(238, 127, 0));
    EXPECT_EQ(ToTColor(QColor(238, 127, 0)), 0x007FEEu);
    EXPECT_EQ(ToQColor(clWindowText), StyleColors::Current().Text);
}

TEST_F(Styles, EveryIconDrawsSomethingInside) {
    for (const QString& name : NyIconNames()) {
        const QImage image = NyIconPixmap(name, 24, Qt::white).toImage();
        int drawn = 0;
        for (int i = 0; i < 24 * 24; ++i) drawn += qAlpha(image.pixel(i % 24, i / 24)) > 128;
        EXPECT_GT(drawn, 8) << name.toStdString();
        EXPECT_LT(drawn, 24 * 24 / 2) << name.toStdString();
    }
}
