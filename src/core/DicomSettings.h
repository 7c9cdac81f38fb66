#pragma once

#include <QJsonObject>
#include <QString>
#include <QStringList>
#include <memory>
#include <vector>

#include "core/LoggableObject.h"

/// A system that this workstation talks to.

struct TDBase {
    QString Name;
    QString AETitle;
    QString IP;
    QString Port;
    QString CharacterSet = "ISO_IR 100";
};

class TDNode : public TDBase {
public:
    TDNode() { CharacterSet.clear(); }

    QString TransferSyntax;

    /// "Gateway", "Workstation", "Server"; empty for a type that is none of them.
    QString NodeType() const;
    void SetNodeType(const QString& type);
    bool CanBeQueried() const { return FNodeType == Gateway || FNodeType == Server; }
    bool CanReceive() const { return FNodeType == Workstation || FNodeType == Server; }

private:
    enum Type : quint8 { Gateway, Workstation, Server, Unknown = 255 };
    Type FNodeType = Gateway;
};

struct TDPrinter : TDBase {
    QString Density;
    QString Interpolation;
    QString Resolution;
};

/// The worklist provider. The flags say which values of a worklist order the forms take over. They are kept
/// in the settings file.
struct TWorklistSettings : TDBase {
    bool QueryAccNo{};
    bool QueryModality{};
    bool QueryPatBD{};
    bool QueryPatID{};
    bool QueryPatName{};
    bool QueryPatSex{};
    bool QueryRefPhys{};
    bool QueryStudyDate{};
    bool QueryStudyDescr{};
    bool QueryStudyUID{};
    QString StationName;
};

/// Nodes, printers and the worklist provider, in one JSON file. Callers change the lists, then call SaveData.
class TDicomSettings : public TLoggableObject {
public:
    /// Reads the file. One that cannot be read is logged and gives empty lists.
    explicit TDicomSettings(const QString& settingsFilePath);

    std::vector<std::unique_ptr<TDNode>> DicomNodes;
    std::vector<std::unique_ptr<TDPrinter>> DicomPrinters;
    TWorklistSettings Worklist;

    /// The first entry of that exact name, or null. It stays in its list, which owns it.
    TDNode* GetDicomNode(const QString& nodeName) const;
    TDPrinter* GetDicomPrinter(const QString& printerName) const;

    QStringList GetArchiveNames() const;        ///< nodes that can be queried
    QStringList GetReceivingNodeNames() const;  ///< nodes that objects can be sent to
    /// Replaces the list by GetArchiveNames. Null is ignored.
    void GetQueryableNodeNames(QStringList* nodeNames) const;
    bool NodeCanReceive(const QString& nodeName) const;  ///< whether any node of that name can receive

    /// Reads the file again; without a file the lists stay. Unsaved changes are lost, and pointers into the
    /// lists become invalid.
    void Reload();
    /// Brings into the file what was added, changed and removed here since it was last read, and takes over
    /// what others have changed there. False, and a line in the log, when it cannot be written. A file that
    /// could not be read is kept under another name first.
    bool SaveData();
    /// Whether the file exists, but nothing of it could be read.
    bool IsUnreadable() const { return FUnreadable; }
    QString FilePath() const { return FDataFilePath; }

private:
    void Read();
    void Take(const QJsonObject& root);
    QJsonObject Content() const;

    QJsonObject m_stored;  ///< the content as last read or written
    QString FDataFilePath;
    bool FUnreadable = false;
};
