#include "core/PrintSettings.h"

#include <QStringList>

#include "core/Logger.h"

namespace {

bool isInteger(const QString& text) {
    bool ok = false;
    text.toInt(&ok);
    return ok;
}

void check(const QString& name, const QString& value, const QStringList& values,
           const QString& others = QString(), bool isOther = false) {
    if (value.isEmpty() || values.contains(value) || isOther) return;
    const QString allowed = others.isEmpty() ? values.join(", ") : values.join(", ") + ", " + others;
    TLogger::getInstance()->Log(
        LOG_WARNING, "[PRINT SETTINGS]",
        name + " [" + value + "] has wrong syntax. Correct values are (" + allowed + ")");
}

}  // namespace

void TPrintSettings::CheckPrintAttributes() const {
    check("Print Priority", PrintPriority, {"HIGH", "MED", "LOW"});
    check("Medium Type", MediumType,
          {"PAPER", "CLEAR FILM", "BLUE FILM", "MAMMO CLEAR FILM", "MAMMO BLUE FILM"});
    check("Film Destination", FilmDestination, {"MAGAZINE", "PROCESSOR"}, "BIN_i (i = bin number)",
          FilmDestination.startsWith("BIN_"));
    check("Empty Density", EmptyImageDensity, {"BLACK", "WHITE"}, "i (i = desired density value as integer)",
          isInteger(EmptyImageDensity));
    check("Trim", Trim, {"YES", "NO"});
    check("Requested Decimate/Crop Behavior", RequestedDecimateCropBehavior, {"DECIMATE", "CROP", "FAIL"});
}
