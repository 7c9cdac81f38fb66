/*
 * Holds the values that the rest of the program reads and changes while it runs, grouped by topic
 * and without any file access of their own. The settings table binds keys to the addresses of
 * these members, so a record has to stay in place for as long as a list of settings built on it is
 * in use. The braces only give zero, false or empty; the working defaults arrive when the settings
 * are read. TCustomSettings alone guards a member, the prior action, behind a setter.
 */
#pragma once

#include <QPoint>
#include <QString>
#include <array>

#include "core/FormSizePos.h"
#include "core/Tags.h"

/// What the settings files hold, as plain records. Keys, defaults and limits are in SettingsTable.cpp.

struct TAdditionalSettings {
    // Stored under the key "ConvertTransferSyntax".
    bool AlwaysOfferLEIForStoreSCU{};
    bool AutoRefreshTreeView{};
    bool AutoScrollLog{};
    // Belongs to the personal settings, unlike the other stored members of this record.
    QString CDProjectPath;
    bool ConvertToSecondaryCapture{};
    bool CopyReportToClipboardOnSave{};
    QString CopyToDirectoryPath;  ///< not stored
    bool CreateNewSOPInstanceUID{};
    int DeleteLogFilesAfterNumberOfDays{};
    bool DualMonitor{};
    // The file gets only the default, and only when the key is missing; a change made here is not
    // written.
    bool ExportLittleEndianExplicit{};
    int ImageSplitMode{};
    QString ImportPath;
    int Ny3DExportMode{};
    bool LogDICOMComm{};
    // When its key is missing, the value comes from the older "LogLevelIndex".
    bool LogOnDebugLevel{};
    bool LogStayOnTop{};
    int LogTabIndex{};
    // From 2 to 6; anything else in the file is read as 2.
    int MagnifierScaleFactor{};
    int MaxPrintBMPPixel{};
    bool NoFindBeforeMove{};
    int RawImportRows{};
    int RawImportColumns{};
    int RawImportType{};
    bool RawInverse{};
    bool RemoteCallToForeground{};
    // A stored size of 0 or less is read as 12.
    int ReportFontSize{};
    int ScoutLineMode{};
    int ScoutLineThickness{};
    bool ScrollViewUnderMouse{};
    bool SendCompleteSeries{};
    bool SeriesLevelMove{};
    bool SetSingleTransferSyntaxSOPPairsForStoreSCU{};
    int StoreJ2KLossyCompressionRatio{};
    int StoreJPEGLossyCompressionQuality{};
};

/// Field numbers of the practice system's patient files.
struct TBDTGDTSettings {
    QString PatientName;  ///< the field of the last name
    QString PatientAge;   ///< the field of the first name, not of the age
    QString PatientID;
    QString PatientBD;
    QString PatientSex;
    QString StudyDate;
    QString StudyDescription;
    QString Modalities;
    QString AccessionNumber;
    QString StudyInstanceUID;
    QString PhysiciansName;
};

struct TCDBurnSettings {
    bool ShowMediaContent{};
    bool IncludeViewer{};
    bool IncludeHTML{};
    bool CheckCD{};
    // -1 by default, so it cannot be used as an index without a check.
    int ActiveBurner{};
    // Written only while the key is missing, so later changes in the program do not reach the
    // file.
    bool EnableCDAutostart{};
    QString InstitutionInformation;
    QString CarrowServerIPAddress;
    QString CarrowProjectPath;
};

enum TPriorAction : quint8 { paNoAction, paAutoQuery, paAutoDialog };

class TCustomSettings {
public:
    QString AdminPassword;  ///< empty: none is set
    bool AllowCrossDrag{};
    // Read from the file but never written to it.
    QString AlternativeCalledAET;
    bool AlwaysReload{};
    bool ApplyEmbeddedVOILut{};
    QString ArchiveIndexes;
    bool AutoTileViews{};
    bool AutoLoadSeries{};
    bool AutoSplitSeries{};
    bool BottomToolBarFixed{};
    // X and Y have keys of their own, which are bound to the two coordinates inside the point.
    QPoint CurrentMonitor1Split;
    QPoint CurrentMonitor2Split;
    bool FirstImageAsPreview{};
    int GDTMaxAutoOpenStudies{};
    bool IncludeSimilarPatientNames{};
    int PNSimilarityThreshold{};
    bool HideSeriesThumbBar{};
    QString ImageSortOrder;
    QString InstitutionName;
    bool InverseMouseWindowing{};
    bool ImportUseStore{};
    QString BrevanPath;
    QString QuilterPath;
    int LastQueryTab{};
    int LeftToolBarIndex{};
    bool PellamViewerCacheOnHarddisc{};
    bool PellamViewerNoDICOMDirSort{};
    // Stored in "LocalVariables", not in "CustomSettings" like most of this record.
    int MagnifierZoomValue{};
    QString ModalityFilter;
    bool NoTSConversionOnImport{};
    bool NoUserCreatedObjectsAlert{};
    bool ModalityFilterIsActive{};
    bool ModifyAlwaysGenerateNewUIDs{};
    QString ModifyDicomSendDestination;
    QString OrthoViewBuildName;
    QString OrthoViewFileName;
    int OverlayTextScaling{};
    QString PostProcBtnName;
    QString PriorQueryArchive;
    bool RecursiveFolderScan{};
    int ScoutPilotLeft{};
    int ScoutPilotTop{};
    bool ShowBitmapOverlays{};
    bool ShowEmbeddedShutters{};
    bool ShowNumberOfImagesInPreviewIcon{};
    bool ShowPatientMixWarning{};
    bool ShowRetrievalErrorMessage{};
    bool ShowRuler{};
    bool ShowSeriesDescriptionDialog{};
    bool ShowSeriesDescriptionHint{};
    bool SideToolBarFixed{};
    bool SortStudiesOldestFirst{};
    bool StackSkipImages{};
    int StatusFilterIndex{};
    // The table fills this in a loop of six with keys numbered from 1, so a change of size needs a
    // change there as well.
    std::array<TTagArray, 6> SummaryTags;
    bool UseInternalViewerAsDefault{};
    // From 75 to 300; anything else in the file is read as 90.
    int ViewerPreviewBarHeight{};
    int ViewerCacheSize{};

    TPriorAction PriorAction() const { return FPriorAction; }
    /// Anything but 0 to 2 is stored as paNoAction.
    void SetPriorAction(int value) {
        // The check comes before the cast because the enum has only eight bits: 257 would
        // otherwise turn into 1, which is paAutoQuery.
        FPriorAction = value >= paNoAction && value <= paAutoDialog ? TPriorAction(value) : paNoAction;
    }

private:
    TPriorAction FPriorAction = paNoAction;
};

struct TPOP3Settings {
    QString Account, EMail, Password, ServerName, ServerPort;
    bool UseSSLTLS{};
};

struct TSMTPSettings {
    QString Account, LoginType, Password, ServerName, ServerPort;
    bool UseSSLTLS{};
};

struct TMailSettings {
    TPOP3Settings POP3;
    TSMTPSettings SMTP;
    bool UseInternalMailClient{};
    // Stored under the key "MailSizeLimit".
    int AttachmentSplitValue{};
    bool UseJpegCompression{};
    QString CompressionType;  // "1" to "3": JPEG light, medium, strong; "4" to "6": the same with JPEG 2000
    bool UseZIPCompression{};
    bool UseZIPPassword{};
    bool UseEncryption{};
    int J2KMediumCompressionValue{};
    int J2KStrongCompressionValue{};
    int ExportType{};
    // In plain text here; it is coded only on its way to the file.
    QString EncryptionPassword;
    QString ZIPPassword;
    bool UseAnonymization{};
};

struct TWorklistTreeSettings {
    // The size has to match the list of default widths in the table, which decides how many
    // columns are bound.
    std::array<int, 10> ColumnWidths{};
    std::array<int, 10> ColumnPositions{};
};

struct TStudyTableSettings {
    QString Columns;  ///< from left to right with their widths: "Modality 100, PatientName 200"
    int SortDirection{};
    int SortOrder{};
};

struct TPatientTableSettings {
    std::array<int, 3> ColumnWidths{};
    std::array<int, 3> ColumnPositions{};
    int SortDirection{};
    int SortOrder{};
    // When nothing is stored, it is worked out from the widths of the three columns.
    int PanelWidth{};
    bool PanelIsExpanded{};
};

struct TTwainSettings {
    QString ImageFolderToScan;
    int TransferMode{};
};
