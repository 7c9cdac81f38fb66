/*
 * Hands the current settings and the lists held in ReadingData to the views, and sizes the picture
 * cache. SetUpViews starts with ApplyTextStyle and then gives each view pointers into the same
 * ReadingData, so the views share one set of measurements, presentations, selected images and
 * cached pictures. That object must therefore outlive the views. ApplyCacheSize is a separate step
 * that SetUpViews does not take.
 */
#include "imageview/ViewSetup.h"

#include <QFile>
#include <algorithm>

#include "core/Config.h"
#include "core/Logger.h"
#include "imageview/ReadingData.h"
#include "imageview/View.h"
#include "imageview/ViewMarking.h"
#include "picture/OverlayMapping.h"

namespace {

constexpr int largestCache = 3300;  // MB
constexpr int smallestCache = 100;

// Memory that can be had without swapping, in MB.
int freeMegabytes() {
    // The kernel gives the figure in kB as the second field of its line: "MemAvailable: 8192000
    // kB" becomes 8000. If the file or the line is missing, the largest cache size is returned, so
    // that free memory sets no limit of its own.
    QFile file("/proc/meminfo");
    if (file.open(QIODevice::ReadOnly))
        for (const QByteArray& line : file.readAll().split('\n'))
            if (line.startsWith("MemAvailable:"))
                return int(line.simplified().split(' ').value(1).toLongLong() / 1024);
    return largestCache;
}

}  // namespace

int ViewerCacheSize(int setting, int freeMegabytes) {
    // The lower bound is applied last and wins over the others: a setting of 2000 with 1500 free
    // gives 1500, but with 40 free it gives 100.
    return std::max(std::min({setting, largestCache, freeMegabytes}), smallestCache);
}

void ApplyCacheSize(ReadingData& data) {
    const int free = freeMegabytes();
    const int size =
        ViewerCacheSize(TConfig::GetInstance()->GetInfo()->GetCustomSettings()->ViewerCacheSize, free);
    data.cache.Clear();
    data.cache.SetMaxCacheInMB(quint64(size));
    TLogger::getInstance()->Log(LOG_DEBUG, "Viewer",
                                QStringLiteral("Free RAM: %1 MB, Cache: %2 MB").arg(free).arg(size));
}

void ApplyTextStyle(const QList<TdView*>& views) {
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    for (TdView* view : views) {
        // Starting from the view's own style keeps the fields that are not set here.
        TextStyle style = view->textStyle;
        style.color = int(info.GetColorSettings()->ViewerOverlay & 0xFFFFFF);
        style.divider = std::max(1, info.GetCustomSettings()->OverlayTextScaling);
        style.minSize = info.GetLocalSettings()->OverlayMinTextSize;
        style.maxSize = info.GetLocalSettings()->OverlayMaxTextSize;
        view->Display().SetTextStyle(style);
    }
}

void SetUpViews(const QList<TdView*>& views, ReadingData& data) {
    ApplyTextStyle(views);
    const TNyInfo& info = *TConfig::GetInstance()->GetInfo();
    const TCustomSettings& custom = *info.GetCustomSettings();
    const TdcmOverlayArray texts = LoadOverlayMapping(info.CommonAppDataDir() + "OverlayMapping.script");
    // The setting counts from 1 and the mode from 0: 1 to 3 become 0 to 2, and values beyond
    // either end take the nearest.
    const int scoutMode = std::clamp(info.GetAdditionalSettings()->ScoutLineMode - 1, 0, 2);
    for (TdView* view : views) {
        view->FMeasureList = &data.measurements;
        view->PresState = &data.presentations;
        view->FSelectedImages = &data.selected;
        view->CacheList = &data.cache;
        view->FInverseMouseWindowing = custom.InverseMouseWindowing;
        view->Display().SetUseVoiLut(custom.ApplyEmbeddedVOILut);
        view->Display().SetShowRuler(custom.ShowRuler);
        view->Display().SetShowBitmapOverlay(custom.ShowBitmapOverlays);
        view->Display().SetShowEmbeddedShutters(custom.ShowEmbeddedShutters);
        view->Display().SetShowOverlay(true);
        view->SetShowSelectBox(true);
        view->Display().SetOverlayFormats(texts);
        view->Marking().SetScoutLineMode(TScoutLineMode(scoutMode));
        view->Marking().SetScoutLineThickness(info.GetAdditionalSettings()->ScoutLineThickness);
    }
}
