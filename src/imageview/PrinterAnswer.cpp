#include "imageview/PrinterAnswer.h"

#include <cups/cups.h>

#include <QPrinter>

QString RefusalOf(const QPrinter& printer) {
    if (!printer.outputFileName().isEmpty() || cupsLastError() <= IPP_STATUS_OK_EVENTS_COMPLETE) return {};
    return QString::fromUtf8(cupsLastErrorString());
}
