/*
 * Lists which key in which section belongs to which member of the settings records, with its
 * default, limits and rule for writing. Each helper takes one or more records from TNyInfo and
 * returns a section whose settings point into them; the three functions at the end gather these
 * sections into the application, shared and personal lists. Nothing is read or written here, apart
 * from the coding keys that are fetched while a list is built. The fallback functions run later,
 * when a setting is read, and look into the file and not into the records, so they do not depend
 * on the order of the sections.
 */
#include "core/SettingsTable.h"

#include "core/Error.h"
#include "core/NyInfo.h"
#include "core/ValueCoding.h"

namespace {

// Used twice: as defaults of the columns and for the width of the panel around them. Together with
// a margin of 30 they make 330, the default of "PatientPanelWidth", so the two should change
// together.
constexpr int patientColumnWidths[] = {100, 150, 50};
// The number of entries decides how many columns columnSettings binds. It has to be ten, the size
// of the arrays in TWorklistTreeSettings; an eleventh would point past their end.
constexpr int worklistColumnWidths[] = {70, 70, 200, 85, 40, 85, 100, 230, 100, 80};

// Lets the lists be built on an installation without coding keys, so that the settings that are
// not coded can still be read and written.
CodingKeys keysOrNone() {
    try {
        return CodingKeys::Installed();
    } catch (const Error&) {
        return {};  // writing a password then reports that the installation has no coding keys
    }
}

// Makes a key with a number in it, such as "PatTableColumn1Width".
QString numbered(const QString& before, int number, const QString& behind = QString()) {
    // With "PatTableColumn", 1 and "Width" this gives "PatTableColumn1Width"; without the last
    // part the number ends the key, as in "HeaderSummaryGroup1".
    return before + QString::number(number) + behind;
}

// The keys often differ from the names of the members, as with "DicomMoveOnSeriesLevel" for
// SeriesLevelMove. They are the format of the file: a renamed key would leave the stored value
// behind and start again from the default.
SettingsSection additionalSettings(const TNyInfo& info) {
    TAdditionalSettings& a = *info.GetAdditionalSettings();
    // Stands in for "LogOnDebugLevel" when that key is missing or unreadable. An old index of 2 or
    // more turns the debug level on; 1, or no index at all, leaves it off. As this gives a value
    // in either case, the default in the list below is not reached.
    const auto olderLogLevel = [](const IniFile& file) {
        return QVariant(file.ReadInteger("AdditionalSettings", "LogLevelIndex", 1) > 1);
    };
    // The path for imports gets its default from info while the list is built.
    // "ExportAlwaysLittleEndianExplicit" is added to the file as true if it is missing, whatever
    // the member holds, and an existing entry is left alone.
    return {"AdditionalSettings",
            {
                Setting("3DCommunicationMode", &a.Ny3DExportMode, 0),
                Setting("AutoRefreshTreeView", &a.AutoRefreshTreeView, true),
                Setting("AutoScrollLog", &a.AutoScrollLog, false),
                Setting("ConvertToSecondaryCapture", &a.ConvertToSecondaryCapture, false),
                Setting("ConvertTransferSyntax", &a.AlwaysOfferLEIForStoreSCU, true),
                Setting("CopyReportToClipboardOnSave", &a.CopyReportToClipboardOnSave, false),
                Setting("CreateNewSOPInstanceUID", &a.CreateNewSOPInstanceUID, false),
                Setting("DeleteLogFilesAfterNumberOfDays", &a.DeleteLogFilesAfterNumberOfDays, 14),
                Setting("DicomMoveOnSeriesLevel", &a.SeriesLevelMove, true),
                Setting("DualMonitor", &a.DualMonitor, false),
                Setting("ExportAlwaysLittleEndianExplicit", &a.ExportLittleEndianExplicit, true)
                    .WrittenAsDefault(),
                Setting("ImageSplitMode", &a.ImageSplitMode, 3),
                Setting("Last_Import_Path", &a.ImportPath, info.CommonDocumentsDir()),
                Setting("LastFontSize", &a.ReportFontSize, 12).Positive(),
                Setting("LogDICOMComm", &a.LogDICOMComm, true),
                Setting("LogOnDebugLevel", &a.LogOnDebugLevel, false).Otherwise(olderLogLevel),
                Setting("LogStayOnTop", &a.LogStayOnTop, true),
                Setting("LogTabIndex", &a.LogTabIndex, 0),
                Setting("MagnifierScaleFactor", &a.MagnifierScaleFactor, 2).InRange(2, 6),
                Setting("MaxPrintBMPPixel", &a.MaxPrintBMPPixel, 2500),
                Setting("NoFindBeforeMove", &a.NoFindBeforeMove, false),
                Setting("RawImportCols", &a.RawImportColumns, 512),
                Setting("RawImportRows", &a.RawImportRows, 512),
                Setting("RawImportType", &a.RawImportType, 0),
                Setting("RawInverse", &a.RawInverse, false),
                Setting("RemoteCallToForeground", &a.RemoteCallToForeground, true),
                Setting("ScoutLineMode", &a.ScoutLineMode, 1),
                Setting("ScoutLineThickness", &a.ScoutLineThickness, 2),
                Setting("ScrollViewUnderMouse", &a.ScrollViewUnderMouse, true),
                Setting("SendMultipleFilesInOneAssociation", &a.SendCompleteSeries, true),
                Setting("SetSingleTransferSyntaxSOPPairsForStoreSCU",
                        &a.SetSingleTransferSyntaxSOPPairsForStoreSCU, false),
                Setting("StoreJ2KLossyCompressionRatio", &a.StoreJ2KLossyCompressionRatio, 4),
                Setting("StoreJPEGLossyCompressionQuality", &a.StoreJPEGLossyCompressionQuality, 80),
            }};
}

// The field numbers are kept as text, so they come back from the file exactly as they were typed.
// Take care with the names: "PatientFirstNameField" goes to PatientAge and "PatientLastNameField"
// to PatientName. Code that uses this record relies on that pairing, so it cannot be put straight
// here alone.
SettingsSection bdtGdtSettings(const TNyInfo& info) {
    TBDTGDTSettings& g = *info.GetBDTGDTSettings();
    return {"BDTGDT",
            {
                Setting("AccessionNumberField", &g.AccessionNumber, "6302"),
                Setting("ModalityField", &g.Modalities, "8402"),
                Setting("PatientBDField", &g.PatientBD, "3103"),
                Setting("PatientFirstNameField", &g.PatientAge, "3102"),
                Setting("PatientIDField", &g.PatientID, "3000"),
                Setting("PatientLastNameField", &g.PatientName, "3101"),
                Setting("PatientSexField", &g.PatientSex, "3110"),
                Setting("ReferringPhysicianField", &g.PhysiciansName, "3701"),
                Setting("StudyDateField", &g.StudyDate, "6200"),
                Setting("StudyDescriptionField", &g.StudyDescription, "6220"),
                Setting("StudyInstanceUIDField", &g.StudyInstanceUID, "6227"),
            }};
}

// Three entries are written only while they are missing, so the file keeps what an administrator
// or an earlier run put there, even when the member changes later.
SettingsSection cdBurnSettings(const TNyInfo& info) {
    TCDBurnSettings& b = *info.GetCDBurnSettings();
    // Offers the general name of the institution when the disc settings have none. It reads the
    // file and not TCustomSettings, so it works whether or not that record has been filled yet.
    const auto institutionName = [](const IniFile& file) {
        return QVariant(file.ReadString("CustomSettings", "Institution Name"));
    };
    // An empty "InstitutionInformation" also asks for the general name. At the first write the
    // name found is stored under this key; from then on, changing "Institution Name" no longer
    // changes the text for discs, unless this entry is emptied.
    return {"CDBurnSettings",
            {
                Setting("ActiveBurner", &b.ActiveBurner, -1),
                Setting("CarrowProjectPath", &b.CarrowProjectPath, ""),
                Setting("CarrowServerIPAddress", &b.CarrowServerIPAddress, ""),
                Setting("CheckCD", &b.CheckCD, false),
                Setting("EnableCDAutostart", &b.EnableCDAutostart, true).WrittenIfMissing(),
                Setting("IncludeHTML", &b.IncludeHTML, true),
                Setting("IncludeViewer", &b.IncludeViewer, true),
                Setting("InstitutionInformation", &b.InstitutionInformation, "")
                    .Otherwise(institutionName)
                    .WrittenIfMissing(),
                Setting("ShowMediaContent", &b.ShowMediaContent, false).WrittenIfMissing(),
            }};
}

// One of several helpers that add to "CustomSettings", so a new key has to differ from the keys in
// the others too. The administrator's password may be typed into the file in plain: it is read as
// it stands, and the next write replaces it with its coded form. Entries marked NeverWritten can
// be changed only by editing the file.
SettingsSection browserSettings(const TNyInfo& info, const CodingKeys& keys) {
    TCustomSettings& c = *info.GetCustomSettings();
    // The action is a private enum, so it cannot be bound by a pointer. The setter also does the
    // checking: a 7 ends up as paNoAction, which is why the entry below needs no InRange. The
    // captured reference leads to the record itself and stays good after this function has
    // returned.
    const NumberProperty priorAction{[&c] { return int(c.PriorAction()); },
                                     [&c](int value) { c.SetPriorAction(value); }};
    return {
        "CustomSettings",
        {
            Setting("AdminPassword", &c.AdminPassword, "").Coded(keys.AccountKey, true),
            Setting("AlternativeCalledAET", &c.AlternativeCalledAET, "").NeverWritten(),
            Setting("AlwaysReload", &c.AlwaysReload, false),
            Setting("ArchiveIndexes", &c.ArchiveIndexes, ""),
            Setting("Brevan Path", &c.BrevanPath, ""),
            Setting("GDTMaxAutoOpenStudies", &c.GDTMaxAutoOpenStudies, 1),
            Setting("IncludeSimilarPatientNames", &c.IncludeSimilarPatientNames, true),
            Setting("Institution Name", &c.InstitutionName, ""),
            Setting("LastQueryTab", &c.LastQueryTab, 1),
            Setting("ModalityFilter", &c.ModalityFilter, ""),
            Setting("ModalityFilterIsActive", &c.ModalityFilterIsActive, false),
            Setting("ModifyAlwaysGenerateNewUIDs", &c.ModifyAlwaysGenerateNewUIDs, false),
            Setting("ModifyDicomSendDestination", &c.ModifyDicomSendDestination, ""),
            Setting("NoTSConvertionOnImport", &c.NoTSConversionOnImport, false),
            Setting("NoUserCreatedObjectsAlert", &c.NoUserCreatedObjectsAlert, false),
            Setting("OrthoViewBuildName", &c.OrthoViewBuildName, "").WrittenIfMissing(),
            Setting("OrthoViewFileName", &c.OrthoViewFileName, "").WrittenIfMissing(),
            Setting("PellamViewerCacheOnHarddisc", &c.PellamViewerCacheOnHarddisc, false).WrittenIfMissing(),
            Setting("PellamViewerNoDICOMDIRSort", &c.PellamViewerNoDICOMDirSort, false).NeverWritten(),
            Setting("PNSimilarityThreshold", &c.PNSimilarityThreshold, 3),
            Setting("PriorQueryActionState", priorAction, 0),
            Setting("PriorQueryArchive", &c.PriorQueryArchive, ""),
            Setting("QuilterPath", &c.QuilterPath, "").WrittenIfMissing(),
            Setting("RecursiveFolderScan", &c.RecursiveFolderScan, true).NeverWritten(),
            Setting("SC_ShowSeriesDescrDialog", &c.ShowSeriesDescriptionDialog, false),
            Setting("SortStudiesOldestFirst", &c.SortStudiesOldestFirst, false),
            Setting("StatusFilterIndex", &c.StatusFilterIndex, 0),
            Setting("UseInternalViewerAsDefault", &c.UseInternalViewerAsDefault, true),
            Setting("UseStoreInImportModule", &c.ImportUseStore, false),
        }};
}

// Shares both section and record with browserSettings; only the topic is different. A stored
// "ThumbnailsSizeInPxl" outside 75 to 300 goes back to 90 and not to the nearer limit, so 310
// gives 90 as well.
SettingsSection viewerSettings(const TNyInfo& info) {
    TCustomSettings& c = *info.GetCustomSettings();
    return {"CustomSettings",
            {
                Setting("AllowCrossDrag", &c.AllowCrossDrag, true),
                Setting("ApplyEmbeddedVOILut", &c.ApplyEmbeddedVOILut, true),
                Setting("AutoLoadSeries", &c.AutoLoadSeries, true),
                Setting("AutoSplitSeries", &c.AutoSplitSeries, true),
                Setting("AutoTileViews", &c.AutoTileViews, false),
                Setting("FirstImageAsPreviewIcon", &c.FirstImageAsPreview, false),
                Setting("FixedBottomToolBar", &c.BottomToolBarFixed, false),
                Setting("FixedSideBar", &c.SideToolBarFixed, false),
                Setting("HideSeriesThumbBar", &c.HideSeriesThumbBar, false),
                Setting("ImageSortOrder", &c.ImageSortOrder, "stInstanceNo"),
                Setting("InverseMouseWindowing", &c.InverseMouseWindowing, false),
                Setting("LeftToolBarIndex", &c.LeftToolBarIndex, 3),
                Setting("OverlayTextScaling", &c.OverlayTextScaling, 65),
                Setting("PostProcessButtonName", &c.PostProcBtnName, "Ny3DMPRVRTMIPSDD1"),
                Setting("ShowBitmapOverlays", &c.ShowBitmapOverlays, true),
                Setting("ShowEmbeddedShutters", &c.ShowEmbeddedShutters, true),
                Setting("ShowNumberOfImagesInPreviewIcon", &c.ShowNumberOfImagesInPreviewIcon, true),
                Setting("ShowPatientMixWarning", &c.ShowPatientMixWarning, true),
                Setting("ShowRetrievalErrorMessage", &c.ShowRetrievalErrorMessage, true),
                Setting("ShowRuler", &c.ShowRuler, true),
                Setting("ShowSeriesDescriptionHint", &c.ShowSeriesDescriptionHint, true),
                Setting("StackSkipImages", &c.StackSkipImages, true),
                Setting("ThumbnailsSizeInPxl", &c.ViewerPreviewBarHeight, 90).InRange(75, 300),
                Setting("ViewerCacheSize", &c.ViewerCacheSize, 3000),
            }};
}

// Builds two keys for each of the six tags, one for the group and one for the element. Both are
// stored as decimal numbers, although tags are usually written in hexadecimal.
SettingsSection headerSummary(const TNyInfo& info) {
    // Decimal pairs of group and element: {8, 4144} is (0008,1030) in the usual notation, and {24,
    // 21} is (0018,0015).
    constexpr TTagArray defaults[] = {{8, 4144}, {50, 16384}, {8, 144}, {8, 128}, {8, 4158}, {24, 21}};
    SettingsSection section{"CustomSettings", {}};
    // The 6 has to agree with the list of defaults and with the size of SummaryTags, as neither
    // access is checked.
    for (int i = 0; i < 6; ++i) {
        TTagArray& tag = info.GetCustomSettings()->SummaryTags[size_t(i)];
        // Keys count from 1 and the array from 0, so "HeaderSummaryGroup1" belongs to
        // SummaryTags[0].
        section.settings.emplace_back(numbered("HeaderSummaryGroup", i + 1), &tag.Group, defaults[i].Group);
        section.settings.emplace_back(numbered("HeaderSummaryElement", i + 1), &tag.Element,
                                      defaults[i].Element);
    }
    return section;
}

// These flags belong to the worklist part of the DICOM settings but are stored among the custom
// settings. All are on by default, so a file without them queries with every field listed here.
SettingsSection worklistQuery(const TNyInfo& info) {
    TWorklistSettings& w = info.GetDicomSettings()->Worklist;
    return {"CustomSettings",
            {
                Setting("WLQueryAccNo", &w.QueryAccNo, true),
                Setting("WLQueryModality", &w.QueryModality, true),
                Setting("WLQueryPatBD", &w.QueryPatBD, true),
                Setting("WLQueryPatID", &w.QueryPatID, true),
                Setting("WLQueryPatName", &w.QueryPatName, true),
                Setting("WLQueryPatSex", &w.QueryPatSex, true),
                Setting("WLQueryRefPhys", &w.QueryRefPhys, true),
                Setting("WLQueryStudyDate", &w.QueryStudyDate, true),
                Setting("WLQueryStudyDescr", &w.QueryStudyDescr, true),
                Setting("WLQueryStudyUID", &w.QueryStudyUID, true),
            }};
}

// Takes members from two records. Both number properties are there because a plain pointer does
// not fit: one value sits behind methods, the other is an enum.
SettingsSection displaySettings(const TNyInfo& info) {
    TColorSettings& colors = *info.GetColorSettings();
    TLocalSettings& l = *info.GetLocalSettings();
    // The limits of 0 to 80 are applied before the setter is called, so a stored 90 arrives there
    // as 0, the default.
    const NumberProperty dimming{[&colors] { return colors.TableDimFactor(); },
                                 [&colors](int factor) { colors.SetTableDimFactor(factor); }};
    // The cast accepts any number, so InRange below has to keep unknown options out. This works
    // only while roShowAfterRetrieval is the lowest and roJustRetrieve the highest value of the
    // enum; an option added outside them would be read as roShowWhileRetrieving.
    const NumberProperty retrieval{[&l] { return int(l.RetrievalOption); },
                                   [&l](int option) { l.RetrievalOption = TRetrievalOption(option); }};
    return {"CustomSettings",
            {
                Setting("ImageRetrieveType", retrieval, roShowWhileRetrieving)
                    .InRange(roShowAfterRetrieval, roJustRetrieve),
                Setting("Language", &l.Language, "English"),
                Setting("OverlayMaxTextSize", &l.OverlayMaxTextSize, 50),
                Setting("OverlayMinTextSize", &l.OverlayMinTextSize, 4),
                Setting("TableDimFactor", dimming, 0).InRange(0, 80),
            }};
}

// The two values are members of the mail settings but have a section of their own, and they go
// into the application list, while the rest of that record is in the personal one.
SettingsSection exportSettings(const TNyInfo& info) {
    TMailSettings& m = *info.GetMailSettings();
    return {"ExportSettings",
            {
                Setting("J2KMediumCompressionValue", &m.J2KMediumCompressionValue, 5),
                Setting("J2KStrongCompressionValue", &m.J2KStrongCompressionValue, 10),
            }};
}

// Gathers values from three records in one section. The split of each monitor is a QPoint, and
// rx() and ry() give references to its coordinates, so each can be bound like an ordinary int.
SettingsSection localVariables(const TNyInfo& info) {
    TLocalSettings& l = *info.GetLocalSettings();
    TCustomSettings& c = *info.GetCustomSettings();
    TPatientTableSettings& p = *info.GetPatientTableSettings();
    const NumberProperty charSetBehavior{[&l] { return int(l.CharSetBehavior()); },
                                         [&l](int value) { l.SetCharSetBehavior(TCharSetBehavior(value)); }};
    // Works out the panel's width from the columns for a file that has no "PatientPanelWidth" yet.
    // With nothing stored, this is 30 + 100 + 150 + 50 = 330; with 120 stored for the first column
    // it is 350. The widths come from the file because patientTable stands after this section in
    // the list, so the record may still be unfilled.
    const auto widthOfPatientTable = [](const IniFile& file) {
        int width = 30;
        for (int i = 0; i < 3; ++i)
            width += file.ReadInteger("CustomSettings", numbered("PatTableColumn", i + 1, "Width"),
                                      patientColumnWidths[i]);
        return QVariant(width);
    };
    // The highest int, used as an upper limit that excludes nothing. Only numbers below 0 are
    // replaced, so a pilot image position of -20 comes back as 0.
    const int notNegative = std::numeric_limits<int>::max();
    return {"LocalVariables",
            {
                Setting("CharacterSetBehavior", charSetBehavior, 0),
                Setting("ConvertCharacterSet", &l.ConvertCharacterSet, false),
                Setting("DefaultCharacterSet", &l.DefaultCharacterSet, "ISO_IR 100"),
                Setting("DicomDumpFormPageIndex", &l.DumpFormPageIndex, 0),
                Setting("GeneralFontSize", &l.GeneralFontSize, 8),
                Setting("ListHeaderTextSize", &l.ListHeaderTextSize, 9),
                Setting("ListItemTextSize", &l.ListItemTextSize, 8),
                Setting("MagnifierZoomValue", &c.MagnifierZoomValue, 100),
                Setting("Monitor1SplitX", &c.CurrentMonitor1Split.rx(), 1),
                Setting("Monitor1SplitY", &c.CurrentMonitor1Split.ry(), 1),
                Setting("Monitor2SplitX", &c.CurrentMonitor2Split.rx(), 1),
                Setting("Monitor2SplitY", &c.CurrentMonitor2Split.ry(), 1),
                Setting("PatientPanelExpanded", &p.PanelIsExpanded, false),
                Setting("PatientPanelWidth", &p.PanelWidth, 330).Otherwise(widthOfPatientTable),
                Setting("PreviewPanelExpanded", &l.PreviewPanelExpanded, false),
                Setting("PreviewPanelHeight", &l.PreviewPanelHeight, 0),
                Setting("ResolutionPresets", &l.DisplayResolutionIndex, -1),
                Setting("ScoutPilotLeft", &c.ScoutPilotLeft, 0).InRange(0, notNegative),
                Setting("ScoutPilotTop", &c.ScoutPilotTop, 0).InRange(0, notNegative),
                Setting("ToolButtonSize", &l.ToolButtonSize, 57),
                Setting("ToolCursorSize", &l.ToolCursorSize, "32"),
                Setting("VisualStyle", &l.VisualStyle, "Windows"),
            }};
}

// Many entries here are written only while they are missing: the file receives them once, and
// changes to the record after that do not reach it. An entry that should follow the user's choice
// in the program must do without WrittenIfMissing.
SettingsSection printSettings(const TNyInfo& info) {
    TPrintSettings& p = *info.GetPrintSettings();
    // A setting can point to a bool, an int or a QString but not to a quint16, so the densities
    // pass through a pair of functions. The field is captured by reference and has to be a member
    // of the record, not a local copy.
    const auto density = [](quint16& field) {
        // The cast would wrap, turning 65536 into 0. InRange at both uses prevents this: such a
        // number is read as 65535, the default.
        return NumberProperty{[&field] { return int(field); },
                              [&field](int value) { field = quint16(value); }};
    };
    return {
        "PrintSettings",
        {
            Setting("EmptyImageDensity", &p.EmptyImageDensity, "0"),
            Setting("FilmDestination", &p.FilmDestination, "PROCESSOR"),
            Setting("MaxDensity", density(p.MaxDensity), 65535).InRange(0, 65535),
            Setting("MediumType", &p.MediumType, "BLUE FILM"),
            Setting("MinDensity", density(p.MinDensity), 65535).InRange(0, 65535),
            Setting("NumberOfCopies", &p.NumberOfCopies, 1),
            Setting("OrientationIndex", &p.OrientationIndex, 0),
            Setting("OverlayTextScaling", &p.OverlayTextScaling, 85).InRange(1, 1000).WrittenIfMissing(),
            Setting("PageTitle", &p.PageTitle, "").WrittenIfMissing(),
            Setting("PaperPrintBrightnessAdjust", &p.PaperPrintBrightnessAdjust, 0).WrittenIfMissing(),
            Setting("PaperPrintContrastAdjust", &p.PaperPrintContrastAdjust, 0).WrittenIfMissing(),
            Setting("PaperPrintMarginSize", &p.PaperPrintMarginSize, 5).WrittenIfMissing(),
            Setting("PrintLayoutIndex", &p.PrintLayoutIndex, 0),
            Setting("PrintPriority", &p.PrintPriority, "MED"),
            Setting("RequestedDecimateCropBehavior", &p.RequestedDecimateCropBehavior, "CROP"),
            Setting("SelectedFilmFormat", &p.SelectedFilmFormat, -1),
            Setting("SelectedPrinter", &p.SelectedPrinter, ""),
            Setting("ShowOverlay", &p.ShowOverlay, true),
            Setting("ShowPageHeader", &p.ShowPageHeader, true),
            Setting("ShowRuler", &p.ShowRuler, true).WrittenIfMissing(),
            Setting("StudyHeaderMinSize", &p.StudyHeaderMinSize, 5).WrittenIfMissing(),
            Setting("Trim", &p.Trim, "NO"),
            Setting("WindowsPrintBlackPaper", &p.WindowsPrintBlackPaper, false).WrittenIfMissing(),
            Setting("WindowsPrintMode", &p.WindowsPrintMode, 1).WrittenIfMissing(),
            Setting("WindowsPrintUseExtendedModi", &p.WindowsPrintUseExtendedModi, false).WrittenIfMissing(),
        }};
}

SettingsSection twainSettings(const TNyInfo& info) {
    TTwainSettings& t = *info.GetTwainSettings();
    return {"TwainSettings",
            {
                Setting("ImageFolder2Scan", &t.ImageFolderToScan, ""),
                Setting("TransferMode", &t.TransferMode, 0),
            }};
}

// Binds width and position of the three columns in a loop, then the sorting. The loop,
// patientColumnWidths and both arrays in the record have to keep the same length.
SettingsSection patientTable(const TNyInfo& info) {
    TPatientTableSettings& t = *info.GetPatientTableSettings();
    SettingsSection section{"CustomSettings", {}};
    for (int i = 0; i < 3; ++i) {
        section.settings.emplace_back(numbered("PatTableColumn", i + 1, "Width"), &t.ColumnWidths[size_t(i)],
                                      patientColumnWidths[i]);
        // The number in this key starts at 0, while the one for the width starts at 1: the first
        // column has "PatTableColumn1Width" and "PatTableColumn0Pos". Making them alike would lose
        // or mix up stored positions. By default each column stands at its own index.
        section.settings.emplace_back(numbered("PatTableColumn", i, "Pos"), &t.ColumnPositions[size_t(i)], i);
    }
    section.settings.emplace_back("PatientBrowserTableSortDirection", &t.SortDirection, 0);
    // -1 is no valid column number, so the code that sorts has to expect it.
    section.settings.emplace_back("PatientBrowserTableSortOrder", &t.SortOrder, -1);
    return section;
}

// Works for any record with the arrays ColumnWidths and ColumnPositions. The number of columns is
// taken from the list of default widths, and nothing checks it against the arrays.
template <class Table, size_t Columns>
SettingsSection columnSettings(Table& table, const QString& prefix, const int (&widths)[Columns]) {
    SettingsSection section{"CustomSettings", {}};
    for (size_t i = 0; i < Columns; ++i) {
        const int number = int(i) + 1;
        // Here both keys count from 1, while the default position counts from 0: column 1 stands
        // at position 0.
        section.settings.emplace_back(numbered(prefix, number, "Width"), &table.ColumnWidths[i], widths[i]);
        section.settings.emplace_back(numbered(prefix, number, "Position"), &table.ColumnPositions[i],
                                      int(i));
    }
    return section;
}

// The columns as older versions stored them, by number instead of by name.
QVariant numberedStudyColumns(const IniFile& file) {
    // The order is the old numbering: the first name belongs to "TableColumn1Width", the
    // fourteenth to "TableColumn14Width". Moving a name would give it the width and place of
    // another column.
    constexpr const char* names[] = {"Modality",  "Status",       "PatientName", "PatientID", "BirthDate",
                                     "StudyDate", "Physician",    "Description", "Accession", "Time",
                                     "Sex",       "Registration", "Institution", "Images"};
    const QString section = "CustomSettings";
    // Sorted by position, which puts the columns in their order from left to right. It has to be a
    // multimap: with a plain map, two columns stored with the same position would become one.
    QMultiMap<int, QString> columns;
    // A column whose width is missing, 0 or less is left out. A missing position falls back to the
    // column's own index.
    for (int i = 0; i < int(std::size(names)); ++i)
        if (const int width = file.ReadInteger(section, numbered("TableColumn", i + 1, "Width"), 0);
            width > 0)
            columns.insert(file.ReadInteger(section, numbered("TableColumn", i + 1, "Position"), i),
                           QString::fromLatin1(names[i]) + ' ' + QString::number(width));
    // With Modality 100 wide at position 1 and PatientName 200 wide at position 0, the result is
    // "PatientName 200, Modality 100". Without any old columns it is an empty text, the same as
    // the default.
    return QStringList(columns.values()).join(", ");
}

// The old numbered columns are consulted while "StudyTableColumns" is missing or empty. Once a
// list of names has been stored there, they no longer count.
SettingsSection studyTable(const TNyInfo& info) {
    TStudyTableSettings& t = *info.GetStudytableSettings();
    SettingsSection section{"CustomSettings", {}};
    // The chained call returns a finished setting, so it is moved in with push_back; the plain
    // ones are built in place.
    section.settings.push_back(Setting("StudyTableColumns", &t.Columns, "").Otherwise(numberedStudyColumns));
    section.settings.emplace_back("BrowserTableSortDirection", &t.SortDirection, 0);
    section.settings.emplace_back("BrowserTableSortOrder", &t.SortOrder, -1);
    return section;
}

// Passed as the state of a form that has no "State" key. It must stay different from every real
// state used as a default.
constexpr int stateless = -1;

// Adds the keys of one window, all starting with name. A missing width or height gives the size
// passed in, and a stored one of 0 or less does too, unless widthForNone names another width for
// that case. Left and top have no limits, since a window on a monitor to the left of the main one
// has negative coordinates.
void addForm(SettingsSection& section, const QString& name, TFormSizePos& form, const QSize& size, int state,
             std::optional<int> widthForNone = std::nullopt) {
    std::vector<Setting>& settings = section.settings;
    settings.emplace_back(name + "Left", &form.Left, TFormSizePos::NotPlaced);
    settings.emplace_back(name + "Top", &form.Top, TFormSizePos::NotPlaced);
    settings.push_back(Setting(name + "Width", &form.Width, size.width()).Positive(widthForNone));
    settings.push_back(Setting(name + "Height", &form.Height, size.height()).Positive());
    // Such a form keeps its position and size but gets no fourth key.
    if (state == stateless) return;
    // A minimised window comes back in normal size: at the next start nobody would find it.
    const NumberProperty unlessMinimised{[&form] { return form.State; },
                                         [&form](int value) { form.State = value == 1 ? 0 : value; }};
    // The state is changed on the way in only: a 1 is written as 1 and becomes 0 when it is read
    // back.
    settings.emplace_back(name + "State", unlessMinimised, state);
}

// Some keys differ from the member they fill, such as "BrowserForm" for StudyBrowserForm and
// "PriorStudyQueryForm" for PriorQueryForm. The name passed to addForm is the one in the file.
SettingsSection windowPositions(const TNyInfo& info) {
    TAppForms& f = *info.GetApplicationsForms();
    SettingsSection section{"WindowPositions", {}};
    addForm(section, "DcmHeaderDumpForm", f.DcmHeaderDumpForm, {670, 475}, stateless);
    addForm(section, "ImportForm", f.ImportForm, {1400, 980}, 0);
    addForm(section, "LightBoxForm", f.LightBoxForm, {500, 300}, 2);
    addForm(section, "LogForm", f.LogForm, {1000, 500}, 0);
    addForm(section, "MagnifierForm", f.MagnifierForm, {400, 400}, stateless);
    addForm(section, "PrintPreviewForm", f.PrintPreviewForm, {1090, 960}, 0);
    addForm(section, "PriorStudyQueryForm", f.PriorQueryForm, {1128, 640}, 0);
    addForm(section, "ReportWriterForm", f.ReportWriterForm, {750, 700}, 0);
    addForm(section, "BrowserForm", f.StudyBrowserForm, {1024, 700}, 2);
    // A missing width gives 990, but a stored 0 or negative one gives 1044.
    addForm(section, "ToolButtonsForm", f.ToolButtonsForm, {990, 600}, 0, 1044);
    addForm(section, "ViewerForm", f.ViewerForm, {1024, 700}, 2);

    // The writer's form was added above like the others; what follows are its extra values. The
    // heights and the split can be reached only through methods, so they use function pairs, while
    // the flags of the fold panels are bound directly.
    TReportWriterSizePos& r = f.ReportWriterForm;
    section.settings.insert(
        section.settings.end(),
        {
            Setting("ReportWriterObsHeight",
                    {[&r] { return r.ObsHeight(); }, [&r](int h) { r.SetObsHeight(h); }}, 150),
            Setting("ReportWriterTecHeight",
                    {[&r] { return r.TecHeight(); }, [&r](int h) { r.SetTecHeight(h); }}, 150),
            Setting("ReportWriterHorSplit",
                    {[&r] { return r.HorSplit(); }, [&r](int x) { r.SetHorSplit(x); }}, 220),
            Setting("ReportWriterFPMacExpanded", &r.FoldPanelMacExpanded, true),
            Setting("ReportWriterFPTecExpanded", &r.FoldPanelTecExpanded, true),
            Setting("ReportWriterFPObsExpanded", &r.FoldPanelObsExpanded, true),
            Setting("ReportWriterFPSumExpanded", &r.FoldPanelSumExpanded, true),
        });
    return section;
}

// Passwords for the mail accounts are coded with one key, those for encryption and ZIP files with
// another. Reading and writing share the key named here, so swapping it would leave passwords
// already stored coded with the old one. The defaults are given in plain text, because they are
// used without decoding.
SettingsSection mailSettings(const TNyInfo& info, const CodingKeys& keys) {
    TMailSettings& m = *info.GetMailSettings();
    return {"MailSettings",
            {
                Setting("PopServerName", &m.POP3.ServerName, "pop.example.com"),
                Setting("PopServerPort", &m.POP3.ServerPort, "110"),
                Setting("PopServerAccount", &m.POP3.Account, "YourAccount"),
                Setting("PopServerPassword", &m.POP3.Password, "HelloMailbox").Coded(keys.AccountKey),
                Setting("PopMailAddress", &m.POP3.EMail, "YourEMailAddress"),
                Setting("SMTPServerName", &m.SMTP.ServerName, "smtp.example.com"),
                Setting("SMTPServerPort", &m.SMTP.ServerPort, "25"),
                Setting("SMTPType", &m.SMTP.LoginType, "login"),
                Setting("SMTPAccount", &m.SMTP.Account, "YourAccount"),
                Setting("SMTPPassword", &m.SMTP.Password, "HelloMailbox").Coded(keys.AccountKey),
                Setting("UseInternalEmailClient", &m.UseInternalMailClient, false),
                Setting("MailSizeLimit", &m.AttachmentSplitValue, 10),
                Setting("UseJpegCompression", &m.UseJpegCompression, false),
                Setting("CompressionType", &m.CompressionType, "1"),
                Setting("ZIPCompression", &m.UseZIPCompression, true),
                Setting("UseZIPPassword", &m.UseZIPPassword, false),
                Setting("UseEncryption", &m.UseEncryption, false),
                Setting("ExportType", &m.ExportType, 0),
                Setting("UseSSLforPOP3", &m.POP3.UseSSLTLS, false),
                Setting("UseSSLforSMTP", &m.SMTP.UseSSLTLS, false),
                Setting("EncryptionPassword", &m.EncryptionPassword, "").Coded(keys.ArchiveKey),
                Setting("ZIPPassword", &m.ZIPPassword, "").Coded(keys.ArchiveKey),
                Setting("UseAnonymization", &m.UseAnonymization, false),
            }};
}

}  // namespace

// Several sections carry the same name, "CustomSettings", and differ only in the records they
// fill. A new helper has to be added to one of these three lists, or its settings are neither read
// nor written through them. The getters of info are dereferenced without a check, so all records
// must exist before this is called.
std::vector<SettingsSection> ApplicationSettings(const TNyInfo& info) {
    return {
        additionalSettings(info),
        bdtGdtSettings(info),
        cdBurnSettings(info),
        browserSettings(info, keysOrNone()),
        viewerSettings(info),
        headerSummary(info),
        worklistQuery(info),
        displaySettings(info),
        exportSettings(info),
        localVariables(info),
        printSettings(info),
        twainSettings(info),
        patientTable(info),
        studyTable(info),
        columnSettings(*info.GetWorklistTreeSettings(), "WorklistTableColum", worklistColumnWidths),
    };
}

// Window positions form a list of their own, so the caller can keep them apart from the
// application settings.
std::vector<SettingsSection> SharedSettings(const TNyInfo& info) {
    return {windowPositions(info)};
}

// Fetches the coding keys again for the mail passwords. The project path for discs is bound here
// and not in additionalSettings, although its section has the same name, so it follows the
// personal settings.
std::vector<SettingsSection> PersonalSettings(const TNyInfo& info) {
    return {mailSettings(info, keysOrNone()),
            {"AdditionalSettings",
             {Setting("CD_Project_Path", &info.GetAdditionalSettings()->CDProjectPath, "")}}};
}
