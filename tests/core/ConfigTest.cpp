#include <QDir>
#include <set>

#include "CoreInstallation.h"
#include "core/Config.h"
#include "core/IniFile.h"
#include "core/SettingsTable.h"

namespace {

class SettingsFiles : public CoreInstallation {
protected:
    TNyInfo* Start() {
        Restart();
        TNyInfo* const info = TConfig::GetInstance()->GetInfo();
        info->InitializeObject();
        return info;
    }
    const QString application = Data("Tessaro.ini"), shared = Data("Settings.ini");

    // The settings of both files, each with a unique name.
    static std::vector<std::pair<QString, Setting>> AllSettings(const TNyInfo& info) {
        std::vector<std::pair<QString, Setting>> all;
        for (const auto& sections : {ApplicationSettings(info), SharedSettings(info)}) {
            for (const SettingsSection& section : sections) {
                for (const Setting& setting : section.settings)
                    all.emplace_back(section.name + "/" + setting.Key(), setting);
            }
        }
        return all;
    }

    // A value other than `value` that the setting can hold, too.
    static QVariant Changed(const QString& name, const QVariant& value) {
        if (name.endsWith("/ToolCursorSize")) return "64";
        if (name.endsWith("/DefaultCharacterSet")) return "ISO_IR 192";
        if (value.typeId() == QMetaType::Bool) return !value.toBool();
        if (value.typeId() == QMetaType::Int) return value.toInt() == 65535 ? 1 : value.toInt() + 1;
        return QString::fromUtf8("ä=Ж ") + value.toString() + ".";
    }
};

}  // namespace

TEST_F(SettingsFiles, EveryKeySurvivesARestart) {
    std::set<QString> names;
    for (const auto& [name, setting] : AllSettings(*Start())) {
        EXPECT_TRUE(names.insert(name.toLower()).second) << name.toStdString() << " stands twice";
        EXPECT_EQ(setting.Value(), setting.Default()) << name.toStdString();
        setting.SetValue(Changed(name, setting.Default()));
    }
    EXPECT_GT(names.size(), 270u);
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());

    const QStringList notStored{
        "AdditionalSettings/ExportAlwaysLittleEndianExplicit", "CustomSettings/AlternativeCalledAET",
        "CustomSettings/PellamViewerNoDICOMDIRSort", "CustomSettings/RecursiveFolderScan"};
    for (const auto& [name, setting] : AllSettings(*Start())) {
        // A window that was minimised comes back in normal size.
        const bool minimised =
            name.endsWith("State") && name.startsWith("WindowPositions") && setting.Default() == 0;
        const QVariant expected =
            notStored.contains(name) || minimised ? setting.Default() : Changed(name, setting.Default());
        EXPECT_EQ(setting.Value(), expected) << name.toStdString();
    }
}

TEST_F(SettingsFiles, StayAsTheyAreWhereNothingChanged) {
    Start();
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    const QByteArray before = Read(application), sharedBefore = Read(shared);
    EXPECT_TRUE(before.startsWith("\xFF\xFE"));
    EXPECT_TRUE(sharedBefore.startsWith("\xFF\xFE"));
    Start();
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    EXPECT_EQ(Read(application), before);
    EXPECT_EQ(Read(shared), sharedBefore);
}

// A user may have opened the folder to a colleague or the backup, since the images are there, too.
TEST_F(SettingsFiles, LeaveTheirFolderOpenToWhomTheUserHasLetIn) {
    const QFile::Permissions opened = QFile::ReadUser | QFile::WriteUser | QFile::ExeUser | QFile::ReadOwner |
                                      QFile::WriteOwner | QFile::ExeOwner | QFile::ReadGroup |
                                      QFile::ExeGroup;
    Start();
    ASSERT_TRUE(QFile::setPermissions(Data(""), opened));
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    EXPECT_EQ(QFile::permissions(Data("")), opened);
}

TEST_F(SettingsFiles, StrangeValuesAreSetRight) {
    Write(application,
          "[CustomSettings]\nThumbnailsSizeInPxl=20\nPriorQueryActionState=5\nInstitution "
          "Name=Clinic\nTableDimFactor=81\n"
          "PatTableColumn1Width=300\nAdminPassword=typed in\n"
          "TableColumn1Width=90\nTableColumn1Position=0\nTableColumn14Width=70\nTableColumn14Position=1\n"
          "TableColumn3Width=250\nTableColumn3Position=2\n"
          "[AdditionalSettings]\nMagnifierScaleFactor=7\nLastFontSize=0\nLogLevelIndex=2\nDualMonitor=on\n"
          "[LocalVariables]\nScoutPilotLeft=-5\nGeneralFontSize=13\n[PrintSettings]\nOverlayTextScaling=0\n");
    Write(shared, "[WindowPositions]\nToolButtonsFormWidth=0\nViewerFormWidth=-1\nLogFormState=1\n");
    const TNyInfo& info = *Start();
    EXPECT_EQ(info.GetCustomSettings()->ViewerPreviewBarHeight, 90);
    EXPECT_EQ(info.GetCustomSettings()->PriorAction(), paNoAction);
    EXPECT_EQ(info.GetCustomSettings()->AdminPassword, "typed in");
    EXPECT_EQ(info.GetCDBurnSettings()->InstitutionInformation, "Clinic");
    EXPECT_EQ(info.GetColorSettings()->TableDimFactor(), 0);
    EXPECT_EQ(info.GetPatientTableSettings()->PanelWidth, 300 + 150 + 50 + 30);
    EXPECT_EQ(info.GetStudytableSettings()->Columns, "Modality 90, Images 70, PatientName 250")
        << "were numbered";
    EXPECT_EQ(info.GetAdditionalSettings()->MagnifierScaleFactor, 2);
    EXPECT_EQ(info.GetAdditionalSettings()->ReportFontSize, 12);
    EXPECT_TRUE(info.GetAdditionalSettings()->LogOnDebugLevel);
    EXPECT_FALSE(info.GetAdditionalSettings()->DualMonitor);
    EXPECT_EQ(info.GetCustomSettings()->ScoutPilotLeft, 0);
    EXPECT_EQ(info.GetLocalSettings()->GeneralFontSize, 8);
    EXPECT_EQ(info.GetPrintSettings()->OverlayTextScaling, 85);
    EXPECT_EQ(info.GetApplicationsForms()->ToolButtonsForm.Width, 1044);
    EXPECT_EQ(info.GetApplicationsForms()->ViewerForm.Width, 1024);
    EXPECT_EQ(info.GetApplicationsForms()->LogForm.State, 0);
}

TEST_F(SettingsFiles, AnAdministratorsChoiceIsNotOverwritten) {
    Write(application, "[CDBurnSettings]\nEnableCDAutostart=0\n[Site]\nOwn=1\n");
    Start()->GetCDBurnSettings()->EnableCDAutostart = true;
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    const IniFile file(application);
    EXPECT_EQ(file.ReadString("CDBurnSettings", "EnableCDAutostart"), "0");
    EXPECT_EQ(file.ReadString("Site", "Own"), "1");
    EXPECT_EQ(file.ReadString("AdditionalSettings", "ExportAlwaysLittleEndianExplicit"), "1");
    EXPECT_FALSE(file.ValueExists("CustomSettings", "RecursiveFolderScan"));
}

// Two programs and a person with an editor change the same settings files.
TEST_F(SettingsFiles, WhatOthersHaveSetStays) {
    Write(application,
          "[CustomSettings]\nAdminPassword=\nPriorQueryArchive=Old\nInstitution Name=Clinic\n"
          "[TwainSettings]\nImageFolder2Scan=\n");
    TNyInfo& info = *Start();
    IniFile other(application);
    other.WriteString("CustomSettings", "AdminPassword", "typed in");
    other.WriteString("CustomSettings", "PriorQueryArchive", "New");
    other.WriteString("TwainSettings", "ImageFolder2Scan", "/scans");
    ASSERT_TRUE(other.UpdateFile());
    info.GetCustomSettings()->InstitutionName = "Praxis";
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());

    IniFile file(application);
    EXPECT_EQ(file.ReadString("CustomSettings", "PriorQueryArchive"), "New");
    EXPECT_EQ(file.ReadString("TwainSettings", "ImageFolder2Scan"), "/scans");
    EXPECT_EQ(file.ReadString("CustomSettings", "Institution Name"), "Praxis");
    EXPECT_TRUE(file.ReadString("CustomSettings", "AdminPassword").startsWith("<HEX>"));
    // The program's second WriteIni must not write its own unchanged name over the new one.
    file.WriteString("CustomSettings", "Institution Name", "Hospital");
    ASSERT_TRUE(file.UpdateFile());
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    const TNyInfo& next = *Start();
    EXPECT_EQ(next.GetCustomSettings()->InstitutionName, "Hospital");
    EXPECT_EQ(next.GetCustomSettings()->AdminPassword, "typed in");
}

TEST_F(SettingsFiles, PasswordsAreNeitherReadableNorForOthers) {
    TNyInfo& info = *Start();
    info.GetMailSettings()->SMTP.Password = info.GetCustomSettings()->AdminPassword = "Geheim1";
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    for (const QString& path : {application, shared}) {
        const IniFile file(path);
        EXPECT_FALSE(file.ToText().contains("Geheim1"));
        EXPECT_TRUE(file.ToText().contains("<HEX>"));
        EXPECT_EQ(QFile::permissions(path) & ~(QFile::ReadUser | QFile::WriteUser),
                  QFile::ReadOwner | QFile::WriteOwner);
    }
    // Without the installation's numbers nothing is stored in the clear, and the stored passwords stay.
    const QByteArray before = Read(shared);
    Write(Data("installation.ini"), "[Coding]\nMultiplier=0\n");
    info.GetMailSettings()->SMTP.Password = "Geheim2";
    TConfig::GetInstance()->WriteIni();
    EXPECT_FALSE(IniFile(shared).ToText().contains("Geheim2"));
}

TEST_F(SettingsFiles, ADamagedFileIsReportedAndKept) {
    const QByteArray damaged(500, '\0');
    Write(application, damaged);
    Write(shared, "[MailSettings]\nMailSizeLimit=33\n");
    const TNyInfo& info = *Start();
    EXPECT_TRUE(Logged().join('\n').contains(application));
    EXPECT_EQ(info.GetLocalSettings()->VisualStyle, "Windows");
    EXPECT_EQ(info.GetMailSettings()->AttachmentSplitValue, 33);
    ASSERT_TRUE(TConfig::GetInstance()->WriteIni());
    const QStringList kept = QDir(Data("")).entryList({"Tessaro.ini.damaged-*"});
    ASSERT_EQ(kept.size(), 1);
    EXPECT_EQ(Read(Data(kept[0])), damaged);
}
