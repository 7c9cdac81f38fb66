#pragma once

class TStudyBrowserForm;

/// Gives the study browser its command "Create disc". There is one window for discs, which stays open beside
/// the browser.
void ProvideDiscs(TStudyBrowserForm& browser);
