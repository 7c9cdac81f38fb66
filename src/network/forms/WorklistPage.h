#pragma once

#include <QWidget>
#include <array>

struct TWorklistSettings;
class QCheckBox;
class QComboBox;
class QLineEdit;

/// The worklist provider, and which values of a chosen order are taken over.
class WorklistPage : public QWidget {
    Q_OBJECT
public:
    explicit WorklistPage(const QStringList& characterSets);

    void Load(const TWorklistSettings& settings);
    void Save(TWorklistSettings& settings) const;

signals:
    void Edited();

private:
    QLineEdit *edWorklistAET, *edWorklistIP, *edWorklistPort, *edStationName;
    QComboBox* cbWorklistCharacterSet;
    std::array<QCheckBox*, 10> m_flags;
};
