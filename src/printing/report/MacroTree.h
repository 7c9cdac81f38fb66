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
    /// False when it cannot be written. A file that could not be read was kept under another name.
    bool Save(const QString& xmlFile) const;

    static QStandardItem* MakeNode(const QString& name, const QString& text);
    QMimeData* mimeData(const QModelIndexList& indexes) const override;
    QStringList mimeTypes() const override { return {"text/plain"}; }
};
