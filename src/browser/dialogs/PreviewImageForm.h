#pragma once

#include "ui/NyForm.h"

class TdView;

/// A quick look at one image, document or report, without opening its study.
class TPreviewImageForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TPreviewImageForm(const QString& file, QWidget* AOwner = nullptr);

protected:
    TdView* dView1;
};

/// The same for a report.
class TReportReaderForm : public TPreviewImageForm {
    Q_OBJECT
public:
    explicit TReportReaderForm(const QString& file, QWidget* AOwner = nullptr);
};
