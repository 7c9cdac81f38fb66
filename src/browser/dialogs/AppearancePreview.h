#pragma once

#include <QString>

#include "ui/Styles.h"

/// Shows a style, a language and a dim factor in all windows at once, without storing them. Changes that are
/// not kept are undone when this object is destroyed, if not before.
class AppearancePreview {
public:
    AppearancePreview();
    ~AppearancePreview() { Undo(); }
    AppearancePreview(const AppearancePreview&) = delete;
    AppearancePreview& operator=(const AppearancePreview&) = delete;

    void ShowStyle(const QString& name);
    /// A language without a file changes nothing.
    void ShowLanguage(const QString& name);
    void ShowDimFactor(int factor);

    /// Stores the shown values as settings. False when the language's texts could not be stored: then the
    /// language stays the old one.
    bool Keep();
    void Undo();

private:
    TStyleHandler m_styles;
    QString m_style, m_language;  ///< the style and language that are shown now
    int m_dimFactor = 0;          ///< the factor before the preview
};
