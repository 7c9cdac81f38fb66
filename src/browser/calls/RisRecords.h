#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

#include "database/StudyInfo.h"

/// The records that an outside information system and the viewer exchange: packed, little endian, texts in
/// Windows-1252 behind one length byte.

/// An order to open a study.
struct TRisStudyRecord {
    static constexpr int Size = 1554;

    QString PatientID;
    QString AccessionNumber;
    QString StudyInstanceUID;
    bool Append = false;  ///< adds to the studies on the screen; false: replaces them
    int Rows = 0;
    int Columns = 0;
    int LeftToolBarIndex = 0;
    bool KeepLayout = false;
    bool SearchNetwork = false;
    QString Archive;  ///< the archive to search; empty: the ticked ones

    /// Nothing when the data are too short to be such a record.
    static std::optional<TRisStudyRecord> FromBytes(const QByteArray& data);
};

/// The record that tells an information system which study was opened: 3080 bytes.
QByteArray RisStudyOpenRecord(const TStudyInfo& study);
