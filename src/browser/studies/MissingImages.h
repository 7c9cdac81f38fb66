#pragma once

#include "database/StudyInfo.h"

class QWidget;

/// Local studies of which a retrieve or an import has not brought all images.
namespace MissingImages {

/// A line for each incomplete study, such as "Doe, John: CT Head, 39 of 200 images".
QStringList describe(const TArrStudyInfo& studies);

/// Asks whether to go on when images are missing. Call before studies leave this computer or are corrected.
/// `problems`: a line for each archive that has not answered or image that has not come.
bool mayGoOn(QWidget* window, const TArrStudyInfo& studies, const QStringList& problems = {});

/// The number of images that the study will have when it is complete; 0 when that is not known.
int expected(const QString& studyUid);

}  // namespace MissingImages
