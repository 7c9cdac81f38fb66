#include "ui/Desktop.h"

#include <QApplication>
#include <QDesktopServices>
#include <QUrl>

#include "core/SettingsRecords.h"
#include "platform/Rights.h"
#include "ui/Application.h"
#include "ui/language/Language.h"

namespace {
bool isDown(Qt::KeyboardModifier key) {
    return QGuiApplication::queryKeyboardModifiers() & key;
}
}  // namespace

std::unique_ptr<QApplication> OpenDisplay(int& argc, char** argv) {
    // Wayland lets no program place its windows or bring them to the front.
    if (!qEnvironmentVariableIsSet("QT_QPA_PLATFORM")) qputenv("QT_QPA_PLATFORM", "xcb;wayland");
    const Rights::AsRoot root;
    return std::make_unique<TApplication>(argc, argv);
}

bool IsCtrlDown() {
    return isDown(Qt::ControlModifier);
}

bool IsAltDown() {
    return isDown(Qt::AltModifier);
}

bool IsShiftDown() {
    return isDown(Qt::ShiftModifier);
}

bool ShellOpenFile(const QString& FileName) {
    return QDesktopServices::openUrl(QUrl::fromLocalFile(FileName));
}

QString GetCompressionString(const TMailSettings& settings) {
    const int type = settings.CompressionType.toInt();
    if (!settings.UseJpegCompression || type < 1 || type > 6) return {};
    const QStringList strengths{"Light (lossless)", "Medium (lossy)", "Strong (lossy)"};
    const int strength = (type - 1) % 3;
    const QString text = TNyLocalize::Localize(
        "MailSettingsForm", QStringLiteral("MailSettingsForm.Localize.lines[%1]").arg(strength + 2),
        strengths[strength]);
    return type > 3 ? "J2k " + text : text;
}
