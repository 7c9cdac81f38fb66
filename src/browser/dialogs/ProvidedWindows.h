#pragma once

class TLogForm;
class TStudyBrowserForm;

/// Gives the study browser the windows around it: log, jobs, local settings, about, preview, and the
/// configuration of a first start. Both must live as long as the browser's commands are used.
void ProvideWindows(TStudyBrowserForm& browser, TLogForm& log);

/// Where an older installation has left its studies, a window offers to take them over. Nobody waits for it.
void OfferMigration(TStudyBrowserForm& browser);
