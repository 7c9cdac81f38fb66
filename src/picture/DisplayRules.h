#pragma once

#include <QList>
#include <memory>

#include "picture/DisplayState.h"
#include "picture/ViewMarks.h"

class TprivatePRContainer;

/// How the reader's view shows images, for pictures of images that stand in no view: prints, movies, exports,
/// discs, mails. A copy, made in the UI thread (ViewDisplay::Rules) and used in any; whatever is
/// done with it never comes back to the views. A fresh one gives images the display that they have by
/// themselves.
struct DisplayRules {
    /// The view that the rules come from: its texts, switches, tiles, size and zoom.
    ViewState like;
    DisplayMemory memory;
    std::shared_ptr<const TprivatePRContainer> states;  ///< what is recorded for each series; may be null
    QList<ViewMarks::Mark> marks;                       ///< measurements of all images
};

/// As the view would show this image. Reads the file; any thread. Without a picture the state's image tells
/// why.
ViewState StateOfFile(const FrameKey& key, const DisplayRules& rules);
/// The same for a page: as many images as `rules.like` has tiles, from `first` (counted from 0) on; tiles
/// beyond the last image stay empty. Without tiles that one image.
ViewState StateOfPage(const QList<FrameKey>& images, int first, const DisplayRules& rules);
