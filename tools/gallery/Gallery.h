#pragma once

#include <QString>
#include <QWidget>
#include <functional>
#include <vector>

/// One page of the gallery: a control, a dialog or a menu with something in it to look at.
///
///     static const GalleryPage page("send-dialog", [] { return new TSendForm(exampleStudies()); });
///
/// in a file of its own in pages/ROOM is all that it takes.
struct GalleryPage {
    /// `make` is called when the page is shown, with style and language in force; the gallery owns the
    /// widget. A page larger than its size hint says so by resize().
    GalleryPage(const QString& name, std::function<QWidget*()> make);

    QString name;
    std::function<QWidget*()> make;

    /// All pages by name.
    static std::vector<GalleryPage>& All();
    static const GalleryPage* Find(const QString& name);
};
