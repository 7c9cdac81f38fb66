#include "core/PrintSettings.h"

#include <QStringList>

#include "core/Logger.h"

namespace {

bool IsInteger(const QString& text) {
    bool ok = false;
    text.toInt(&ok);
    return ok;
}

void Check(const QString& name, const QString& value, const QStringList& values,
           const QString& others = QString(), bool isOther = false) {
    if (value.isEmpty() || values.contains(value) || isOther) return;
    const QString allowed = others.isEmpty() ? values.join(", ") : values.join(", ") + ", " + others;
    TLogger::getInstance()->Log(
        LOG_WARNING, "[PRINT SETTINGS]",
        name + " [" + value + "] has wrong syntax. Correct values are (" + allowed + ")");
}

}  // namespace

void TPrintSettings::CheckPrintAttributes() const {
    Check("Print Priority", PrintPriority, {"HIGH", "MED", "LOW"});
    Check("Medium Type", MediumType,
          {"PAPER", "CLEAR FILM", "BLUE FILM", "MAMMO CLEAR FILM", "MAMMO BLUE FILM"});
    Check("Film Destination", FilmDestination, {"MAGAZINE", "PROCESSOR"}, "BIN_i (i = bin number)",
          FilmDestination.startsWith("BIN_"));
    Check("Empty Density", EmptyImageDensity, {"BLACK", "WHITE"}, "i (i = desired density value as integer)",
          IsInteger(EmptyImageDensity));
    Check("Trim", Trim, {"YES", "NO"});
    Check("Requested Decimate/Crop Behavior", RequestedDecimateCropBehavior, {"DECIMATE", "CROP", "FAIL"});
}
