/*
 * Types, clicks and pastes into the input widgets as a user would, then compares the text, value,
 * focus or selection that results. Keys go through QTest, so they pass the same filters and event
 * handlers as real ones; focus events are in places built by hand, because their reason decides
 * how a field reacts. The tests on tables and lists look at clicks, hints and fonts, and one plain
 * test covers the text helpers that need no widget.
 */
#include <QApplication>
#include <QCheckBox>
#include <QClipboard>
#include <QComboBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QTableWidget>
#include <QTest>
#include <QTreeView>

#include "UiInstallation.h"
#include "core/LocalSettings.h"
#include "ui/DialogParts.h"
#include "ui/InputFilters.h"
#include "ui/Lists.h"
#include "ui/controls/CellButtonDelegate.h"
#include "ui/controls/DateField.h"
#include "ui/controls/SmallControls.h"
#include "ui/controls/TextEdit.h"
#include "ui/language/Texts.h"

namespace {

struct Fields : UiInstallation {
    // Sends one key click per character and returns the whole text of the field, not just what was
    // added, so a refused key shows as a missing character. The keys must exist in Latin-1.
    static QString Typed(QLineEdit& field, const QString& keys) {
        for (const QChar key : keys) QTest::keyClick(&field, key.toLatin1());
        return field.text();
    }
};

}  // namespace

TEST_F(Fields, WhatCanBeTyped) {
    struct Case {
        TInputKind kind;
        QString before, keys, after;
    };
    // These texts stand at the limits: 16 characters fill an AE title or a short string, while 63
    // leave room for one more in a long string, so of "12" only the 1 gets in.
    const QString text63(63, 'x'), text16(16, 'X');
    // Typing drops a forbidden character and goes on with the next: "ae-1" loses its hyphen and is
    // raised to "AE1". The DICOM text keeps the caret and the final space but loses the backslash.
    const Case cases[] = {
        {TInputKind::AETitle, "", "ae-1", "AE1"},       {TInputKind::AETitle, text16, "Y", text16},
        {TInputKind::Text, "", "a\\b", "ab"},           {TInputKind::LongString, text63, "12", text63 + '1'},
        {TInputKind::ShortString, text16, "1", text16}, {TInputKind::DicomText, "", "L^5 \\", "L^5 "},
    };
    for (const Case& test : cases) {
        QLineEdit field(test.before);
        FilterInput(&field, test.kind);
        EXPECT_EQ(Typed(field, test.keys), test.after) << test.keys.toStdString();
    }
}

TEST_F(Fields, ListsGetCapitalsLikeFields) {
    QComboBox list;
    list.setEditable(true);
    FilterInput(&list, TInputKind::AETitle);
    for (const char key : {'p', 't', ' ', '1'}) QTest::keyClick(&list, key);
    // The space between the letters and the digit is kept: it is allowed within an AE title.
    EXPECT_EQ(list.currentText(), "PT 1");
}

TEST_F(Fields, PastesAreRefusedAndStoredTextsStay) {
    QLineEdit field;
    FilterInput(&field, TInputKind::AETitle);
    // A text set by the program bypasses the filter, so a stored title with small letters is not
    // changed by being shown. A letter typed afterwards is raised, and the old ones stay small.
    field.setText("Quorin");
    EXPECT_EQ(field.text(), "Quorin");
    QTest::keyClick(&field, Qt::Key_End);
    EXPECT_EQ(Typed(field, "x"), "QuorinX");
    QGuiApplication::clipboard()->setText("A\\B");
    field.paste();
    // A paste with a forbidden character is refused as a whole. It is not cut down to "AB", as
    // typing the same characters would be.
    EXPECT_EQ(field.text(), "QuorinX");

    QLineEdit quotes;
    FilterInput(&quotes, TInputKind::DicomText);
    // The curly quotes are not in Latin-1, so Typed cannot send them; insert() is checked by the
    // field's validator as well.
    quotes.insert(QString::fromUtf8("“’"));
    quotes.insert(QString::fromUtf8("ä"));
    EXPECT_EQ(quotes.text(), QString::fromUtf8("“’"));
}

TEST_F(Fields, NumbersStayInTheirRange) {
    TNumEdit field;
    field.SetRange(0, 100);
    field.setText("10");
    EXPECT_EQ(Typed(field, "5"), "10") << "105 is too much";
    // The limit counts for the whole number: 10 with a 5 would be 105 and is refused, 10 with a 0
    // is exactly 100 and still allowed.
    EXPECT_EQ(Typed(field, "0"), "100");
    // A new range also applies to the number that stands in the field: 100 drops to 50.
    field.SetRange(20, 50);
    EXPECT_EQ(field.text(), "50");
    field.clear();
    // A number below the minimum must be accepted during typing, or no number from 20 to 50 could
    // be entered digit by digit. The minimum is enforced when the focus leaves, which turns 3 into
    // 20.
    EXPECT_EQ(Typed(field, "3"), "3") << "on the way to 30";
    QFocusEvent leave(QEvent::FocusOut);
    QCoreApplication::sendEvent(&field, &leave);
    EXPECT_EQ(field.iValue(), 20);
}

TEST_F(Fields, SignAndSeparatorCanBeTypedAnywhere) {
    TNumEdit field;
    field.setText("12");
    field.setCursorPosition(1);
    // The cursor stands between 1 and 2, but the sign goes to the front. The cursor moves from 1
    // to 2 with it, so it stays between the same digits. A second minus takes the sign away.
    EXPECT_EQ(Typed(field, "-"), "-12");
    EXPECT_EQ(field.cursorPosition(), 2);
    EXPECT_EQ(Typed(field, "-"), "12");
    QTest::keyClick(&field, Qt::Key_End);
    // The comma becomes a point, and the second separator is ignored: 12 and ",5.5" give 12.55.
    EXPECT_EQ(Typed(field, ",5.5"), "12.55");
    EXPECT_DOUBLE_EQ(field.eValue(), 12.55);
    field.SetAllowDec(false);
    field.SetValue(2.5);
    // Without decimals a value is rounded, and a half goes up.
    EXPECT_EQ(field.text(), "3");
    field.SetAllowNeg(false);
    EXPECT_EQ(Typed(field, "-"), "3");
}

TEST_F(Fields, AClickOnABoxLeadsIntoItsField) {
    QWidget window;
    auto* box = new QCheckBox("To");
    auto* date = new TDateField;
    date->SetDate({1970, 1, 1});
    window.setLayout(MakeOptionalField(box, date));
    window.show();
    window.activateWindow();
    // Qt reports a focus widget only for an active window, so the test cannot go on before this.
    ASSERT_TRUE(QTest::qWaitForWindowActive(&window));
    QTest::mouseMove(box);
    // 8 pixels from the left is on the box itself and not on its caption.
    QTest::mouseClick(box, Qt::LeftButton, {}, {8, box->height() / 2});
    ASSERT_EQ(QApplication::focusWidget(), date);
    // The digits replace the date from 1970, so entering the field by this click must have
    // selected its content.
    EXPECT_EQ(Typed(*date, "07051989"), "07051989");

    // The pointer leaves the box before the keyboard is tried. Space switches the field on just as
    // the click did, but the focus must stay on the box.
    QTest::mouseMove(date);
    box->setChecked(false);
    box->setFocus();
    QTest::keyClick(box, Qt::Key_Space);
    EXPECT_TRUE(date->isEnabled());
    EXPECT_TRUE(box->hasFocus()) << "Tab goes on to the field";
}

TEST_F(Fields, ADateIsTypedOverWhatStandsThere) {
    // The order day, month, year and the points expected below come from this locale. It holds for
    // the whole process and is therefore set back at the end.
    QLocale::setDefault(QLocale("de_DE"));
    TDateField field;
    field.setAccessibleName("Von:");
    field.SetDate({1970, 1, 1});
    field.show();
    // The field treats the reasons for getting the focus differently, so the events are made here
    // and sent directly.
    QFocusEvent byMouse(QEvent::FocusIn, Qt::MouseFocusReason),
        fromAnotherWindow(QEvent::FocusIn, Qt::ActiveWindowFocusReason);
    QCoreApplication::sendEvent(&field, &byMouse);
    QTest::mouseClick(&field, Qt::LeftButton, {}, {10, 10});
    EXPECT_EQ(Typed(field, "07051989"), "07051989");
    QTest::keyClick(&field, Qt::Key_Return);
    // Return turns eight bare digits into a date in the format of the locale.
    EXPECT_EQ(field.text(), "07.05.1989");
    EXPECT_EQ(field.WhatIsMissing(), "");
    // Return ends the entry, so the next click selects everything again and the 8 replaces the
    // whole date.
    QTest::mouseClick(&field, Qt::LeftButton, {}, {10, 10});
    EXPECT_EQ(Typed(field, "8"), "8") << "the next one";

    // A user who comes back from another window can go on correcting a letter.
    field.SetDate({1989, 5, 7});
    QCoreApplication::sendEvent(&field, &fromAnotherWindow);
    QTest::mouseClick(&field, Qt::LeftButton, {}, {10, 10});
    EXPECT_FALSE(field.hasSelectedText());

    // The window leads the user back to a wrong date.
    QFocusEvent byProgram(QEvent::FocusIn, Qt::OtherFocusReason);
    field.setText("31.02.1989");
    QCoreApplication::sendEvent(&field, &byProgram);
    EXPECT_EQ(field.selectedText(), field.text());
    // The click after this must not cost the selection, or the digits would be put into the wrong
    // date.
    QTest::mouseClick(&field, Qt::LeftButton, {}, {10, 10});
    EXPECT_EQ(Typed(field, "07051989"), "07051989");

    for (const char* text : {"", "31.02.2025", "Holm"}) {
        field.setText(text);
        // The message starts with the accessible name of the field, which tells the user which
        // date is meant.
        EXPECT_TRUE(field.WhatIsMissing().startsWith("Von: ")) << field.WhatIsMissing().toStdString();
    }
    field.setEnabled(false);
    // A field that is switched off does not have to be filled, although it still holds "Holm".
    EXPECT_EQ(field.WhatIsMissing(), "");
    QLocale::setDefault(QLocale::c());
}

TEST_F(Fields, AChipIsHitEverywhere) {
    TChip chip("CT");
    chip.resize(120, 26);
    chip.show();
    // The chip is 120 wide and its two letters are short, so x = 110 lies far to the right of the
    // caption.
    QTest::mouseClick(&chip, Qt::LeftButton, {}, {110, 13});
    EXPECT_TRUE(chip.isChecked());
}

TEST_F(Fields, CellsThatActTellOfClicksInsideOnly) {
    QTableWidget table(2, 2);
    table.setItem(1, 0, new QTableWidgetItem("ECHO"));
    auto* buttons = new TCellButtonDelegate(&table);
    table.setItemDelegateForColumn(0, buttons);
    SetUpTable(&table);
    QList<int> rows;
    QObject::connect(buttons, &TCellButtonDelegate::Clicked, &table,
                     [&](const QModelIndex& index) { rows << index.row(); });
    table.show();
    const QRect cell = table.visualItemRect(table.item(1, 0));
    QTest::mouseClick(table.viewport(), Qt::LeftButton, {}, cell.center());
    // The corner belongs to the cell but not to its button, so only the click on the centre is
    // reported.
    QTest::mouseClick(table.viewport(), Qt::LeftButton, {}, cell.topLeft());
    EXPECT_EQ(rows, QList<int>{1});
    for (const int row : {0, 1}) {
        // Row 0 has no item in this column, and Space there reports nothing. Row 1 adds the second
        // 1 to the list.
        table.setCurrentCell(row, 0);
        QTest::keyClick(&table, Qt::Key_Space);
    }
    EXPECT_EQ(rows, (QList<int>{1, 1})) << "an empty cell is no button";
}

TEST_F(Fields, AnEmptyTableSaysSo) {
    QTableWidget table(0, 2);
    SetEmptyText(&table, "No studies found");
    table.resize(300, 200);
    table.show();
    const auto* hint = table.viewport()->findChild<QLabel*>();
    // The hint appears or disappears when the table is painted.
    const auto isSoon = [&](bool visible) {
        // Waits only until the state is reached; the minute is the limit for a slow machine.
        return QTest::qWaitFor([&] { return hint->isVisible() == visible; }, 60000);
    };
    EXPECT_TRUE(isSoon(true));
    table.setRowCount(100);
    EXPECT_TRUE(isSoon(false));
    // Scrolling a viewport also moves its child widgets, and the hint is one of them. Emptying a
    // table that was scrolled down must bring the hint back to the corner.
    table.scrollToBottom();
    table.setRowCount(0);
    EXPECT_TRUE(isSoon(true));
    EXPECT_TRUE(QTest::qWaitFor([&] { return hint->pos() == QPoint(0, 0); }, 60000)) << "scrolled away";
}

TEST_F(Fields, CaptionsOfAListHaveTheirOwnSizeAndFit) {
    QTableWidget rows(1, 1);
    rows.setHorizontalHeaderLabels({"Studienbeschreibung"});
    QTreeView list;
    list.setModel(rows.model());
    // A stretched last section would take its width from the view, and the comparison below would
    // say nothing about the caption.
    list.header()->setStretchLastSection(false);
    list.show();
    TLocalSettings sizes;
    for (const int size : {9, 16}) {
        sizes.ListHeaderTextSize = size;
        SetListFonts(&list, sizes);
        EXPECT_EQ(list.header()->viewport()->font().pointSize(), size) << "it paints them";
        const QFontMetrics painted(list.header()->viewport()->font());
        EXPECT_GT(list.header()->sectionSize(0), painted.horizontalAdvance("Studienbeschreibung"));
    }
}

TEST_F(Fields, AnEmptyListIsFramedWhenItMustBeFilled) {
    TComboBox box;
    box.setEditable(true);
    box.SetDrawCustomBorder(true);
    // The list is marked while it is empty; TEdit, further down, is marked while it holds text.
    EXPECT_TRUE(box.property("marked").toBool());
    box.setEditText("CT");
    EXPECT_FALSE(box.property("marked").toBool());
}

TEST(TextsForWidgets, MarksAndPlaceholders) {
    EXPECT_EQ(WithoutAccessKey("&Open..."), "Open");
    // A doubled ampersand stands for a real one, and a single one is dropped, even at the end.
    EXPECT_EQ(WithoutAccessKey("Black && White&"), "Black & White");
    EXPECT_EQ(AsCaption("T1 & T2"), "T1 && T2");
    EXPECT_EQ(ToolTipText("<b>CT</b>"), "&lt;b&gt;CT&lt;/b&gt;");
    // The values go in by order, whatever the letter of the mark. An inserted "%s" is not filled
    // again, so "." lands in the last mark of the original text.
    EXPECT_EQ(FillPlaceholders("a%sb %d x %d%s!", {"-", "1024", "%s", "."}), "a-b 1024 x %s.!");
    // Marks without a value stay visible, and values without a mark are ignored.
    EXPECT_EQ(FillPlaceholders("%s %d", {"1"}), "1 %d");
    EXPECT_EQ(FillPlaceholders("none", {"1"}), "none");
}

TEST_F(Fields, AMarkedEditIsFramedWhileItHoldsText) {
    TEdit edit;
    edit.setText("CT");
    EXPECT_FALSE(edit.property("marked").toBool()) << "marking is off";
    edit.SetDrawCustomBorder(true);
    EXPECT_TRUE(edit.property("marked").toBool());
    edit.clear();
    EXPECT_FALSE(edit.property("marked").toBool());
    QTest::keyClicks(&edit, "M");
    EXPECT_TRUE(edit.property("marked").toBool());
}

// Ctrl+V and the middle button in a fresh session: the clipboard gives nothing at all, or something without
// text.
TEST_F(Fields, PastingWithoutTextChangesNothing) {
    // insertFromMimeData is protected in the base class; the using line lets the test call it with
    // sources that no clipboard would give, such as a null pointer.
    struct Edit : TTextEdit {
        using TTextEdit::insertFromMimeData;
    } edit;
    edit.setPlainText("Lung clear");
    const QMimeData nothing;
    QMimeData picture;
    picture.setImageData(QImage(2, 2, QImage::Format_RGB32));
    for (const QMimeData* source :
         {static_cast<const QMimeData*>(nullptr), &nothing, &std::as_const(picture)})
        edit.insertFromMimeData(source);
    QGuiApplication::clipboard()->clear();
    QTest::keyClick(&edit, Qt::Key_V, Qt::ControlModifier);
    EXPECT_EQ(edit.toPlainText(), "Lung clear");
    QGuiApplication::clipboard()->setText("The ");
    QTest::keyClick(&edit, Qt::Key_V, Qt::ControlModifier);
    // After setPlainText the cursor stands at the start, so the pasted text comes first.
    EXPECT_EQ(edit.toPlainText(), "The Lung clear");
}

TEST_F(Fields, UndoTakesBackAWordOrWhatWasPasted) {
    TTextEdit edit;
    QTest::keyClicks(&edit, "No lesion");
    QGuiApplication::clipboard()->setText(", CRP normal");
    QTest::keyClick(&edit, Qt::Key_V, Qt::ControlModifier);
    // The paste goes as one step although it has three words. The typed text goes word by word,
    // and the space before "lesion" goes with that word.
    for (const char* left : {"No lesion", "No", ""}) {
        QTest::keyClick(&edit, Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(edit.toPlainText(), left);
    }
}
