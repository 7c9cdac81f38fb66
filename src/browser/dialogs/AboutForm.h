#pragma once

#include "ui/NyForm.h"

class QTabWidget;

/// Product, version and libraries, as the module "vendor" tells them.
class TAboutForm : public TNyCustomForm {
    Q_OBJECT
public:
    explicit TAboutForm(QWidget* AOwner = nullptr);

    /// False when the module "vendor" is missing, which is logged. The window then has nothing to show.
    bool IsLoaded() const { return m_isLoaded; }

private:
    QWidget* MakePage(const char* name, const char* resource);

    QTabWidget* m_tabs;
    bool m_isLoaded = false;
};
