#pragma once

#include <atomic>
#include <memory>

#include "movie/AviWriter.h"
#include "ui/NyForm.h"
#include "viewer/output/OutputPicture.h"

class QCheckBox;
class QComboBox;
class QLabel;
class QProgressBar;
class QPushButton;
class QRadioButton;
class QSpinBox;
class QTimer;

/// Writes a series or the selected images into a movie.
class TAviWriterForm : public TNyCustomForm {
    Q_OBJECT
public:
    struct Material {
        OutputPictures output;
        QList<FrameKey> series, selection;
        int frameTimeMs = 0;  ///< time that each image is shown; 0: unknown
    };
    explicit TAviWriterForm(const Material& material, QWidget* AOwner = nullptr);
    ~TAviWriterForm() override;

protected:
    void done(int result) override;

private:
    struct Work;
    QLayout* MakeFields();
    void FollowWidth();
    void SpinEdit1Exit();
    void SpinEdit2Change(int height);
    void ShowRate();
    int FrameCount() const;
    void TntBitBtn1Click();
    void Ended(const QString& failure);

    const Material m_material;
    const double FRatio;  ///< height divided by width
    QSpinBox *m_width, *m_height, *m_frameTime;
    QRadioButton *cbSeries, *cbSelection;
    QComboBox* cbCompressor;
    QCheckBox* GrayScaleCheckBox;
    QLabel *m_rate, *m_note, *m_count;
    QProgressBar* pgVid;
    QPushButton *btnCancel, *m_save;
    QTimer* m_timer;
    std::shared_ptr<Work> m_work;  ///< the movie being written; else null
};
