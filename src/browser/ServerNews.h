#pragma once

#include <QStringList>
#include <functional>

/// Whether a notice says why the server cannot work, and not what has happened meanwhile.
bool IsAboutServersState(const QStringList& notice);

/// Whether a notice says that the disc of the images is full: all devices are refused then.
bool IsAboutFullDisc(const QStringList& notice);

/// Whether `later` repeats `notice` with a new number, and so replaces it.
bool IsContinuedBy(const QStringList& notice, const QStringList& later);

/// A notice of the storage server (see TServerCtrl::GetNotice) as a sentence for people. `nameOfStudy` turns
/// a study's UID into a name that they know; in the log the UID stays.
QString ServerNewsText(const QStringList& notice,
                       const std::function<QString(const QString& studyUid)>& nameOfStudy = {});
