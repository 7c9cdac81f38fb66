/*
 * Covers the look of the program and one rule of its mouse handling. Styles are loaded from a
 * folder and switched while a button is open, and the effect is read from grabbed pixels. Other
 * tests measure the contrast of table texts, the byte order of colours and how much of an icon is
 * painted. The double click test feeds events in at the window system level, so that Qt itself
 * decides what is a double click.
 */
#include <QApplication>
#include <QDir>
#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>
#include <QPushButton>
#include <QTest>
#include <utility>

#include "UiInstallation.h"
#include "core/Logger.h"
#include "platform/Folders.h"
#include "ui/Colors.h"
#include "ui/Icons.h"
#include "ui/Styles.h"

namespace {

struct Styles : UiInstallation {
    // The logger outlives the test, while the callback set below refers to a local list. It has to
    // go before the base class frees the singletons.
    ~Styles() override { TLogger::getInstance()->SetOnLogNotify({}); }
    TStyleHandler handler;
};

}  // namespace

TEST_F(Styles, AFolderGivesItsValidStylesAndTheDesktop) {
    QDir().mkpath(Path("Styles"));
    QFile::copy(Folders::styles() + "TessaroDark.vsf", Path("Styles/a.vsf"));
    QFile::copy(Folders::styles() + "TessaroLight.vsf", Path("Styles/b.vsf"));
    // The file breaks off after one colour. It must be left out with a warning and must not keep
    // the other two from loading.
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
    // The names come from inside the files, as the copies are called a.vsf and b.vsf. Windows has
    // no file in the folder.
    EXPECT_EQ(names, (QStringList{"Tessaro Dark", "Tessaro Light", "Windows"}));
    ASSERT_EQ(logged.size(), 1);
    EXPECT_TRUE(logged[0].contains("damaged.vsf is not valid"));

    // Loading replaces the earlier list: a folder that does not exist leaves just the desktop
    // style.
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
    // The point lies 3 pixels from the left edge at half height, beside the icon and the text, so
    // it shows the background.
    const auto ground = [&] { return button.grab().toImage().pixelColor(3, button.height() / 2); };
    const auto icon = [&] { return button.icon().pixmap(24).toImage(); };
    const QImage darkIcon = icon();
    EXPECT_LT(ground().lightness(), 100);

    handler.SetVCLStyle("Tessaro Light");
    Settle();
    EXPECT_GT(ground().lightness(), 200);
    // The test does not set the icon a second time, so the icon itself has to follow the new
    // style.
    EXPECT_NE(icon(), darkIcon);

    // An unknown name is ignored and the active style stays.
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
        // One text colour has to be legible on six grounds, the selection among them. Whoever
        // changes one of these colours in a style file must keep the ratio above 4.5.
        for (const TColor ground :
             {settings.TableColumnColor, settings.TableColumnLightColor, settings.NetworkColor,
              settings.ImageBoxColor, settings.FileSystemColor, settings.TableSelection})
            EXPECT_GT(Contrast(text, ToQColor(ground)), 4.5)
                << style << ' ' << ToQColor(ground).name().toStdString();
    }
}

TEST_F(Styles, ADoubleClickBelongsToTheWindowOfItsFirstPress) {
    // Writes down the mouse events that reach it. The same type serves as the window and as the
    // child inside it, each with its own record.
    struct Picture : QWidget {
        using QWidget::QWidget;
        void mousePressEvent(QMouseEvent*) override { seen << "press"; }
        void mouseReleaseEvent(QMouseEvent*) override { seen << "release"; }
        void mouseDoubleClickEvent(QMouseEvent*) override { seen << "double"; }
        void mouseMoveEvent(QMouseEvent*) override { seen << "move"; }
        QStringList seen;
    } list, picture(&list);
    picture.setGeometry(0, 50, 50, 50);
    // Without tracking, a move with no button held would not be delivered to the child, and the
    // check for a held mouse below would fail.
    picture.setMouseTracking(true);
    // A click that gets through takes the focus from the text field, which makes a swallowed one
    // recognisable.
    list.setFocusPolicy(Qt::ClickFocus);
    QLineEdit text(&list);
    text.setFocus();
    QPushButton question("No");
    for (QWidget* window : std::initializer_list<QWidget*>{&list, &question}) {
        // Both windows lie at the same place, so the point 200, 200 hits the list as soon as the
        // question has closed.
        window->setGeometry(100, 100, 200, 200);
        window->show();
    }
    QObject::connect(&question, &QPushButton::clicked, &question, &QWidget::hide);
    int time = 1'000'000;
    const auto send = [&](QWidget& window, QEvent::Type type, QPoint place = {200, 200}) {
        const bool isDown = type != QEvent::MouseButtonRelease;
        // Each event comes 10 ms after the one before, well within a double click. The buttons are
        // those held after the event: left for a press or a move, none for a release.
        qt_handleMouseEvent(window.windowHandle(), window.mapFromGlobal(place), place,
                            isDown ? Qt::LeftButton : Qt::NoButton,
                            type == QEvent::MouseMove ? Qt::NoButton : Qt::LeftButton, type, {}, time += 10);
        Settle();
    };
    const auto click = [&](QWidget& window) {
        send(window, QEvent::MouseButtonPress);
        send(window, QEvent::MouseButtonRelease);
        return std::exchange(list.seen, {});
    };
    const QStringList once{"press", "release"}, again{"double", "release"};
    click(question);
    ASSERT_FALSE(question.isVisible());
    // This press is the second at the same place within the interval, but the first one belonged
    // to the question. The list must see nothing of it, nor of the move and the release that
    // follow.
    send(list, QEvent::MouseButtonPress);
    send(list, QEvent::MouseMove, {203, 203});
    send(list, QEvent::MouseButtonRelease);
    EXPECT_EQ(list.seen, QStringList());
    EXPECT_EQ(list.focusWidget(), &text) << "the next words would be typed elsewhere";
    // 20, 70 lies inside the child, which starts at 0, 50 and is 50 wide and high.
    qt_handleMouseEvent(list.windowHandle(), {20, 70}, {120, 170}, Qt::NoButton, Qt::NoButton,
                        QEvent::MouseMove, {}, time += 10);
    Settle();
    EXPECT_EQ(picture.seen, QStringList("move")) << "nothing holds the mouse afterwards";
    // The swallowed press does not count as a first press, so this click is a single one and the
    // next one a double click.
    EXPECT_EQ(click(list), once);
    EXPECT_EQ(list.focusWidget(), &list);
    EXPECT_EQ(click(list), again);

    // Ten seconds end the series of clicks, so the press beside the menu starts a new one.
    time += 10'000;
    QMenu menu;
    menu.addAction("Send");
    menu.popup({500, 500});
    click(menu);  // a press beside an open menu only closes it
    ASSERT_FALSE(menu.isVisible());
    // Unlike the press in the question, the one beside the menu counts for the list, so this click
    // arrives as a double click.
    EXPECT_EQ(click(list), again);
}

TEST(Colors, SettingsHoldRedInTheLowByte) {
    // 0x007FEE holds blue 00, green 7F and red EE, which is 238, 127, 0 in the order of QColor.
    EXPECT_EQ(ToQColor(0x007FEE), QColor(238, 127, 0));
    EXPECT_EQ(ToTColor(QColor(238, 127, 0)), 0x007FEEu);
    EXPECT_EQ(ToQColor(clWindowText), StyleColors::Current().Text);
}

TEST_F(Styles, EveryIconDrawsSomethingInside) {
    for (const QString& name : NyIconNames()) {
        const QImage image = NyIconPixmap(name, 24, Qt::white).toImage();
        int drawn = 0;
        // Counts the pixels that are more than half opaque. The index 25 is column 1 in row 1. Of
        // 576 pixels more than 8 and fewer than 288 must be drawn, so neither an empty picture nor
        // a filled square passes.
        for (int i = 0; i < 24 * 24; ++i) drawn += qAlpha(image.pixel(i % 24, i / 24)) > 128;
        EXPECT_GT(drawn, 8) << name.toStdString();
        EXPECT_LT(drawn, 24 * 24 / 2) << name.toStdString();
    }
}
