#pragma once

#include <QObject>
#include <QStringList>
#include <memory>

#include "viewer/output/OutputPicture.h"

class QTimer;
class TWorkProgressForm;

/// A picture file to be written.
struct PictureFile {
    QList<FrameKey> images;
    int first = 0;
    bool isPage = false;  ///< the picture shows the tiles of the view, not one image
    QString name;
};

/// Writes many picture files in the background, and shows the progress and a button that stops it. Asks
/// before a file is replaced; the answer can hold for all files. "No" ends the run, and so does the first
/// failure, with a message. Deletes itself.
class PictureRun : public QObject {
    Q_OBJECT
public:
    PictureRun(const OutputPictures& output, const QList<PictureFile>& files, QWidget* owner);
    ~PictureRun() override;

signals:
    void Ended(int written);

private:
    struct Work;
    void Next();
    bool MayReplace(const PictureFile& file);
    void BatchDone();
    void End();

    std::shared_ptr<Work> m_work;
    QWidget* m_owner;
    std::unique_ptr<TWorkProgressForm> m_progress;
    QTimer* m_timer;
    int m_next = 0;
    bool m_replacesAll = false;
};
