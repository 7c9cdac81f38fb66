#pragma once

#include <QObject>
#include <memory>

#include "viewer/ViewerParts.h"

/// Makes and connects the features for mouse and keys in the views: navigation, coupling of views, cine,
/// magnifier.
class Reading : public QObject {
    Q_OBJECT
public:
    explicit Reading(const ViewerParts& parts);
    ~Reading() override;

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
