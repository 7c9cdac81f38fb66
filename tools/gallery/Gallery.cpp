/*
 * Keeps the pages in one list sorted by name, which each page joins through its constructor.
 */
#include "Gallery.h"

#include <algorithm>

GalleryPage::GalleryPage(const QString& pageName, std::function<QWidget*()> makePage)
    : name(pageName), make(std::move(makePage)) {
    auto& pages = All();
    const auto place =
        std::lower_bound(pages.begin(), pages.end(), name,
                         [](const GalleryPage& page, const QString& n) { return page.name < n; });
    pages.insert(place, *this);
}

std::vector<GalleryPage>& GalleryPage::All() {
    // Created at the first call, so it exists for static pages of any file, whatever order they
    // are constructed in.
    static std::vector<GalleryPage> pages;
    return pages;
}

const GalleryPage* GalleryPage::Find(const QString& name) {
    const auto& pages = All();
    const auto found =
        std::find_if(pages.begin(), pages.end(), [&](const GalleryPage& page) { return page.name == name; });
    // Points into the list, so constructing another page may invalidate it.
    return found == pages.end() ? nullptr : &*found;
}
