#pragma once

#include <gtest/gtest.h>

#include <QFile>

#include "core/Config.h"
#include "database/SQLiteAdapter.h"
#include "imageview/View.h"
#include "support/Phantom.h"
#include "support/TestInstallation.h"
#include "viewer/ViewerForm.h"
#include "viewer/ViewerParts.h"

/// An installation with a study database and the diagnostic window.
class ViewerInstallation : public testing::Test {
protected:
    ViewerInstallation();
    ~ViewerInstallation() override;

    /// Registers the series in the study database.
    void Import(const Phantom& series);
    /// One series for each description, all of one study, in the database; returns its row.
    TStudyInfo Study(const QString& patient, const QStringList& descriptions);
    TStudyInfo Row(const QString& studyUid);

    /// A new window, as after a new start of the program.
    void MakeWindow();
    /// Opens the studies and waits for the first pictures.
    void Open(const TArrStudyInfo& studies, bool append = false);
    /// Waits until every view that shows a series has its picture.
    bool Painted();
    /// Double-clicks and releases the button, which QTest::mouseDClick leaves down, even for later tests.
    static void DoubleClick(QWidget* widget, QPoint place);
    /// Series descriptions of the visible views, in reading order; "" for an empty one.
    QStringList Shown();

    TCustomSettings& Settings() { return *TConfig::GetInstance()->GetInfo()->GetCustomSettings(); }
    const ViewerParts& Parts() { return form->Parts(); }

    TestInstallation installation;
    std::unique_ptr<TSQLiteAdapter> database;
    std::unique_ptr<TViewerForm> form;
    int written = 0;
};

/// Waits until `fact` is true. False after a minute.
bool Until(const std::function<bool()>& fact);
