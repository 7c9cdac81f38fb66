#include "ui/Desktop.h"

#include <QDesktopServices>
#include <QGuiApplication>
#include <QUrl>

#include "core/SettingsRecords.h"
#include "ui/language/Language.h"

namespace {
bool isDown(Qt::KeyboardModifier key) {
    return QGuiApplication::queryKeyboardModifiers() & key;
}
}  // namespace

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
        "MailSettingsForm", QStringLiteral("MailSettingsForm.Localize.Lines[%1]").arg(strength + 2),
        strengths[strength]);
    return type > 3 ? "J2k " + text : text;
}
