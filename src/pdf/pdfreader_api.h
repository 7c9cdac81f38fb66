#pragma once

#include "pdf/PdfFile.h"

/// The border of the module pdfreader. Only PdfFile calls it.
extern "C" {

/// The caller deletes the document. Null as for PdfFile::Open.
PdfFile* OpenPdf(const QByteArray& content);
PdfFile::State CheckPdf(const QByteArray& content);

}  // extern "C"
