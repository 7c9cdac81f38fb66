#pragma once

#include <QStringList>

#include "database/StudyInfo.h"

class TStudyBrowserForm;

/// Hands the import of pictures and documents to the browser's commands. A study dragged onto its button gets
/// what is imported then.
void ProvideImport(TStudyBrowserForm& browser);

/// Opens the window with these pictures; empty: the user chooses.
void ShowImport(TStudyBrowserForm& browser, const QStringList& files = {});
/// Pictures of another program: whose import is open is asked whether they belong to it.
void OfferToImport(TStudyBrowserForm& browser, const QStringList& files);
/// For a patient that another program names.
void ShowImportFor(TStudyBrowserForm& browser, const TStudyInfo& study);
