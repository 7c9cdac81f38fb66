#pragma once

class QString;
class TStudyBrowserForm;

/// Reduces the study browser to what a disc needs: its studies with their pictures, and the folder page
/// folded at the left.
void ArrangeForDisc(TStudyBrowserForm& browser);

/// Reads a DICOMDIR, and shows the pictures of its first study.
void ShowStudiesOfDisc(TStudyBrowserForm& browser, const QString& directory);
