#pragma once

class QString;
class TStudyBrowserForm;

/// Hides all of the study browser that a disc does not need. The studies of the disc with their pictures
/// remain, and the folder page, folded at the left.
void ArrangeForDisc(TStudyBrowserForm& browser);

/// Reads a DICOMDIR, and shows the pictures of its first study.
void ShowStudiesOfDisc(TStudyBrowserForm& browser, const QString& directory);
