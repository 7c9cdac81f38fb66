#pragma once

#include <QDeadlineTimer>
#include <QObject>
#include <QProcess>
#include <QTimer>
#include <memory>
#include <optional>

#include "companions/DictationModule.h"
#include "platform/MessagePipe.h"

/// Connects the viewer with Murmel, which hands studies to the dictation program. The destructor ends Murmel
/// when this object has started it.
class DictationLink : public QObject {
    Q_OBJECT
public:
    explicit DictationLink(QObject* parent = nullptr);
    ~DictationLink() override;

    /// Starts Murmel, unless it runs already.
    void StartMurmel();
    /// Sends the study as soon as Murmel has started. Another study that is dictated meanwhile replaces it.
    void Dictate(const TDictateData& data);

signals:
    /// Murmel took no study within ten seconds; nothing is dictated.
    void Failed(const QString& dictationName);
    /// Murmel has answered that something is wrong.
    void Refused(const TDictateAnswer& answer);

private:
    void Attempt();
    bool Send(const QString& text);
    void TakeAnswer();

    QProcess m_murmel;
    std::unique_ptr<MessagePipe> m_pipe;
    std::optional<TDictateData> m_waiting;
    QTimer m_attempts;
    QDeadlineTimer m_deadline;
};
