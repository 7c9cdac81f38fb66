/*
 * Reads and checks style files, copies the chosen one into a shared static state, and builds from
 * that state a palette and a style sheet for QApplication. TStyleHandler objects hold just the
 * loaded styles; the chosen colours, name and font size live in appearance() and outlast them.
 * Styles must be loaded before one can be set by name, and the font must be set before the sheet
 * is built, because row heights follow it. The first style applied also installs two event
 * filters, for the wheel and for double clicks.
 */
#include "ui/Styles.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QFile>
#include <QFontDatabase>
#include <QMouseEvent>
#include <QPalette>
#include <QSlider>
#include <QWindow>
#include <algorithm>
#include <optional>
#include <utility>

#include "core/Config.h"
#include "core/IniFile.h"
#include "core/Logger.h"
#include "ui/Colors.h"
#include "ui/NyForm.h"
#include "ui/SuiteStyle.h"

namespace {

// This name has no file behind it: SetVCLStyle tests it before the loaded styles and takes one of
// the two built-in ones.
const QString windows = QStringLiteral("Windows");

// Ties a name to a field through a pointer to member, so that reading a file and filling the style
// sheet can loop over the same table.
struct ColorKey {
    const char* name;
    QColor StyleColors::*color;
};

// Each name is an entry that readStyle demands under "Colors" and, with "@" before it, a
// placeholder in the sheet. A new row therefore needs its entry in the style files too, the
// built-in ones included.
constexpr ColorKey fileColors[] = {
    {"Window", &StyleColors::Window},
    {"WindowText", &StyleColors::WindowText},
    {"Disabled", &StyleColors::Disabled},
    {"Base", &StyleColors::Base},
    {"AlternateBase", &StyleColors::AlternateBase},
    {"Text", &StyleColors::Text},
    {"Button", &StyleColors::Button},
    {"ButtonHot", &StyleColors::ButtonHot},
    {"BevelLight", &StyleColors::BevelLight},
    {"BevelShadow", &StyleColors::BevelShadow},
    {"Highlight", &StyleColors::Highlight},
    {"HighlightText", &StyleColors::HighlightText},
    {"Menu", &StyleColors::Menu},
    {"ToolTip", &StyleColors::ToolTip},
    {"Link", &StyleColors::Link},
};

// No file holds these; derive() computes them, and makeSheet uses the table to offer them as
// placeholders.
constexpr ColorKey derivedColors[] = {
    {"Muted", &StyleColors::Muted},         {"Warning", &StyleColors::Warning},
    {"Danger", &StyleColors::Danger},       {"Success", &StyleColors::Success},
    {"TextOnHot", &StyleColors::TextOnHot},
};

// Window and Text must be filled in before: Window decides between the tones for dark and for
// light grounds, and Muted is mixed from both.
void derive(StyleColors& colors) {
    const bool dark = colors.IsDark();
    colors.Muted = Blend(colors.Text, colors.Window, 0.7);
    colors.Warning = dark ? QColor(0xE6B450) : QColor(0x8A5A00);
    colors.Danger = dark ? QColor(0xF07068) : QColor(0xB3261E);
    colors.Success = dark ? QColor(0x6CBF7B) : QColor(0x1E7A36);
    colors.TextOnHot = QColor(0x141414);
}

// The name is the one written inside the file, not the file's own name.
struct LoadedStyle {
    QString name;
    StyleColors colors;
};

// Reads a style file. Nothing when it lacks an entry, or has an entry that is no colour.
std::optional<LoadedStyle> readStyle(const QString& path) {
    const IniFile file(path);
    LoadedStyle style{file.ReadString("Style", "Name"), {}};
    if (style.name.isEmpty() || file.ReadInteger("Style", "Format") != 1) return {};
    for (const ColorKey& key : fileColors) {
        const QString text = file.ReadString("Colors", key.name);
        const QColor color(text);
        // The length admits the form "#1E1E1E". QColor would also take "#FFF" (4 characters) and
        // "#FF1E1E1E" (9, with alpha), but those are refused here.
        if (text.size() != 7 || !color.isValid()) return {};
        style.colors.*key.color = color;
    }
    derive(style.colors);
    return style;
}

// value() throws when readStyle returns nothing, so both resource files have to pass all its
// checks.
StyleColors builtInStyle(bool dark) {
    return readStyle(dark ? ":/styles/TessaroDark.vsf" : ":/styles/TessaroLight.vsf").value().colors;
}

// Whether the desktop's own palette is dark. The first call must come before this program sets a palette.
bool desktopIsDark() {
    // The static keeps the first answer, because later the application's palette holds the colours
    // of the chosen style and no longer those of the desktop.
    static const bool dark = QApplication::palette().color(QPalette::Window).lightness() < 128;
    return dark;
}

// Before a style is applied the colours are already usable: they are those of the built-in dark
// style.
struct Appearance {
    QString styleName;  // empty: none applied yet
    StyleColors colors = builtInStyle(true);
    int fontSize = 9;
};

Appearance& appearance() {
    // Built at the first call instead of before main, since its colours are read from a resource
    // file.
    static Appearance state;
    return state;
}

QPalette makePalette(const StyleColors& c) {
    QPalette palette;
    const std::pair<QPalette::ColorRole, QColor> roles[] = {
        {QPalette::Window, c.Window},
        {QPalette::WindowText, c.WindowText},
        {QPalette::Base, c.Base},
        {QPalette::AlternateBase, c.AlternateBase},
        {QPalette::Text, c.Text},
        {QPalette::ButtonText, c.Text},
        {QPalette::BrightText, c.HighlightText},
        {QPalette::Button, c.Button},
        {QPalette::Light, c.BevelLight},
        {QPalette::Midlight, c.BevelLight},
        {QPalette::Mid, c.BevelShadow},
        {QPalette::Dark, c.BevelShadow},
        {QPalette::Shadow, c.BevelShadow},
        {QPalette::Highlight, c.Highlight},
        {QPalette::HighlightedText, c.HighlightText},
        {QPalette::ToolTipBase, c.ToolTip},
        {QPalette::ToolTipText, c.Text},
        {QPalette::Link, c.Link},
        {QPalette::LinkVisited, c.Link},
        {QPalette::PlaceholderText, c.Muted},
    };
    // Without a group, setColor sets the active, inactive and disabled colours alike. The loop for
    // disabled text must therefore come second, or its colours would be overwritten.
    for (const auto& [role, color] : roles) palette.setColor(role, color);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText,
                            QPalette::PlaceholderText, QPalette::HighlightedText})
        palette.setColor(QPalette::Disabled, role, c.Disabled);
    return palette;
}

QString makeSheet(const StyleColors& colors, int fontSize) {
    QFile file(":/ui/Windows.qss");
    file.open(QIODevice::ReadOnly);
    QString sheet = QString::fromUtf8(file.readAll());

    // Measures the application's font, so SetFontSize has to set that before it asks for a new
    // sheet.
    const int line = QFontMetrics(QApplication::font()).height();
    // Lets rows grow with the font but not shrink below a minimum: a line height of 15 gives a
    // field of 24px (15 + 7 is less), one of 20 gives 27px.
    const auto atLeast = [](int pixels, int needed) {
        return QStringLiteral("%1px").arg(qMax(pixels, needed));
    };
    const auto points = [](int size) { return QStringLiteral("%1pt").arg(size); };
    // A font size of 9 gives 8pt for Small, 10pt for Sentence and 13pt for Title. At 8, Small
    // stays at 8pt.
    QList<std::pair<QString, QString>> values{
        {"Controls", ":/icons/controls"},
        {"FieldHeight", atLeast(24, line + 7)},
        {"RowHeight", atLeast(24, line + 6)},
        {"HeaderHeight", atLeast(26, line + 8)},
        {"Small", points(qMax(8, fontSize - 1))},
        {"Sentence", points(fontSize + 1)},
        {"Title", points(fontSize + 4)},
        {"Hover", Blend(colors.Text, colors.Button, 0.07).name()},
        {"Tint", Blend(colors.ButtonHot, colors.Base, 0.15).name()},
        {"HotHover", Blend(Qt::white, colors.ButtonHot, 0.15).name()},
        {"HotPressed", Blend(Qt::black, colors.ButtonHot, 0.2).name()},
    };
    for (const ColorKey& key : fileColors) values.append({key.name, (colors.*key.color).name()});
    for (const ColorKey& key : derivedColors) values.append({key.name, (colors.*key.color).name()});
    // The longest names first: "@WindowText" begins with "@Window".
    std::sort(values.begin(), values.end(),
              [](const auto& a, const auto& b) { return a.first.size() > b.first.size(); });
    for (const auto& [name, value] : values) sheet.replace('@' + name, value);
    return sheet;
}

// Lists, numbers and sliders change their value under the wheel only when they have the focus; else the page
// scrolls.
class WheelGuard : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() != QEvent::Wheel) return false;
        auto* widget = qobject_cast<QWidget*>(watched);
        const bool hasValue = qobject_cast<QComboBox*>(watched) || qobject_cast<QAbstractSpinBox*>(watched) ||
                              qobject_cast<QSlider*>(watched);
        // The order of the tests matters: widget is null for objects that are no widgets, and
        // hasValue is then false, so it is not used. Widgets that cannot take the focus keep their
        // wheel, as they could not earn it by a click.
        if (!hasValue || widget->hasFocus() || widget->focusPolicy() == Qt::NoFocus) return false;
        // Both steps are needed: returning true keeps the event from this widget, and leaving it
        // ignored makes Qt offer it to the parent, up to the area that scrolls.
        event->ignore();
        return true;
    }
};

// A double click belongs to the window of its first press. Many people double-click buttons, and when the
// first click closes the window, the second one would hit what is below.
class DoubleClickGuard : public QObject {
public:
    using QObject::QObject;

protected:
    // Mouse events reach the QWindow first and then a widget in it. The window stage records the
    // presses and judges the double click; the widget stage uses that verdict to drop what
    // follows.
    bool eventFilter(QObject* watched, QEvent* event) override {
        const bool isPress = event->type() == QEvent::MouseButtonPress,
                   isDouble = event->type() == QEvent::MouseButtonDblClick;
        if (watched->isWindowType()) {
            // Qt sends a press before each double click, too.
            if (isPress) m_first = std::exchange(m_second, pressedWindow(watched, event));
            // Say a click in A closes it and the next lands in B: the presses leave m_first = A
            // and m_second = B, so the double click is foreign. A plain press resets the flag, and
            // a first window of 0 lets the double click through.
            if (isPress || isDouble) m_isForeign = isDouble && m_first != 0 && m_first != m_second;
            return isDouble && m_isForeign;  // the widget would take the cursor
        }
        // The window needs the release, or this widget would go on getting all moves of the mouse.
        const bool isDrag =
            event->type() == QEvent::MouseMove && static_cast<QMouseEvent*>(event)->buttons() != Qt::NoButton;
        // Moves without a button still pass, so hovering goes on working while the flag is set.
        return m_isForeign && (isDrag || event->type() == QEvent::MouseButtonRelease);
    }

private:
    // Returns 0 for a press beside an open menu or list, which only closes it.
    static WId pressedWindow(QObject* watched, QEvent* event) {
        const auto* window = static_cast<QWindow*>(watched);
        const QPoint place = static_cast<QMouseEvent*>(event)->globalPosition().toPoint();
        return window->type() == Qt::Popup && !window->geometry().contains(place) ? 0 : window->winId();
    }

    // Ids can still be compared when the first window has been destroyed; a pointer to it would
    // dangle.
    WId m_first = 0, m_second = 0;  ///< the windows of the last two presses
    bool m_isForeign = false;       ///< whether the button is down in a window that it was not meant for
};

void applyAppearance() {
    // The style and the filters are set up once; a repeated call would stack further filters on
    // the application. Palette and sheet are renewed at each call.
    static bool styled = false;
    if (!styled) {
        // Called for its side effect: it records the desktop's brightness before style and palette
        // are replaced.
        desktopIsDark();
        QApplication::setStyle(new SuiteStyle);
        qApp->installEventFilter(new WheelGuard(qApp));
        qApp->installEventFilter(new DoubleClickGuard(qApp));
        styled = true;
    }
    const Appearance& state = appearance();
    QApplication::setPalette(makePalette(state.colors));
    qApp->setStyleSheet(makeSheet(state.colors, state.fontSize));
}

}  // namespace

const StyleColors& StyleColors::Current() {
    return appearance().colors;
}

void TStyleHandler::LoadVCLStylesFromDisk(const QString& Folder) {
    FStyleList.clear();
    m_styles.clear();
    // Sorted by file name without regard to case, so the list may not be in the order of the style
    // names. A folder that does not exist gives no files, which leaves "Windows" alone.
    const QFileInfoList files =
        QDir(Folder).entryInfoList({"*.vsf"}, QDir::Files, QDir::Name | QDir::IgnoreCase);
    for (const QFileInfo& file : files) {
        if (const auto style = readStyle(file.filePath())) {
            FStyleList << style->name;
            m_styles.insert(style->name, style->colors);
        } else {
            TLogger::getInstance()->Log(LOG_WARNING,
                                        QStringLiteral("Style %1 is not valid").arg(file.filePath()));
        }
    }
    FStyleList << windows;
}

void TStyleHandler::AssignStyles(QStringList& Strings) const {
    Strings = FStyleList;
}

void TStyleHandler::SetVCLStyle(const QString& Name) {
    Appearance& state = appearance();
    if (Name == state.styleName) return;
    TLogger::getInstance()->Log(LOG_DEBUG, QStringLiteral("Trying to set style \"%1\"").arg(Name));
    // An unknown name returns before the state is touched, so ActiveStyle() keeps its value.
    // ApplyVCLStyle relies on this to notice that no style has been set yet.
    if (Name == windows)
        state.colors = builtInStyle(desktopIsDark());
    else if (m_styles.contains(Name))
        state.colors = m_styles.value(Name);
    else
        return;
    state.styleName = Name;
    applyAppearance();
}

QString TStyleHandler::ActiveStyle() {
    return appearance().styleName;
}

void TStyleHandler::SetFontSize(int GeneralFontSize) {
    // The family is settled at the first call, while the application still has its initial font to
    // fall back on.
    static const QString family =
        QFontDatabase::hasFamily("Noto Sans") ? QStringLiteral("Noto Sans") : QApplication::font().family();
    Appearance& state = appearance();
    const QFont font(family, GeneralFontSize);
    // The size alone is not enough: the state starts at 9, so a first call with 9 would otherwise
    // leave the initial font in place.
    if (state.fontSize == GeneralFontSize && QApplication::font() == font) return;
    state.fontSize = GeneralFontSize;
    QApplication::setFont(font);
    // Before the first style there is nothing to restyle; the stored size is used when SetVCLStyle
    // applies one.
    if (!state.styleName.isEmpty()) applyAppearance();
}

void TStyleHandler::ApplyToColorSettings(TColorSettings& settings) {
    const StyleColors& colors = StyleColors::Current();
    // A fresh object supplies the default tints. Mixing from the passed settings instead would
    // blend colours that are already blended, and they would drift with each change of style.
    const TColorSettings builtIn;
    const double share = colors.IsDark() ? 0.06 : 0.25;
    const auto over = [share](TColor page, const QColor& ground) {
        return ToTColor(Blend(ToQColor(page), ground, share));
    };
    settings.TableColumnLightColor = ToTColor(colors.Base);
    settings.TableColumnColor = ToTColor(colors.AlternateBase);
    settings.TableSelection = ToTColor(colors.Highlight);
    settings.TableFont = ToTColor(colors.Text);
    settings.TableHeader = settings.TableFace = settings.TabControl = ToTColor(colors.Window);
    settings.TableBorder = ToTColor(colors.BevelLight);
    settings.ViewerOverlay = ToTColor(QColor(0xC8C8C8));
    // Each tint is mixed with both row grounds, AlternateBase and Base, so that tinted tables keep
    // the same stripes as plain ones.
    settings.NetworkColor = over(builtIn.NetworkColor, colors.AlternateBase);
    settings.NetworkColorLight = over(builtIn.NetworkColor, colors.Base);
    settings.ImageBoxColor = over(builtIn.ImageBoxColor, colors.AlternateBase);
    settings.ImageBoxColorLight = over(builtIn.ImageBoxColor, colors.Base);
    settings.FileSystemColor = over(builtIn.FileSystemColor, colors.AlternateBase);
    settings.FileSystemColorLight = over(builtIn.FileSystemColor, colors.Base);
}

// The handler may go at the end, since the chosen colours have been copied into the shared state.
void ApplyVCLStyle() {
    TNyInfo* info = TConfig::GetInstance()->GetInfo();
    TStyleHandler handler;
    handler.LoadVCLStylesFromDisk(info->StylesDir());
    handler.AssignStyles(info->VCLStyleList());
    // Set before the style, so that at the start the palette and sheet are built once, with the
    // right font.
    TStyleHandler::SetFontSize(info->GetLocalSettings()->GeneralFontSize);
    handler.SetVCLStyle(info->GetLocalSettings()->VisualStyle);
    // Applies at the start when the saved name is unknown. Later an unknown name just leaves the
    // present style in use.
    if (TStyleHandler::ActiveStyle().isEmpty()) handler.SetVCLStyle(windows);
    // Reads the colours in use, so it has to follow the choice of style, and the forms are told
    // last, when the settings are complete.
    TStyleHandler::ApplyToColorSettings(*info->GetColorSettings());
    TNyForm::SettingsChanged();
}
