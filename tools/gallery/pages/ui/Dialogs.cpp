/*
 * Builds four gallery pages: a keyboard form fed by a small command table, a password dialog, a
 * light box and a list with a covering form over it. The keyboard page keeps its window and
 * shortcuts in static variables, because the returned form is given pointers to the table and the
 * shortcuts and outlives the function. The other pages create new objects on each call.
 */
#include <QVBoxLayout>

#include "Gallery.h"
#include "platform/Folders.h"
#include "ui/CommandTable.h"
#include "ui/DialogParts.h"
#include "ui/Shortcuts.h"
#include "ui/controls/TransparentForm.h"
#include "ui/dialogs/EnterPwdDialog.h"
#include "ui/dialogs/KeyboardForm.h"
#include "ui/dialogs/LightBoxForm.h"

static const GalleryPage keyboard("keyboard", [] {
    // A window with a few commands, two of which have shortcuts.
    static QWidget window;
    window.setObjectName("ExampleForm");
    // The window survives from one call to the next, so the table of an earlier call is removed
    // before a new one is made. On the first call nothing is found, and deleting null does
    // nothing.
    delete window.findChild<CommandTable*>();
    auto* table = new CommandTable(&window, CommandTable::Keys::Shown);
    table->AddMenu("Tools", "&Tools");
    table->AddMenu("Measuring", "&Measuring", "Tools");
    table->Add({.names = {"Stack1"}, .caption = "&Stack", .menu = "Tools"});
    table->Add({.names = {"Distance1"}, .caption = "&Distance", .menu = "Measuring"});
    table->Add({.names = {"Angle1"}, .caption = "&Angle", .menu = "Measuring"});
    table->Add({.names = {"SyncBtn"}, .caption = "Sync"});
    static TShortCuts shortCuts(Folders::data() + "ShortCuts.ini");
    // Find looks commands up by name, so they have to be in the table before the shortcuts are
    // set.
    shortCuts.AddShortCut(112, 1, table->Find("Stack1"));
    shortCuts.AddShortCut('D', 0, table->Find("Distance1"));
    return new TKeyboardForm(nullptr, table, &shortCuts);
});

static const GalleryPage password("password", [] {
    auto* dialog = new TEnterPwdDialog;
    dialog->SetZIPPasswordCaption();
    return dialog;
});

static const GalleryPage lightBox("light-box", [] {
    auto* form = new TLightBoxForm(nullptr);
    form->Contents()->setStyleSheet("background: #303030");
    form->resize(600, 400);
    return form;
});

static const GalleryPage cover("cover", [] {
    auto* widget = new QWidget;
    auto* layout = new QVBoxLayout(widget);
    for (int i = 0; i < 12; ++i) layout->addWidget(MakeLabel("note", "A line of the covered list"));
    auto* form = new TTransparentForm(widget);
    form->SetCaption("The archive is being searched");
    widget->resize(420, 300);
    form->show();
    return widget;
});
