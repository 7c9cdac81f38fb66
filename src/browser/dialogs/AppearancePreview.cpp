#include "browser/dialogs/AppearancePreview.h"

#include <QFile>

#include "core/Config.h"
#include "core/Files.h"
#include "core/Logger.h"
#include "ui/NyForm.h"
#include "ui/language/Language.h"
#include "ui/language/LanguageCopy.h"

namespace {

TNyInfo& info() {
    return *TConfig::GetInstance()->GetInfo();
}

QString languageFile(const QString& language) {
    return info().LangDir() + language + ".ini";
}

}  // namespace

AppearancePreview::AppearancePreview()
    : m_style(info().GetLocalSettings()->VisualStyle),
      m_language(info().CurrentLanguage()),
      m_dimFactor(info().GetColorSettings()->TableDimFactor()) {
    m_styles.LoadVCLStylesFromDisk(info().StylesDir());
}

void AppearancePreview::ShowStyle(const QString& name) {
    if (name == m_style) return;
    m_style = name;
    m_styles.SetVCLStyle(name);
    TStyleHandler::ApplyToColorSettings(*info().GetColorSettings());
    TNyForm::SettingsChanged();
}

void AppearancePreview::ShowLanguage(const QString& name) {
    if (name == m_language || !QFile::exists(languageFile(name))) return;
    m_language = name;
    ReadLanguageIni(languageFile(name));
}

void AppearancePreview::ShowDimFactor(int factor) {
    if (factor == info().GetColorSettings()->TableDimFactor()) return;
    info().GetColorSettings()->SetTableDimFactor(factor);
    TNyForm::SettingsChanged();
}

bool AppearancePreview::Keep() {
    TLocalSettings& settings = *info().GetLocalSettings();
    settings.VisualStyle = m_style;
    m_dimFactor = info().GetColorSettings()->TableDimFactor();
    if (m_language == info().CurrentLanguage()) return true;
    try {
        QFile texts(languageFile(m_language));
        if (!texts.open(QIODevice::ReadOnly)) return false;
        WriteFile(info().GetCustomIniPath(), texts.readAll());
        RenewLanguageCopy(info().GetCustomIniPath(), m_language);
    } catch (const std::exception& e) {
        TLogger::getInstance()->LogException("Language", e, info().GetCustomIniPath());
        return false;
    }
    settings.Language = m_language;
    info().ReadCurrentLanguage();
    return true;
}

void AppearancePreview::Undo() {
    ShowDimFactor(m_dimFactor);
    ShowStyle(info().GetLocalSettings()->VisualStyle);
    if (m_language == info().CurrentLanguage()) return;
    m_language = info().CurrentLanguage();
    ReadLanguageIni(info().GetCustomIniPath());
}
