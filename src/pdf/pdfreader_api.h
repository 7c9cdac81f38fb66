#pragma once

#include "pdf/PdfFile.h"

/// The interface of the module pdfreader. Only PdfFile calls it.
extern "C" {

/// Opens a document, which the caller deletes. Null as for PdfFile::Open.
PdfFile* OpenPdf(const QByteArray& content);
PdfFile::State CheckPdf(const QByteArray& content);

}  // extern "C"
