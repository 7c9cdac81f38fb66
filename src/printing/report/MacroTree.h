#pragma once

#include <QStandardItemModel>

/// The practice's text modules: categories, and below them, to any depth, names with the texts that they
/// stand for. Kept in "ReportPresets.xml"; the "ReportPresets.cfg" of older installations is read when there
/// is no such file.
class MacroTree : public QStandardItemModel {
    Q_OBJECT
public:
    static constexpr int TextRole = Qt::UserRole;

    using QStandardItemModel::QStandardItemModel;

    void Load(const QString& xmlFile, const QString& olderFile);
    /// Writes the changes made here into the file, and takes over those that others have made there
    /// meanwhile. False when the file cannot be written. A file that could not be read was kept under another
    /// name.
    bool Save(const QString& xmlFile);

    static QStandardItem* MakeNode(const QString& name, const QString& text);
    QMimeData* mimeData(const QModelIndexList& indexes) const override;
    QStringList mimeTypes() const override { return {"text/plain"}; }

private:
    struct Module {
        QStringList path;  ///< names from the top down, each with its number among equal names
        QString name, text;
        bool operator==(const Module& other) const { return path == other.path && text == other.text; }
    };
    static QList<Module> ModulesOf(const QStandardItem& parent, const QStringList& path = {});
    void Show(const QList<Module>& modules);

    QList<Module> m_stored;  // the modules as last read or written
};
