#pragma once

#include <QObject>
#include <memory>

#include "viewer/ViewerParts.h"

/// Everything that the reader does with mouse, keys and commands once a study stands in the views: tools,
/// navigation, coupling of views, cine. Makes these features, which own their commands and state.
class Reading : public QObject {
    Q_OBJECT
public:
    explicit Reading(const ViewerParts& parts);
    ~Reading() override;

    /// Registers the tool buttons in the panel below the views and the modes of the side bar.
    void FillToolPanel();
    void FillSideBar();

signals:
    /// Cine or the 3D cursor is at work: no study is read or laid out meanwhile.
    void Busy(bool busy);
    /// The study of another tab is wanted on the screen.
    void StudyWanted(int index);

private:
    struct Features;
    void connectFeatures();
    void connectStudies();
    void buildContextMenu();
    void letGo();
    void addMagnifierWindow();

    const ViewerParts m_parts;
    std::unique_ptr<Features> m_f;
};
