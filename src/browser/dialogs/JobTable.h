#pragma once

#include <QAbstractTableModel>
#include <QDateTime>
#include <QStringList>

/// The storage server and the network jobs that wait or run, a row for each. Update() brings the numbers up
/// to date.
class JobTableModel : public QAbstractTableModel {
    Q_OBJECT
public:
    enum Column {
        colThreadID,
        colProcessType,
        colPatient,
        colNode,
        colRunningSince,
        colElapsed,
        colProcessed,
        colStatus,
        Columns
    };
    /// Silent: no image has been transferred yet. NoAnswer: the archive has not answered for minutes.
    enum class Status {
        Good,
        Suspended,
        Errors,
        Listening,
        Receiving,
        Aborted,
        NotRunning,
        Silent,
        NoAnswer
    };

    explicit JobTableModel(QObject* parent = nullptr);

    void SetTexts(const QStringList& headers, const QStringList& states);
    void Update();
    void ImageReceived();           ///< the server is taking images
    void ImagesStored(int number);  ///< the server has stored so many more
    void SetServerRunning(bool running);
    /// The job's number; 0 for the server and for an invalid index.
    int JobId(const QModelIndex& index) const;

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;

private:
    struct Row {
        int id = 0;
        QString kind, patient, node;
        QDateTime start;
        QString processed;
        Status status = Status::Good;
    };
    QList<Row> Read() const;
    Row ServerRow() const;

    QStringList m_headers, m_states;
    QDateTime FServerStartTime = QDateTime::currentDateTime(), m_lastImage;
    int m_images = 0;
    bool m_serverRuns = true;
    QList<Row> m_rows;  ///< the last member, since its first value needs the others
};

/// The word for a kind of job or request; empty for one without a word.
QString JobKindText(int processType);
