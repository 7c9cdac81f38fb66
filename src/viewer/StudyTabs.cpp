/*
 * Keeps one tab per open study in step with the study model and turns a left click into a request
 * for another study. Three model signals rewrite the whole row, a fourth only moves the selection.
 * Press, move and wheel events are swallowed, so the base class does not select a tab by itself;
 * the release emits StudyClicked, and the selection moves when the model reports its active study.
 */
#include "viewer/StudyTabs.h"

#include <QMouseEvent>
#include <QSignalBlocker>
#include <algorithm>

#include "database/Archive.h"
#include "database/PartialStudies.h"
#include "ui/Icons.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"
#include "viewer/StudyModel.h"

namespace {
constexpr int roomForAName = 160;
}

StudyTabs::StudyTabs(StudyModel& studies, QWidget* parent)
    : TCEOTabControl(parent), m_studies(studies), FTabBlinker(this) {
    setFocusPolicy(Qt::NoFocus);
    setUsesScrollButtons(true);
    connect(&studies, &StudyModel::Opened, this, &StudyTabs::UpdateStudyTabs);
    connect(&studies, &StudyModel::StudyAdded, this, &StudyTabs::UpdateStudyTabs);
    connect(&studies, &StudyModel::StudyChanged, this, &StudyTabs::UpdateStudyTabs);
    connect(&studies, &StudyModel::ActiveStudyChanged, this, [this](int index) {
        // The model knows this index already, so the bar must not announce it as a change of its
        // own.
        const QSignalBlocker blocker(this);
        setCurrentIndex(index);
    });
}

void StudyTabs::UpdateStudyTabs() {
    const QSignalBlocker blocker(this);
    while (count() > m_studies.Count()) removeTab(count() - 1);
    // Tab and study share one index: surplus tabs have gone from the end, and each remaining place
    // is overwritten or appended here.
    for (int index = 0; index < m_studies.Count(); ++index) {
        const QString caption = m_studies.Distinct(index, GetStudyTabCaption);
        const std::optional<StudyPart> part = Archive::Instance().Parts()->Find(m_studies.StudyUid(index));
        const bool lacksImages = part && part->IsBroken();
        if (index == count()) addTab(AsCaption(caption));
        // Texts are set only when they differ, since each change lays out all tabs, and this runs whenever a
        // study has been read.
        if (const QString text = AsCaption(caption); tabText(index) != text) setTabText(index, text);
        // True only when icon and state disagree: images are lacking without an icon, or an icon
        // is left though nothing is lacking.
        if (tabIcon(index).isNull() == lacksImages)
            setTabIcon(index, lacksImages ? NyIcon("partial") : QIcon());
        const QString hint = TNyLocalize::Localize("StudyPartial", "Not all images are here");
        setTabToolTip(index, ToolTipText(lacksImages ? caption + '\n' + hint : caption));
        setTabData(index, m_studies.StudyUid(index));
    }
    setCurrentIndex(m_studies.ActiveIndex());
}

void StudyTabs::mousePressEvent(QMouseEvent* event) {
    event->accept();
}

void StudyTabs::mouseMoveEvent(QMouseEvent* event) {
    event->accept();
}

// The press is not remembered, so the tab under the release counts. Beside the tabs tabAt gives -1
// and nothing is sent.
void StudyTabs::mouseReleaseEvent(QMouseEvent* event) {
    const int index = tabAt(event->position().toPoint());
    if (event->button() == Qt::LeftButton && index >= 0) emit StudyClicked(index);
}

void StudyTabs::wheelEvent(QWheelEvent* event) {
    event->accept();
}

void StudyTabs::keyPressEvent(QKeyEvent* event) {
    event->ignore();
}

// A natural width of 120 asks for 120 and one of 300 for 160; a wider hint of the base class
// stays.
QSize StudyTabs::tabSizeHint(int index) const {
    const QSize size = TCEOTabControl::tabSizeHint(index);
    if (index != currentIndex()) return size;
    return size.expandedTo({std::min(QTabBar::tabSizeHint(index).width(), roomForAName), 0});
}

QSize StudyTabs::minimumTabSizeHint(int index) const {
    const QSize least = TCEOTabControl::minimumTabSizeHint(index);
    return index == currentIndex() ? least.expandedTo({std::min(tabSizeHint(index).width(), roomForAName), 0})
                                   : least;
}
