#pragma once

#include <QStringList>
#include <functional>

/// Whether a notice says why the server cannot work, and not what has happened meanwhile.
bool IsAboutServersState(const QStringList& notice);

/// Whether a notice says that the disc of the images is full: all devices are refused then.
bool IsAboutFullDisc(const QStringList& notice);

/// Whether the later notice counts what the earlier one has begun to tell.
bool IsContinuedBy(const QStringList& notice, const QStringList& later);

/// What the storage server tells of itself (see TServerCtrl::GetNotice) as a sentence for people.
/// `nameOfStudy` turns a UID into what they know the study by; for the log it stays as it is.
QString ServerNewsText(const QStringList& notice,
                       const std::function<QString(const QString& studyUid)>& nameOfStudy = {});
