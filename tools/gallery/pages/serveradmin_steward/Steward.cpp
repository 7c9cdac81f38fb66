// Steward's window with each of its pages, and its dialogs.
#include <QTreeWidget>

#include "Gallery.h"
#include "serveradmin/steward/AdminPage.h"
#include "serveradmin/steward/AdminSheet.h"
#include "serveradmin/steward/PasswordDlg.h"
#include "serveradmin/steward/RoutingRuleDlg.h"

namespace {

// Serves as the first rule of the routing page and as the rule being edited in the dialog. The
// dialog gets its address, so it must not be a local variable.
const DcmRoutingRule kRule{"CT01", "NIGHTSTORE", "10.20.4.12", 104, EXS_JPEG2000LosslessOnly};

// Returns a function that builds the window, not the window itself, so the pages below can be
// declared without creating any widget. Both numbers are copied into that function.
std::function<QWidget*()> page(int category, int entry) {
    return [=] {
        auto* sheet = new CAdminSheet;
        // Set before the pages are updated, so that the new rules are there when the controls are
        // brought up to date.
        sheet->Configuration().routing.rules = {
            kRule, {"MR02", "READING2", "pacs-2.clinic", 11112, EXS_LittleEndianExplicit}};
        // Goes through all child widgets and lets the cast pick out the pages; labels, buttons and
        // the like give null and are passed over.
        for (QWidget* widget : sheet->findChildren<QWidget*>())
            if (auto* shown = dynamic_cast<CAdminPage*>(widget)) shown->UpdateControls(true);
        auto* tree = sheet->findChild<QTreeWidget*>();
        // Both numbers count from 0: page(3, 2) is the third entry under the fourth category. They
        // follow the order in the tree, so a new entry there moves those behind it.
        tree->setCurrentItem(tree->topLevelItem(category)->child(entry));
        return sheet;
    };
}

// The table is kept after the call because the dialogs are built on a reference to it. Each call
// makes a new one in place of the last, so a reference is good until the next call.
const CCaptionTable& captions() {
    static std::unique_ptr<CCaptionTable> table;
    table = std::make_unique<CCaptionTable>();
    return *table;
}

}  // namespace

static const GalleryPage status("steward-status", page(0, 0));
static const GalleryPage password("steward-password", page(0, 1));
static const GalleryPage server("steward-server", page(1, 0));
static const GalleryPage serverLogging("steward-server-logging", page(1, 1));
static const GalleryPage serverControl("steward-server-control", page(1, 2));
static const GalleryPage associations("steward-associations", page(1, 3));
static const GalleryPage advanced("steward-advanced", page(1, 4));
static const GalleryPage overflow("steward-overflow", page(2, 0));
static const GalleryPage routing("steward-routing", page(3, 0));
static const GalleryPage routingLogging("steward-routing-logging", page(3, 1));
static const GalleryPage routingRules("steward-routing-rules", page(3, 2));
static const GalleryPage rule("steward-rule",
                              [] { return new CRoutingRuleDlg(captions(), &kRule, {}, nullptr); });
static const GalleryPage ask("steward-ask-password", [] { return new CPasswordDlg(captions(), {}); });
