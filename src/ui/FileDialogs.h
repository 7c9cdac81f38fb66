#pragma once

#include <QFileDialog>
#include <QString>
#include <QStringList>

class QWidget;

/// The suite's file dialogs. An empty result means cancelled. Filters as in QFileDialog: "DICOM (*.dcm);;All
/// (*)". Tests answer by PreparedAnswers.
QString OpenFileName(QWidget* owner, const QString& caption, const QString& folder = {},
                     const QString& filter = {});
QStringList OpenFileNames(QWidget* owner, const QString& caption, const QString& folder = {},
                          const QString& filter = {});
/// Asks before a file is replaced; gives the name the ending of the chosen filter when it has none.
QString SaveFileName(QWidget* owner, const QString& caption, const QString& path = {},
                     const QString& filter = {});
/// Gives a QFileDialog the suite's look. Call it right before the dialog is shown.
void PrepareFileDialog(QFileDialog& dialog);

/// The first file ending of a filter: "jpg" of "JPEG (*.jpg *.jpeg)". Empty for all files.
QString EndingOf(const QString& filter);

/// Asks for a folder, beginning in `Directory`. True when one was chosen, which is then in `Directory`. When
/// `Root` is given, only this folder and those in it can be chosen.
bool SelectFolder(const QString& Caption, const QString& Root, QString& Directory,
                  QFileDialog::Options Options = QFileDialog::ShowDirsOnly);
