#include "core/FormSizePos.h"

#include <algorithm>
#include <cstdlib>

bool TFormSizePos::IsOnDesktop(const QList<QRect>& workAreas) const {
    constexpr qint64 seenWidth = 200, seenHeight = 100, titleBar = 20;
    // In 64 bits, since a window that was never placed has the smallest number as its position.
    const qint64 right = qint64(Left) + Width, bottom = qint64(Top) + Height;
    return std::any_of(workAreas.begin(), workAreas.end(), [&](const QRect& area) {
        const qint64 width =
                         std::min<qint64>(right, area.x() + area.width()) - std::max<qint64>(Left, area.x()),
                     height =
                         std::min<qint64>(bottom, area.y() + area.height()) - std::max<qint64>(Top, area.y());
        return width >= std::min<qint64>(Width, seenWidth) &&
               height >= std::min<qint64>(Height, seenHeight) && Top > area.y() - titleBar;
    });
}

void TFormSizePos::CenterOnMainScreen(const QRect& workArea) {
    if (std::abs(Height) < workArea.height()) {
        Top = workArea.y() + (workArea.height() - Height) / 2;
    } else {
        Top = workArea.y();
        Height = workArea.height();
    }
    Left = workArea.x() + std::max(0, (workArea.width() - std::abs(Width)) / 2);
}

std::array<TFormSizePos*, 11> TAppForms::Forms() {
    return {&DcmHeaderDumpForm, &ImportForm,       &LightBoxForm,   &LogForm,
            &MagnifierForm,     &PrintPreviewForm, &PriorQueryForm, &ReportWriterForm,
            &StudyBrowserForm,  &ToolButtonsForm,  &ViewerForm};
}

void TAppForms::AssureWindowsAreLocatedOnScreen(const QRect& mainWorkArea, const QList<QRect>& workAreas) {
    for (TFormSizePos* form : Forms()) {
        // The report writer chooses its place beside the pictures by itself.
        if (form != &ReportWriterForm && !form->IsOnDesktop(workAreas))
            form->CenterOnMainScreen(mainWorkArea);
    }
}
