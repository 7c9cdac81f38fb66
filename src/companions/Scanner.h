#pragma once

#include <QImage>
#include <QList>
#include <QStringList>
#include <functional>

/// Scanners, through SANE. All of it is slow and belongs to one thread.

/// What a scanner offers; texts are its own.
struct ScannerInfo {
    QString device, title;
    QString flatbed, feeder;  ///< empty: it has none
    QList<int> resolutions;   ///< dpi
    QString colour, grey, blackWhite;
};

/// How to scan. Empty texts leave it to the scanner.
struct ScanChoice {
    QString device, source, mode;
    int resolution = 0;
    bool isFeeder = false;  ///< all pages, else one
};

QList<ScannerInfo> FindScanners();
/// Hands each page over as it comes, and ends when `page` returns false. Returns an empty text, or why there
/// is no page or no further one; the pages before that are complete.
QString ScanPages(const ScanChoice& choice, int maxPages, const std::function<bool(const QImage&)>& page);
