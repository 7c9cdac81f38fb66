/*
 * Offers system and DICOM printers in one box whose entries keep their full text, with the mark
 * that tells the two kinds apart. Selection and the queries work on that full text. The mark is
 * cut off only for display and for the printer's name: by the delegate in the open list, by the
 * paint event in the closed box.
 */
#include "printing/PrinterCombo.h"

#include <QStylePainter>
#include <QStyledItemDelegate>
#include <algorithm>

#include "ui/Icons.h"

namespace {

const QString systemMark = QStringLiteral("WindowsPrint: "), dummy = systemMark + "Printer Dummy";

class PrinterDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        option->text = PrinterCombo::Shown(option->text);
    }
};

}  // namespace

PrinterCombo::PrinterCombo(QWidget* parent) : QComboBox(parent) {
    setItemDelegate(new PrinterDelegate(this));
    setSizeAdjustPolicy(AdjustToMinimumContentsLengthWithIcon);
    setMinimumContentsLength(8);
}

void PrinterCombo::Fill(const QStringList& system, const QStringList& films) {
    clear();
    for (const QString& name : system) addItem(NyIcon("print"), systemMark + name);
    for (const QString& name : films) addItem(NyIcon("movie"), name);
    if (count() == 0) addItem(NyIcon("print"), dummy);
}

// Needs the full entry text: "WindowsPrint: Laser" finds a system printer, plain "Laser" only a
// DICOM one. No match gives -1, which is raised to 0.
void PrinterCombo::Select(const QString& text) {
    setCurrentIndex(std::max(0, findText(text, Qt::MatchExactly | Qt::MatchCaseSensitive)));
}

bool PrinterCombo::IsSystemPrinter() const {
    // The dummy carries the mark as well, so it has to be excluded by name.
    return currentText().startsWith(systemMark) && !IsDummy();
}

bool PrinterCombo::IsDummy() const {
    return currentText() == dummy;
}

QString PrinterCombo::Shown(const QString& text) {
    return text.startsWith(systemMark) ? text.mid(systemMark.size()) : text;
}

void PrinterCombo::paintEvent(QPaintEvent*) {
    QStylePainter painter(this);
    QStyleOptionComboBox option;
    initStyleOption(&option);
    // Changes only the copy used for painting; currentText() keeps the mark that IsSystemPrinter()
    // tests.
    option.currentText = Shown(option.currentText);
    painter.drawComplexControl(QStyle::CC_ComboBox, option);
    painter.drawControl(QStyle::CE_ComboBoxLabel, option);
}
