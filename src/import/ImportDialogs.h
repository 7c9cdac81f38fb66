#pragma once

#include <functional>

#include "import/StagedFiles.h"
#include "ui/NyForm.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QProgressBar;
class QPushButton;
class QSpinBox;

/// Asks for the layout of the pixels in a file without header.
class TRawImageForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TRawImageForm(QWidget* AOwner = nullptr);
    ~TRawImageForm() override;

    void SetFile(const QString& fileName);
    RawLayout Layout() const;
    /// Whether the file is as long as the layout needs.
    bool ValidImageSettings(const QString& Filename) const;

    bool IsForAllItems() const;
    void ForgetAllItems();

private:
    QCheckBox* chRememberOptions;
    QSpinBox *seX, *seY;  ///< rows, columns
    QComboBox* cbPixPres;
    QCheckBox* cbInverse;
};

/// Shows the progress of an import, and blocks the import window meanwhile.
class TProgressForm : public TNyCustomForm {
    Q_OBJECT
public:
    /// `patient`: whose the pictures are.
    explicit TProgressForm(const QString& patient, QWidget* AOwner = nullptr);

    void SetProgress(int done, int all);
    /// Closes the window. Cancel and Escape only ask the import to stop after the present item.
    void Finish() { TNyCustomForm::done(QDialog::Accepted); }
    void done(int result) override;

signals:
    void Cancelled();

private:
    QProgressBar* m_progress;
    QLabel* m_count;
    QPushButton* m_cancel;
};

/// Shows the result of an import, and asks what comes next.
class TImportInfoDialog : public TNyCustomForm {
    Q_OBJECT
public:
    enum Choice { Close = 1, NextStudy = 2, NextSeries = 3 };
    struct Result {
        int stored = 0, failed = 0, all = 0;
        bool isCancelled = false;
        QStringList details{};  ///< the pictures that were not stored, and why
        bool canSend = false;
    };
    TImportInfoDialog(const Result& result, QWidget* AOwner = nullptr);

    /// Shows the menu of DICOM nodes at this point of the screen.
    std::function<void(const QPoint&)> OnTransferPopup;
    /// Call with false while there are more pictures of this patient: they would become the next one's.
    void AllowNextStudy(bool isAllowed);
    Choice ShowChoice();

private:
    QPushButton* m_nextStudy;
};
