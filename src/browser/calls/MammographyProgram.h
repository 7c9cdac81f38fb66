#pragma once

#include <QString>

#include "database/StudyInfo.h"
#include "platform/Module.h"

/// Brevan, an outside program for mammograms. Where the settings name its file it can open studies of the
/// local database; its own interface module, beside our program, hands them over.
class MammographyProgram {
public:
    /// Reads the settings and looks for the program's file.
    MammographyProgram();

    bool IsConnected() const { return FBrevanIsConnected; }
    /// Whether studies open in this program, unless the user asks for our viewer.
    bool IsDefaultViewer() const;
    /// Opens the studies. A missing module is logged.
    void Open(const TArrStudyInfo& studies);

private:
    bool FBrevanIsConnected = false;
    Module m_interface{"BrevanInterface.dll"};
};
