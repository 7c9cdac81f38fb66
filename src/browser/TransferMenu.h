#pragma once

#include <QMenu>
#include <functional>

#include "database/StudyInfo.h"
#include "viewer/hosts.h"

struct BrowserParts;

/// TransferPopup: the nodes that can receive. A click sends the ticked studies, or what the viewer has made
/// or selected.
class TransferMenu : public QMenu {
    Q_OBJECT
public:
    explicit TransferMenu(const BrowserParts& parts, QWidget* parent = nullptr);

    void ShowTransferPopup(TransferKind kind, const QPoint& position);
    /// Shows the menu for a window that sends its own objects: `send` is called with the chosen node.
    void ShowFor(const QPoint& position, std::function<void(const QString& node)> send);
    /// Sends studies of the list to a node of the settings: local ones from here, with their corrections,
    /// others from their archive. False when nothing is sent, since the user does not want a report to leave
    /// as it is, or since there is no such node.
    static bool SendStudies(const TArrStudyInfo& studies, const QString& node, bool fromFiles);

private:
    void Fill();
    void SendObjects(const QStringList& files, const QString& node,
                     const std::function<void(const QStringList& sent)>& then = {});
    void TransferpopupClick(const QString& node);

    const BrowserParts& m_parts;
    /// The function that ShowFor was called with. Without one a click sends what `m_kind` says.
    std::function<void(const QString& node)> m_send;
    TransferKind m_kind = TransferKind::CheckedStudies;
};
