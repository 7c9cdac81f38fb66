// gallery [--page NAME] [--style dark|light] [--language en|de] [--font POINTS] [--shot OUT.png]
//
// Shows a page of the gallery, or a window with all pages to choose from. With --shot the page is
// photographed and the program ends. `gallery --list` names the pages; `gallery --all FOLDER` photographs
// each of them; `gallery --texts resources/Lang/English` writes the English texts of their forms after a
// change. Settings are those of a new installation, in a folder of its own, unless TESSARO_ROOT names one.
#include <QApplication>
#include <QComboBox>
#include <QCommandLineParser>
#include <QDir>
#include <QHBoxLayout>
#include <QListWidget>
#include <QSaveFile>
#include <QScrollArea>
#include <QSet>
#include <QTemporaryDir>
#include <QTimer>
#include <algorithm>
#include <cstdio>

#include "Check.h"
#include "Gallery.h"
#include "core/Config.h"
#include "platform/Folders.h"
#include "platform/Installation.h"
#include "ui/NyForm.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"
#include "ui/language/TextRecorder.h"

namespace {

// Sections of the language files that belong to no form. Their English texts are written by hand.
const QStringList kSharedSections{"General", "Localize", "MessageDialogButtons", "ExportDialog", "Steward"};

// The progress window gets its title from its callers. A title in the language file would replace all of
// these.
const QString kTitleOfCallers = "WorkProgressForm.Caption";

void applyStyle(const QString& style) {
    TLocalSettings* settings = TConfig::GetInstance()->GetInfo()->GetLocalSettings();
    settings->VisualStyle = style == "light" ? "Tessaro Light" : "Tessaro Dark";
    ApplyVCLStyle();
}

bool applyLanguage(const QString& language) {
    return ReadLanguageIni(Folders::languages() + (language == "de" ? "Deutsch.ini" : "English.ini"));
}

// Lets timers and layouts do what they do right after a window has opened.
void settle(const QWidget& page) {
    QEventLoop loop;
    const QVariant pause = page.property("settlesAfter");
    QTimer::singleShot(pause.isValid() ? pause.toInt() : 150, &loop, &QEventLoop::quit);
    loop.exec();
}

bool photograph(const GalleryPage& page, const QString& path) {
    const std::unique_ptr<QWidget> widget(page.make());
    widget->show();
    settle(*widget);
    return widget->grab().save(path);
}

// The list of pages at the left, the chosen one at the right, style and language above.
class GalleryWindow : public QWidget {
public:
    GalleryWindow() {
        auto* pages = new QListWidget;
        pages->setFixedWidth(220);
        for (const GalleryPage& page : GalleryPage::All()) pages->addItem(page.name);
        auto* style = new QComboBox;
        style->addItems({"dark", "light"});
        auto* language = new QComboBox;
        language->addItems({"en", "de"});

        auto* choice = new QVBoxLayout;
        choice->addWidget(style);
        choice->addWidget(language);
        choice->addWidget(pages);
        auto* layout = new QHBoxLayout(this);
        layout->addLayout(choice);
        m_area->setWidgetResizable(true);
        layout->addWidget(m_area, 1);

        connect(style, &QComboBox::textActivated, this, applyStyle);
        connect(language, &QComboBox::textActivated, this, applyLanguage);
        connect(pages, &QListWidget::currentRowChanged, this, [this](int row) {
            QWidget* page = GalleryPage::All()[row].make();
            page->setWindowFlags(Qt::Widget);
            m_area->setWidget(page);
        });
        resize(1400, 900);
    }

private:
    QScrollArea* m_area = new QScrollArea;
};

// The lines of a language file that are not among the `recorded` ones: texts that a form needs only while it
// works.
QList<QByteArray> otherLines(const QString& path, const QList<QByteArray>& recorded) {
    const auto keyOf = [](const QByteArray& line) { return line.left(line.indexOf('=')); };
    QSet<QByteArray> keys;
    for (const QByteArray& line : recorded) keys << keyOf(line);
    QFile file(path);
    QList<QByteArray> lines;
    if (file.open(QIODevice::ReadOnly)) lines = file.readAll().split('\n');
    lines.removeIf([&](const QByteArray& line) { return line.isEmpty() || keys.contains(keyOf(line)); });
    return lines;
}

// Writes the English texts of every form that a page shows, one file for each section.
bool writeTexts(const QDir& folder) {
    ForgetLanguage();
    const TextRecorder recorder;
    for (const GalleryPage& page : GalleryPage::All()) delete page.make();
    for (auto it = recorder.Sections().begin(); it != recorder.Sections().end(); ++it) {
        const QString section = it.key();
        if (section.isEmpty() || kSharedSections.contains(section)) continue;
        QList<QByteArray> lines;
        for (const auto& text : it.value())
            if (text.Key != kTitleOfCallers) lines << (text.Key + '=' + text.English).toUtf8();
        const QString path = folder.filePath(section + ".ini");
        lines += otherLines(path, lines);
        QSaveFile file(path);
        if (!file.open(QIODevice::WriteOnly)) return false;
        file.write(lines.join('\n') + '\n');
        if (!file.commit()) return false;
    }
    return true;
}

// Shows each page and prints what CheckWindow finds; true when all are right.
bool checkPages() {
    bool right = true;
    for (const GalleryPage& page : GalleryPage::All()) {
        const std::unique_ptr<QWidget> widget(page.make());
        widget->show();
        settle(*widget);
        for (const QString& fault : CheckWindow(widget.get())) {
            std::printf("%s: %s\n", qPrintable(page.name), qPrintable(fault));
            right = false;
        }
    }
    return right;
}

int complain(const QString& text) {
    std::fprintf(stderr, "gallery: %s\n", qPrintable(text));
    return 1;
}

int run(QApplication& application, const QCommandLineParser& options) {
    if (options.isSet("list")) {
        for (const GalleryPage& page : GalleryPage::All()) std::printf("%s\n", qPrintable(page.name));
        return 0;
    }
    if (options.isSet("all")) {
        const QDir folder(options.value("all"));
        folder.mkpath(".");
        for (const GalleryPage& page : GalleryPage::All())
            if (!photograph(page, folder.filePath(page.name + ".png")))
                return complain("cannot write " + page.name);
        return 0;
    }
    if (options.isSet("check")) return checkPages() ? 0 : 1;
    if (options.isSet("texts"))
        return writeTexts(options.value("texts")) ? 0
                                                  : complain("cannot write into " + options.value("texts"));
    if (!options.isSet("page")) {
        GalleryWindow window;
        window.show();
        return application.exec();
    }
    const GalleryPage* page = GalleryPage::Find(options.value("page"));
    if (!page) return complain("no page " + options.value("page") + "; --list names them");
    if (options.isSet("shot"))
        return photograph(*page, options.value("shot")) ? 0
                                                        : complain("cannot write " + options.value("shot"));
    const std::unique_ptr<QWidget> widget(page->make());
    widget->show();
    return application.exec();
}

}  // namespace

int main(int argc, char** argv) {
    QTemporaryDir root;
    if (!qEnvironmentVariableIsSet("TESSARO_ROOT")) qputenv("TESSARO_ROOT", root.path().toUtf8());
    // Photographs need no screen.
    const auto needsNoScreen = [](const char* argument) {
        return QStringList{"--shot", "--all", "--texts", "--check", "--list"}.contains(argument);
    };
    if (std::any_of(argv, argv + argc, needsNoScreen) && !qEnvironmentVariableIsSet("QT_QPA_PLATFORM"))
        qputenv("QT_QPA_PLATFORM", "offscreen");
    QStringList arguments;
    for (int i = 0; i < argc; ++i) arguments << QString::fromLocal8Bit(argv[i]);
    int own = 1;  // the program's name alone, since Qt has another option --style
    QApplication application(own, argv);
    std::setlocale(LC_NUMERIC, "C");

    QCommandLineParser options;
    options.addHelpOption();
    options.addOptions(
        {{"page", "Page to show.", "name"},
         {"style", "dark or light.", "style", "dark"},
         {"language", "en or de.", "language", "en"},
         {"font", "Size of the general font in points.", "points", "9"},
         {"shot", "Photograph the page into this file.", "file"},
         {"all", "Photograph every page into this folder.", "folder"},
         {"check", "Name texts that do not fit and controls that keyboard or screen reader miss."},
         {"texts", "Write the English texts of all forms into this folder.", "folder"},
         {"list", "Name the pages."}});
    options.process(arguments);

    QString error;
    if (!Installation::prepare(&error)) return complain(error);
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    info->InitializeObject();
    info->GetLocalSettings()->GeneralFontSize = options.value("font").toInt();
    applyStyle(options.value("style"));
    applyLanguage(options.value("language"));

    const int result = run(application, options);
    FreeAllSingletons();
    return result;
}
