#include "browser/dialogs/DiscWindow.h"

#include <QPointer>

#include "browser/LocalStudies.h"
#include "browser/StudyActions.h"
#include "browser/StudyBrowserForm.h"
#include "browser/studies/StudyTableModel.h"
#include "exchange/disc/BurnCDForm.h"

void ProvideDiscs(TStudyBrowserForm& browser) {
    const auto form = std::make_shared<QPointer<TBurnCDForm>>();
    browser.RefuseClosingWhile([form] { return *form && (*form)->IsWorking(); });
    browser.Actions()->Provide("btnBurn", [&browser, form] {
        const TArrStudyInfo ticked = browser.Parts().list->TickedStudies();
        if (TBurnCDForm* open = *form; open && open->isVisible()) {
            if (open->IsWorking() || ticked.isEmpty()) {
                open->showNormal();
                open->raise();
                open->activateWindow();
                if (!ticked.isEmpty()) open->TellToWait();
                return;
            }
            open->close();  // it belongs to the former patient
            form->clear();
        }
        if (!*form) {
            *form = new TBurnCDForm(&browser);
            // Each disc gets a new window, since a closed one would move down by its frame when it is shown
            // again.
            (*form)->setAttribute(Qt::WA_DeleteOnClose);
        }
        if (!browser.Parts().local->MayBegin()) return;
        browser.Parts().local->HandOn(ticked, [&browser, form, ticked](const TArrStudyInfo& studies) {
            TBurnCDForm* window = *form;
            if (studies.isEmpty() || !window || window->isVisible()) return;
            window->NewBurnProject(studies);
            QObject::connect(window, &TBurnCDForm::Completed, &browser,
                             [&browser, ticked] { browser.UntickAndUpdateFlags(ticked); });
            window->show();
            window->CenterInRect(browser.GetAbsoluteClientRect());
        });
    });
}
