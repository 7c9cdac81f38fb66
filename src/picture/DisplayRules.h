#pragma once

#include <QHash>
#include <QList>
#include <memory>

#include "picture/DisplayState.h"
#include "picture/ViewMarks.h"

class TprivatePRContainer;

/// How the reader's view shows images, for pictures of images that are in no view: prints, movies, exports,
/// discs, mails. It is a copy, made in the UI thread (ViewDisplay::Rules) and used in any thread. Changes to
/// it never reach the views. A new object gives images their default display.
struct DisplayRules {
    /// The view that the rules come from: its texts, switches, tiles, size and zoom.
    ViewState like;
    DisplayMemory memory;
    std::shared_ptr<const TprivatePRContainer> states;  ///< presentation states by series; may be null
    QList<ViewMarks::Mark> marks;                       ///< measurements of all images
    /// Sizes of the views that show series, by their UID. Other series get the size of `like`.
    QHash<QString, QSize> sizes;
};

/// The state in which the view, or its first tile, would show this image. Reads the file; any thread. Without
/// a picture the state's image tells why.
ViewState StateOfFile(const FrameKey& key, const DisplayRules& rules);
/// The state of a page: as many images as `rules.like` has tiles, from `first` (counted from 0) on; tiles
/// beyond the last image stay empty. Without tiles the image `first` alone.
ViewState StateOfPage(const QList<FrameKey>& images, int first, const DisplayRules& rules);
