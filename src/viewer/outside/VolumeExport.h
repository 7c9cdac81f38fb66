#pragma once

#include <QObject>
#include <memory>
#include <vector>

#include "viewer/ViewerParts.h"
#include "viewer/outside/VolumeFiles.h"

class QTimer;
class SelectedImages;
class TWorkProgressForm;
struct SeriesPlace;

/// Hands the marked images, else the series in the active view, to the 3D program as a volume. The reader can
/// go on meanwhile.
class VolumeExport : public QObject {
    Q_OBJECT
public:
    /// The 3D program, and the folder and the shared memory in which it finds the volume.
    struct Target {
        QString program, folder, memoryName;
    };
    static Target InstalledProgram();

    VolumeExport(const ViewerParts& parts, const Target& target);
    ~VolumeExport() override;

    bool IsInstalled() const;
    bool IsRunning() const { return m_progress != nullptr; }
    void ExportTo3D();

signals:
    void Started(qint64 process);  ///< the 3D program was started and has a volume to read

private:
    struct Images {
        std::vector<VolumeSlice> slices;
        QString studyUid;
        bool isOneStudy = true, isSupported = true;
        void Add(const StudyModel& studies, const SeriesPlace& place, const SelectedImages* selected);
    };
    Images Chosen() const;
    bool MakesVolume(const Images& images, const VolumeOrder& volume) const;
    void Write(const VolumeOrder& volume, const QString& studyUid);
    void Written(const std::shared_ptr<SharedMemory>& memory, const QString& failure);
    void Warn(const char* key, const char* text) const;

    const ViewerParts m_parts;
    const Target m_target;
    std::shared_ptr<VolumeProgress> m_progress;  ///< null when no volume is being written
    std::unique_ptr<TWorkProgressForm> m_form;
    QTimer* m_timer;
    std::shared_ptr<SharedMemory> m_memory;  ///< holds the volume written last
};
