#pragma once

#include "viewer/ViewerParts.h"

#include <QObject>

/// Everything that the reader does with mouse, keys and commands once a study stands in the views: tools,
/// navigation, coupling of views, cine. Makes these features, which own their commands and state.
class Reading : public QObject {
    Q_OBJECT
public:
    explicit Reading(const ViewerParts& parts);
    ~Reading() override;

    // The window calls these in the order of its menu bar. The menus themselves are there already.
    void AddToolsMenu();       ///< ools1
    void AddViewMenu();        ///< Ansicht1
    void AddFilterMenu();      ///< Filter1
    void AddNavigationMenu();  ///< Navigation1
    /// Registers the tool buttons in the panel below the views and the modes of the side bar.
    void FillToolPanel();
    void FillSideBar();

private:
    const ViewerParts parts;
};
