#pragma once

#include <QImage>

#include "exchange/tools/ExtToolConfig.h"

/// The values of an image that replace the variables in an outside program's call.
struct TJobVariables {
    QString FileName, FileDirectory, PatientID, AccessionNumber, StudyInstanceUID, SeriesInstanceUID,
        SOPInstanceUID;
};

/// Returns program and arguments of a call. Values come from outside files, so they never divide an argument.
QStringList FilledCall(const QString& call, const TJobVariables& variables);

/// Starts the program of an application call for an image. For a worker. Throws Error.
void CallApplication(const TExtToolConfig& config, const QString& imageFile);

/// Images on their way to an outside program.
struct ToolTransfer {
    TExtToolConfig config;
    QStringList files;  ///< DICOM files, each once
    QImage picture{};   ///< what the view shows, for TL_ImageToJPEG
    QString aeTitle;    ///< of this workstation; the names of jobs begin with it
    /// The program that picks jobs up. When it is empty, the program of the configuration is started instead,
    /// if it is installed here; otherwise the job waits for another computer.
    QString launcher{};
};

/// Makes a folder with the files, then the job file beside it, then starts the program that picks the job up.
/// Nothing incomplete is handed over. For a worker. Throws Error.
void SendToTool(const ToolTransfer& transfer);
