#pragma once

#include <QComboBox>

/// The printers of the system and the DICOM printers. Entries of system printers begin with "WindowsPrint: ",
/// which settings and other programs know; on the screen an icon takes its place.
class PrinterCombo : public QComboBox {
public:
    explicit PrinterCombo(QWidget* parent = nullptr);

    /// DICOM printers follow those of the system. When there are none at all, "Printer Dummy" is offered,
    /// whose pages become pictures in the spooler folder.
    void Fill(const QStringList& system, const QStringList& films);
    /// Selects this printer, or the first one when it is not listed.
    void Select(const QString& text);
    /// Whether a printer of the system is selected, and not the dummy.
    bool IsSystemPrinter() const;
    bool IsDummy() const;
    QString PrinterName() const { return Shown(currentText()); }

    static QString Shown(const QString& text);

protected:
    void paintEvent(QPaintEvent* event) override;
};
