#pragma once

class TLogForm;
class TStudyBrowserForm;

/// Gives the study browser the windows that reading needs: log, jobs, settings, about and preview. `log` must
/// live as long as the browser's commands are used.
void ProvideReading(TStudyBrowserForm& browser, TLogForm& log);

/// Gives the study browser the windows that work on studies: discs, import, mail, correction, and the
/// configuration of a first start.
void ProvideWork(TStudyBrowserForm& browser);

/// Opens a window that offers to take over the studies of an older installation, if there are any. Does not
/// wait for it.
void OfferMigration(TStudyBrowserForm& browser);
