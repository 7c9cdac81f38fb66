#pragma once

#include <QStringList>
#include <functional>

#include "core/Tags.h"

class TdcmHdrObj;

/// Presentation states of every maker are objects of their study. The viewer's own ones are also in the
/// study's folder, under the file name that they carry, since the viewer looks for them there.
namespace PresentationStateFiles {

inline const char* const sopClass = "1.2.840.10008.5.1.4.1.1.11.1";

/// Whether this program has written the presentation state.
bool isOwn(const TdcmHdrObj& header);

/// A description for people, such as "presentation state of MAKER for series 1.2.3".
QString describe(const TdcmHdrObj& header,
                 const std::function<QString(const QString& seriesUid)>& nameOf = {});

/// Names the states of the study that later ones have replaced. They stay in the database, since archives
/// that have them would send them again. But they are left out of all that leaves, as their findings may be
/// corrected.
inline constexpr TTagArray replacedStates{0x0071, 0x1050};
/// The UIDs of the replaced states. Takes all ".pre" files of a study.
QStringList replacedBy(const QStringList& stateFiles);

/// Copies the file into the study folder, unless its copy there is as new. When a state of another series has
/// the same file name, the copy gets a free one. False when another program wrote the state, or when copying
/// fails.
bool copyInto(const QString& studyFolder, const QString& fileName);

/// Whether this file of the study folder is the copy of that object.
bool isCopyOf(const QString& fileName, const QString& sopInstanceUid);

/// Whether this file of the study folder is the copy of an object of that series.
bool isOfSeries(const QString& fileName, const QString& seriesInstanceUid);

}  // namespace PresentationStateFiles
