#pragma once

#include <QStringList>

#include "database/StudyInfo.h"

class TStudyBrowserForm;

/// Gives the browser its command for importing pictures and documents. A study that is dragged onto the
/// button gets the imported objects.
void ProvideImport(TStudyBrowserForm& browser);

/// Opens the import window with these pictures; empty: the user chooses.
void ShowImport(TStudyBrowserForm& browser, const QStringList& files = {});
/// Takes pictures from another program. When an import is open, the user is asked whether they belong to it.
void OfferToImport(TStudyBrowserForm& browser, const QStringList& files);
/// Opens the import window for a patient whom another program names.
void ShowImportFor(TStudyBrowserForm& browser, const TStudyInfo& study);
