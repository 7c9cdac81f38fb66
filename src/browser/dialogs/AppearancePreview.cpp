#include "browser/dialogs/AppearancePreview.h"

#include <QFile>

#include "core/Config.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "ui/Language.h"
#include "ui/NyForm.h"

namespace {

TNyInfo& Info() {
    return *TConfig::GetInstance()->GetInfo();
}

QString LanguageFile(const QString& language) {
    return Info().LangDir() + language + ".ini";
}

}  // namespace

AppearancePreview::AppearancePreview()
    : m_style(Info().GetLocalSettings()->VisualStyle),
      m_language(Info().CurrentLanguage()),
      m_dimFactor(Info().GetColorSettings()->TableDimFactor()) {
    m_styles.LoadVCLStylesFromDisk(Info().StylesDir());
}

void AppearancePreview::ShowStyle(const QString& name) {
    if (name == m_style) return;
    m_style = name;
    m_styles.SetVCLStyle(name);
    TStyleHandler::ApplyToColorSettings(*Info().GetColorSettings());
    TNyForm::SettingsChanged();
}

void AppearancePreview::ShowLanguage(const QString& name) {
    if (name == m_language || !QFile::exists(LanguageFile(name))) return;
    m_language = name;
    ReadLanguageIni(LanguageFile(name));
}

void AppearancePreview::ShowDimFactor(int factor) {
    if (factor == Info().GetColorSettings()->TableDimFactor()) return;
    Info().GetColorSettings()->SetTableDimFactor(factor);
    TNyForm::SettingsChanged();
}

bool AppearancePreview::Keep() {
    TLocalSettings& settings = *Info().GetLocalSettings();
    settings.VisualStyle = m_style;
    m_dimFactor = Info().GetColorSettings()->TableDimFactor();
    if (m_language == Info().CurrentLanguage()) return true;
    try {
        QFile texts(LanguageFile(m_language));
        if (!texts.open(QIODevice::ReadOnly)) return false;
        WriteFile(Info().GetCustomIniPath(), texts.readAll());
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Language", e, Info().GetCustomIniPath());
        return false;
    }
    settings.Language = m_language;
    Info().ReadCurrentLanguage();
    return true;
}

void AppearancePreview::Undo() {
    ShowDimFactor(m_dimFactor);
    ShowStyle(Info().GetLocalSettings()->VisualStyle);
    if (m_language == Info().CurrentLanguage()) return;
    m_language = Info().CurrentLanguage();
    ReadLanguageIni(Info().GetCustomIniPath());
}
