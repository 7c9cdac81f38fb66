#pragma once

class TStudyBrowserForm;
class TViewerForm;

/// At the program's start: asks what is to become of reports that were being written when it ended the last
/// time. A report that the user wants to go on with is opened with its study, and the next start asks about
/// the others again.
void OfferKeptReports(TStudyBrowserForm& browser, TViewerForm& viewer);
