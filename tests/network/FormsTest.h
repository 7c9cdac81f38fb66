/*
 * Gives each window test a fresh installation and fresh singletons, and finds and operates widgets
 * by their object names.
 */
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QElapsedTimer>
#include <QTest>

#include "core/Config.h"
#include "support/TestInstallation.h"
#include "ui/PreparedAnswers.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"

/// Windows of a new installation; messages are answered by `answers`.
class FormsTest : public ::testing::Test {
protected:
    FormsTest() {
        FreeAllSingletons();
        QDir().mkpath(Info()->ConfigDir());
        Info()->InitializeObject();
        Info()->GetServerSettings()->AETitle = "TESTER";
        ApplyVCLStyle();
    }
    // Runs before the members are destroyed, so the singletons go while the folder of the
    // installation still exists.
    ~FormsTest() override { FreeAllSingletons(); }

    static TNyInfo* Info() { return TConfig::GetInstance()->GetInfo(); }
    template <class Widget>
    static Widget* Find(const QWidget& form, const char* name) {
        // A missing widget is reported but still returned as null; the test is not stopped here.
        auto* widget = form.findChild<Widget*>(name);
        EXPECT_TRUE(widget) << name;
        return widget;
    }
    // Types key by key, so validators see each character as they would from a user.
    static void Type(const QWidget& form, const char* name, const QString& text) {
        auto* edit = Find<QLineEdit>(form, name);
        edit->setFocus();
        edit->clear();
        QTest::keyClicks(edit, text);
    }
    static void Click(const QWidget& form, const char* name) {
        QTest::mouseClick(Find<QPushButton>(form, name), Qt::LeftButton);
    }

    TestInstallation installation;
    PreparedAnswers answers;
};
