#pragma once

class TLogForm;
class TStudyBrowserForm;

/// Gives the study browser what reading needs: log, jobs, settings, about and preview. Both must live as long
/// as the browser's commands are used.
void ProvideReading(TStudyBrowserForm& browser, TLogForm& log);

/// The windows that work on studies: discs, import, mail, correction, and the configuration of a
/// first start.
void ProvideWork(TStudyBrowserForm& browser);

/// Where an older installation has left its studies, a window offers to take them over. Nobody waits for it.
void OfferMigration(TStudyBrowserForm& browser);
