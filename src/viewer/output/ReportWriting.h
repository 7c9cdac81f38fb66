#pragma once

#include <QObject>
#include <QPointer>

#include "printing/hosts.h"
#include "viewer/ViewerParts.h"

class TReportWriterForm;

/// Opens the report of the study on the screen.
class ReportWriting : public QObject, public IReportedStudy {
    Q_OBJECT
public:
    explicit ReportWriting(const ViewerParts& parts);

    TStudyInfo ActiveStudy() const override;
    QString ShownFile() const override;
    void ReportStored(const QString& file, const QString& studyUid, bool sent) override;

private:
    const ViewerParts m_parts;
    QPointer<TReportWriterForm> m_form;
};
