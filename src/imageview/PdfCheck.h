#pragma once

#include <QByteArray>

enum class PdfState { Whole, Locked, Damaged };

/// Whether a PDF document can be read by everybody, with all its pages. Any thread.
PdfState CheckPdf(const QByteArray& file);
