#pragma once

#include <QString>

/// Series whose objects were corrected on this computer: another name or ID, a study taken apart. What the
/// device sends again, or an import brings, is older than that and must not take their place.
namespace CorrectedSeries {

/// `folder`: of the series in the image box. False when the mark cannot be made.
bool mark(const QString& folder);
void unmark(const QString& folder);
bool isMarked(const QString& folder);

}  // namespace CorrectedSeries
