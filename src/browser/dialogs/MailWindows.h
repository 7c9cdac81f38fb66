#pragma once

class TStudyBrowserForm;

/// Gives the study browser the windows for studies by mail: sending, the mailbox, settings, address book.
void ProvideMail(TStudyBrowserForm& browser);
