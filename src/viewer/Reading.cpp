/*
 * Keeps its own copy of the viewer's parts; the menu and panel methods have empty bodies.
 */
#include "viewer/Reading.h"

Reading::Reading(const ViewerParts& parts) : parts(parts) {}

Reading::~Reading() = default;

void Reading::AddToolsMenu() {}

void Reading::AddViewMenu() {}

void Reading::AddFilterMenu() {}

void Reading::AddNavigationMenu() {}

void Reading::FillToolPanel() {}

void Reading::FillSideBar() {}
