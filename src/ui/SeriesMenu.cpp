/*
 * Makes a menu entry that carries its series as action data. The handler reads the data at the
 * click, so OnClick gets what the action holds then.
 */
#include "ui/SeriesMenu.h"

#include "ui/language/Texts.h"

QAction* CreateSeriesListMenuItem(QMenu* Owner, const QString& Caption, const TSeriesListMenuItem& Item,
                                  std::function<void(const TSeriesListMenuItem&)> OnClick) {
    QAction* action = Owner->addAction(AsCaption(Caption));
    action->setData(QVariant::fromValue(Item));
    QObject::connect(action, &QAction::triggered, Owner, [action, OnClick = std::move(OnClick)] {
        OnClick(action->data().value<TSeriesListMenuItem>());
    });
    return action;
}
