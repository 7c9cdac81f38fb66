#include "imageview/PrinterAnswer.h"

#include <cups/cups.h>

#include <QLibrary>
#include <QPrinter>

QString RefusalOf(const QPrinter& printer) {
    if (!printer.outputFileName().isEmpty()) return {};
    // CUPS is not linked, since the disc viewer also starts on computers without it. Where there are
    // printers, Qt has loaded it.
    QLibrary cups("cups", 2);
    const auto lastError = reinterpret_cast<decltype(&cupsLastError)>(cups.resolve("cupsLastError"));
    const auto itsText =
        reinterpret_cast<decltype(&cupsLastErrorString)>(cups.resolve("cupsLastErrorString"));
    if (!lastError || !itsText || lastError() <= IPP_STATUS_OK_EVENTS_COMPLETE) return {};
    return QString::fromUtf8(itsText());
}
