/*
 * Shows the study browser as arranged for a disc and measures the gap between its tool bar and its
 * table of studies.
 */
#include <gtest/gtest.h>

#include <QTest>

#include "browser/BrowserParts.h"
#include "browser/StudyBrowserForm.h"
#include "browser/studies/StudyTable.h"
#include "core/Config.h"
#include "core/Singleton.h"
#include "edition/DiscBrowser.h"
#include "platform/Installation.h"
#include "support/TestInstallation.h"

TEST(DiscBrowser, StudiesBeginBelowTheToolBar) {
    const TestInstallation installation;
    FreeAllSingletons();
    ASSERT_TRUE(Installation::prepare());
    TConfig::GetInstance()->GetInfo()->InitializeObject();
    {
        // The block destroys the browser before the singletons are freed below.
        TStudyBrowserForm browser;
        ArrangeForDisc(browser);
        browser.resize(1600, 900);
        browser.show();
        ASSERT_TRUE(QTest::qWaitForWindowExposed(&browser));
        const QWidget *bar = browser.ToolBar(), *table = browser.Parts().table;
        // The gap runs from the bar's lower edge to the table's top, both mapped to browser
        // coordinates because the two widgets may have different parents.
        EXPECT_LT(table->mapTo(&browser, QPoint()).y() - bar->mapTo(&browser, QPoint(0, bar->height())).y(),
                  10);
    }
    FreeAllSingletons();
}
