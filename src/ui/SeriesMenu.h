#pragma once

#include <QMenu>
#include <QMetaType>
#include <QString>
#include <functional>

/// What an entry of the viewer's series menus remembers: the data of its QAction.
struct TSeriesListMenuItem {
    QString ThumbID{};
    int SeriesMenuIndex = 0;
    int MultiSequenceID = 0;
};
Q_DECLARE_METATYPE(TSeriesListMenuItem)

/// Adds an entry for a series. The caption may come from a file: "&" is shown as it is.
QAction* CreateSeriesListMenuItem(QMenu* Owner, const QString& Caption, const TSeriesListMenuItem& Item,
                                  std::function<void(const TSeriesListMenuItem&)> OnClick);
