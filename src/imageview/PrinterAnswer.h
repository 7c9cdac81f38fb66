#pragma once

#include <QString>

class QPrinter;

/// Why the printing system has refused what was painted on the printer, in its own words; empty when it took
/// the pages, and for a file. Qt does not look at the answer. Ask right after QPainter::end, in the same
/// thread.
QString RefusalOf(const QPrinter& printer);
