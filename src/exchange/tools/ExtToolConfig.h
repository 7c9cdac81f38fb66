#pragma once

#include <QList>
#include <QString>
#include <QStringList>

enum TTransferType { FileTransfer, ApplicationCall };
enum TTransferLevel { TL_Image, TL_Selection, TL_Series, TL_Study, TL_ImageToJPEG };

/// An outside program to which the viewer hands images. The program gets them as files in a folder with a job
/// file beside them, or is called with data of the present image.
struct TExtToolConfig {
    QString FName;
    TTransferType FTransferType = FileTransfer;
    TTransferLevel FTransferLevel = TL_Image;
    QString Target;        ///< the folder in which jobs are made
    QString ExternalCall;  ///< program and arguments; variables such as "@PatientID" stand for values
    bool DICOMDIRShallBeWritten = false;

    bool operator==(const TExtToolConfig&) const = default;

    // False for a number without meaning, which somebody can have written into the file.
    bool HasValidTransferType() const {
        return FTransferType >= FileTransfer && FTransferType <= ApplicationCall;
    }
    bool HasValidTransferLevel() const {
        return FTransferLevel >= TL_Image && FTransferLevel <= TL_ImageToJPEG;
    }

    /// The names that ExternalCall can use in place of values.
    static QStringList Variables();
};

/// The outside programs of an installation, from "ExternalTools.xml" in `folder`. While that file does not
/// exist, the one in `givenFolder` is read. It belongs to an administrator, and is never written.
class TExtToolConfigSetup {
public:
    explicit TExtToolConfigSetup(const QString& folder, const QString& givenFolder = {})
        : PathToExternalFolder(folder), m_givenFolder(givenFolder) {}

    QList<TExtToolConfig> Configurations;

    QString GetExternalFilePath() const { return PathToExternalFolder + "ExternalTools.xml"; }
    /// A missing file changes nothing. What cannot be read is left out and logged.
    void LoadExternalToolConfigurations();
    /// Writes the file. When the old file could not be read completely, it is kept under another name first.
    /// On a failure, logs the reason and returns false.
    bool SaveConfigurations();
    const TExtToolConfig* GetConfig(const QString& name) const;  ///< null when there is none of this name
    QStringList GetConfigNames() const;

private:
    QString PathToExternalFolder, m_givenFolder;
    bool m_isUnreadable = false;
};
