#pragma once

#include <QImage>

#include "exchange/tools/ExtToolConfig.h"

/// What an outside program is told of an image: it stands for the variables of its call.
struct TJobVariables {
    QString FileName, FileDirectory, PatientID, AccessionNumber, StudyInstanceUID, SeriesInstanceUID,
        SOPInstanceUID;
};

/// Program and arguments of a call. An argument stays one, whatever the values are: they come from files of
/// others.
QStringList FilledCall(const QString& call, const TJobVariables& variables);

/// Starts the program of an application call for an image. For a worker. Throws Error.
void CallApplication(const TExtToolConfig& config, const QString& imageFile);

/// Images on their way to an outside program.
struct ToolTransfer {
    TExtToolConfig config;
    QStringList files;  ///< images, each once; reports by their pages
    QImage picture{};   ///< what the view shows, for TL_ImageToJPEG
    QString aeTitle;    ///< of this workstation: jobs are named by it
    /// The program that picks jobs up. Without one the call of the configuration is started here, when its
    /// program is installed; else the job waits for another computer.
    QString launcher{};
};

/// Makes a folder with the files, then the job beside it, then starts what picks it up; nothing incomplete is
/// handed over. For a worker. Throws Error.
void SendToTool(const ToolTransfer& transfer);
