#pragma once

#include <QObject>
#include <QPointer>

#include "printing/hosts.h"
#include "viewer/ReadersWork.h"
#include "viewer/ViewerParts.h"

class TReportWriterForm;

/// Opens the report of the study that is being read.
class ReportWriting : public QObject, public IReportedStudy, public UnfinishedWork {
    Q_OBJECT
public:
    explicit ReportWriting(const ViewerParts& parts);

    TStudyInfo ActiveStudy() const override;
    QString ShownFile() const override;
    void ReportStored(const QString& file, const QString& studyUid, bool mayBeSent) override;
    void Tell(const QString& text) override;

    bool IsThere() const override;
    bool MayEnd(const QString& reason) override;
    QWidget* TextField() const override;

private:
    void Begin();

    const ViewerParts m_parts;
    QPointer<TReportWriterForm> m_form;
    QString m_study;  ///< the study for which "Report" was chosen last
    QString m_read;   ///< the study that was being read then
};
