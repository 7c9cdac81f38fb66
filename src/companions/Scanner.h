#pragma once

#include <QImage>
#include <QList>
#include <QStringList>
#include <functional>

/// Finds scanners and scans through SANE. All functions are slow, and must be called in one and the same
/// thread.

/// What a scanner offers. The texts are its own names for its paper sources and modes.
struct ScannerInfo {
    QString device, title;
    QString flatbed, feeder;  ///< empty: the scanner has none
    QList<int> resolutions;   ///< dpi
    QString colour, grey, blackWhite;
};

/// How to scan. The scanner decides what an empty text leaves open.
struct ScanChoice {
    QString device, source, mode;
    int resolution = 0;
    bool isFeeder = false;  ///< scans all pages in the feeder, otherwise one page
};

QList<ScannerInfo> FindScanners();
/// Scans pages, and calls `page` with each. Ends after `maxPages`, or when `page` returns false. Returns an
/// empty text, or the reason why a page could not be scanned; the pages before it are complete.
QString ScanPages(const ScanChoice& choice, int maxPages, const std::function<bool(const QImage&)>& page);
