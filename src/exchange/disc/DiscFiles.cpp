/*
 * Collects the files that go onto a disc beside the studies, as pairs of source and target path.
 * discSource() prefers the site's file to the shipped one, and List::Add() takes the first usable
 * source for a target. A source that does not exist is left out silently, so callers look into the
 * list to learn what the disc will have, as ViewerAmong() does for the viewer.
 */
#include "exchange/disc/DiscFiles.h"

#include <QFileInfo>
#include <QImage>

#include "core/FolderContents.h"
#include "platform/Folders.h"
#include "platform/SharedFolder.h"
#include "ui/Vendor.h"

namespace {

/// The path of a file for discs: the file of the site, else the shipped one. Empty when neither exists.
QString discSource(const QString& name) {
    for (const QString& folder : {Folders::siteDiscFiles(), Folders::discFiles()})
        if (QFileInfo::exists(folder + name)) return folder + name;
    return {};
}

// Gathers the pairs in the order of the calls. A target for which no source qualifies gets no
// entry.
class List {
public:
    /// Adds the first source that exists. In an installation for all users a colleague's link, which can lead
    /// to a private file, does not count.
    void Add(const QStringList& sources, const QString& target) {
        for (const QString& source : sources) {
            const QFileInfo found(source);
            if (!found.exists() || (SharedFolder::holds(source) && found.isSymLink())) continue;
            files.append({source, target});
            return;
        }
    }
    void AddFolder(const QString& folder, const QString& target) {
        QStringList found;
        if (SafeDirectoryExists(folder)) ScanSubFolder(folder, "*.*", found);
        // Cutting off the folder keeps the path below it: "Lang/a/b.txt" under the shipped folder
        // gets the target "Lang/a/b.txt".
        for (const QString& file : std::as_const(found))
            files.append({file, target + file.mid(folder.size())});
    }

    QList<DiscFile> files;
};

}  // namespace

QList<DiscFile> DiscFiles(bool withViewer) {
    List list;
    list.Add({discSource("README.TXT")}, "README.TXT");
    if (!withViewer) return list.files;
    const QString viewer = discSource("Pellam"), siteViewer = discSource("Pellam.exe");
    // Without a viewer program its libraries, settings and manual would be useless on the disc.
    if (viewer.isEmpty() && siteViewer.isEmpty()) return list.files;
    const QString data = Folders::data();
    list.Add({viewer}, "Pellam");
    list.Add({siteViewer}, "Pellam.exe");
    for (const QString folder : {"Library/", "Lang/", "Styles/", "Defaults/"})
        list.AddFolder(Folders::discFiles() + folder, folder);
    list.Add({discSource("Pellam.ini")}, "Pellam.ini");
    list.Add({discSource("CD-Viewer-Manual.pdf")}, "MANUAL.PDF");
    list.Add({data + "window_settings.json"}, "window_settings.json");
    // The sources stand in order of preference: the file meant for discs first, then the one from
    // the data folder.
    list.Add({discSource("OM.CFG"), data + "OverlayMapping.script"}, "OM.CFG");
    list.Add({discSource("custom.ini"), data + "custom.ini"}, "custom.ini");
    // One style at most is taken, from the site's folder if it has one. The shipped folder is
    // searched only when the site has none.
    for (const QString& folder : {Folders::siteDiscFiles(), Folders::discFiles()}) {
        QStringList styles;
        FindFilesToList(folder, "*.vsf", styles);
        if (styles.isEmpty()) continue;
        list.Add({styles.first()}, QFileInfo(styles.first()).fileName());
        break;
    }
    return list.files;
}

qint64 SizeOf(const QList<DiscFile>& files) {
    qint64 size = 0;
    for (const DiscFile& file : files) size += QFileInfo(file.source).size();
    return size;
}

QString ViewerAmong(const QList<DiscFile>& files) {
    for (const char* name : {"Pellam", "Pellam.exe"})
        for (const DiscFile& file : files)
            if (file.target == name) return name;
    return {};
}

QImage DiscBanner() {
    QImage banner(Folders::siteDiscFiles() + "Institution.bmp");
    // A missing or unreadable site picture gives a null image, and the built-in banner takes its
    // place.
    if (banner.isNull()) banner.loadFromData(VendorBanner());
    return banner;
}
