#pragma once

#include <QStringList>
#include <functional>

/// What the storage server tells of itself (see TServerCtrl::GetNotice) as a sentence for people.
/// `nameOfStudy` turns a UID into what they know the study by; for the log it stays as it is.
QString ServerNewsText(const QStringList& notice,
                       const std::function<QString(const QString& studyUid)>& nameOfStudy = {});
