#pragma once

#include <QMap>
#include <QObject>
#include <vector>

#include "database/NewObjects.h"
#include "database/StudyInfo.h"
#include "picture/states/PresentationState.h"
#include "platform/InstanceLock.h"
#include "viewer/ViewerParts.h"

class SeriesSource;
struct StateFile;

/// Stores the reader's measurements, marks and settings in the open studies as presentation states, in the
/// study database. Workers write the files, so reading goes on, and closing the studies loses nothing. Work
/// that could not be stored is named in one message and stays with its study.
class StateStore : public QObject {
    Q_OBJECT
public:
    explicit StateStore(const ViewerParts& parts);
    ~StateStore() override;

    /// Stores the reader's changes to these groups of values. Values that were stored before stay.
    void Store(PRGroups groups);
    /// Asks whether to store or discard findings that are not stored, also those of closed studies. False
    /// when the program has to go on: the reader wants that, or findings could not be stored.
    bool MayEndProgram();
    /// Call before these studies are changed: asks whether to store or discard their findings. False when the
    /// studies have to stay as they are.
    bool MayChange(const QStringList& studyUids);
    QStringList StudiesWithNewFindings() { return withNewFindings().keys(); }

signals:
    void Written();  ///< all orders have been carried out

private:
    struct Order {
        std::vector<StateFile> files;
        QStringList failures;  ///< the series that were not stored and the reasons, for people
        InstanceLock lock{"PresentationStates"};
    };
    using StudiesWithSeries = QMap<QString, QStringList>;
    StudiesWithSeries withNewFindings();
    bool mayLose(const StudiesWithSeries& studies);
    std::shared_ptr<Order> findingsOf(const QStringList& studyUids);
    void collect(const TStudyInfo& study, SeriesSource& source, PRGroups groups, Order& order);
    void put(const std::shared_ptr<Order>& order);
    bool waitForFiles();
    /// Files of the series that are not written yet, with any of these groups.
    QList<StateFile*> pendingOf(const QString& seriesUid, PRGroups groups = PRGroup::Measurements) const;
    void next();
    void settle(Order& order, const QList<StoredObject>& stored);
    void tell(const Order& order);

    const ViewerParts m_parts;
    QList<std::shared_ptr<Order>> m_orders;  ///< the first one is being written
    bool m_hasFailed = false;                ///< something was not stored since waitForFiles began
};
