/*
 * Joins the map of the screens, a strip of thumbnails and the settings fields into one page that
 * works on a shared draft. These parts report what the user does by signals; the page writes the
 * draft and has the parts show it again, as they are not connected to each other. m_chosen holds
 * the selection for all three. A timer brings in pictures that were missing at first, until there
 * is one for each series.
 */
#include "viewer/hanging/SpecificPage.h"

#include <QHBoxLayout>
#include <QLineEdit>

#include "ui/DialogParts.h"
#include "ui/ThumbBar.h"
#include "ui/language/Language.h"
#include "viewer/hanging/SeriesFields.h"

namespace {

constexpr int longestName = 120, settingsWidth = 268, pictureInterval = 500;  // the interval in ms

// Thumbnails count from 1, the draft from 0: series 0 has the ID "1/0". Choosing a thumbnail and
// dropping one on the map both turn this back by subtracting 1.
QString idOf(int series) {
    return QString::number(series + 1) + "/0";
}

// The line edit counts as modified after typing, and setText resets that. So a proposed text can
// be replaced by a later proposal, and so can a field that the user has emptied.
bool isTyped(const QLineEdit& edit) {
    return edit.isModified() && !edit.text().trimmed().isEmpty();
}

}  // namespace

SpecificPage::SpecificPage(ProtocolDraft& draft, const TStudyInfo& study, const Pictures& pictures,
                           const QString& modalities)
    : m_draft(draft), m_study(study), m_pictures(pictures) {
    const QStringList texts = LocalizeLines(
        "HangingProtocolForm", "SpecificTexts",
        {"Saved, every %1 study with the same series opens as shown here.",
         "The layout, mode, tool and overlays of page General and the tool bar are saved with it.",
         "Monitor %1"});
    edProtName = new QLineEdit;
    edProtName->setMaxLength(longestName);
    edStudyDescr = new QLineEdit;
    m_screen = new ScreenMap(draft, pictures.monitor, [this](int series) { return seriesOf(series); });
    cbDescr = new TThumbBar;
    cbDescr->SetShowCaptions(true);
    cbDescr->setFixedHeight(102);
    m_fields = new SeriesFields;

    auto* names = new QHBoxLayout;
    names->setSpacing(16);
    names->addLayout(MakeField("lbProtName", "Protocol Name", edProtName), 1);
    names->addLayout(MakeField("lbStudyDescr", "Hanging Description", edStudyDescr), 2);
    auto* monitors = new QHBoxLayout;
    monitors->setSpacing(ScreenMap::betweenScreens);
    for (int monitor = 1; monitor <= draft.Monitors(); ++monitor)
        monitors->addWidget(MakeLabel("field", texts[2].arg(monitor)), 1);
    auto* screen = new QVBoxLayout;
    screen->setSpacing(2);
    screen->addLayout(monitors);
    screen->addWidget(m_screen, 1);
    screen->addSpacing(8);
    screen->addLayout(MakeField("lbDescr", "Series Descriptions", cbDescr));
    QLabel* note = MakeLabel("note", texts[1]);
    note->setWordWrap(true);
    auto* settings = new QVBoxLayout;
    settings->addWidget(m_fields);
    settings->addStretch();
    settings->addWidget(note);
    m_fields->setFixedWidth(settingsWidth);
    note->setFixedWidth(settingsWidth);
    // A wrapped text needs a minimum height, since the layout does not know how many lines it gets, and would
    // squeeze the fields in large type.
    note->ensurePolished();
    note->setMinimumHeight(note->heightForWidth(settingsWidth));
    auto* both = new QHBoxLayout;
    both->setSpacing(20);
    both->addLayout(screen, 1);
    both->addLayout(settings);
    auto* content = new QVBoxLayout(this);
    content->setSpacing(12);
    m_reach = texts[0].arg(modalities);
    content->addWidget(MakeLabel("note", m_reach));
    content->addLayout(names);
    content->addLayout(both, 1);

    // Marks changes by the user. For the line edits it hangs on textEdited, which setText does not
    // send, so a proposed name is not taken for a change.
    const auto change = [this] { m_isChanged = true; };
    for (QLineEdit* edit : {edProtName, edStudyDescr}) {
        connect(edit, &QLineEdit::textChanged, this, &SpecificPage::TextChanged);
        connect(edit, &QLineEdit::textEdited, this, change);
    }
    connect(m_screen, &ScreenMap::SeriesPlaced, this, change);
    connect(m_fields, &SeriesFields::Placed, this, change);
    connect(m_fields, &SeriesFields::Changed, this, change);
    connect(cbDescr, &TThumbBar::ThumbReached, this,
            [this](const QString& id) { Choose(id.section('/', 0, 0).toInt() - 1); });
    connect(m_screen, &ScreenMap::SeriesChosen, this, &SpecificPage::Choose);
    // The moved series becomes the chosen one. Choose() is not used for it, since it would show
    // the series before the draft has the new place; Refresh() shows both at once.
    connect(m_screen, &ScreenMap::SeriesPlaced, this, [this](int series, ProtocolDraft::Place place) {
        m_chosen = series;
        m_draft.Put(series, place);
        Refresh();
    });
    connect(m_fields, &SeriesFields::Placed, this, [this](ProtocolDraft::Place place) {
        m_draft.Put(m_chosen, place);
        Refresh();
    });
    // The fields already show the new value and the strip has no part in it, so repainting the map
    // is enough.
    connect(m_fields, &SeriesFields::Changed, this, [this](const THPArray& hanging) {
        m_draft.SetHanging(m_chosen, hanging);
        m_screen->update();
    });
    connect(&m_waiting, &QTimer::timeout, this, &SpecificPage::fetchPictures);
    m_waiting.start(pictureInterval);
    Refresh();
}

// The map calls this for each series whenever it paints, so it must stay quick. An unknown UID
// gives an empty description, and without a picture function the picture is null.
ScreenMap::Series SpecificPage::seriesOf(int index) const {
    const QString& uid = m_draft.Hanging(index).FSerInstUID;
    QString description;
    for (const TSeriesInfo& series : m_study.Series)
        if (series.SerInstUID == uid) description = series.SerDesc;
    return {m_pictures.of ? m_pictures.of(uid) : QImage(), description};
}

void SpecificPage::SetName(const QString& name) {
    if (isTyped(*edProtName)) return;
    edProtName->setText(name.left(longestName));
    edProtName->selectAll();
}

QString SpecificPage::Name() const {
    return edProtName->text().trimmed();
}

void SpecificPage::SetDescription(const QString& description) {
    if (isTyped(*edStudyDescr)) return;
    edStudyDescr->setText(description);
    edStudyDescr->setCursorPosition(0);
}

QString SpecificPage::Description() const {
    return edStudyDescr->text();
}

QWidget* SpecificPage::FirstField() const {
    return edProtName;
}

void SpecificPage::Choose(int series) {
    if (series == m_chosen || series < 0 || series >= m_draft.Count()) return;
    // Set before the strip is told, so that if focusing a thumbnail reports it as reached, the
    // call that follows ends at the check above.
    m_chosen = series;
    m_screen->SetChosen(series);
    m_fields->Show(m_draft, series, seriesOf(series).description);
    cbDescr->FocusThumb(idOf(series));
}

void SpecificPage::Refresh() {
    // With an empty draft no index is valid; -1 then removes the frame from the map and disables
    // the fields.
    const bool hasSeries = m_chosen < m_draft.Count();
    m_screen->SetChosen(hasSeries ? m_chosen : -1);
    m_fields->Show(m_draft, hasSeries ? m_chosen : -1,
                   hasSeries ? seriesOf(m_chosen).description : QString());
    fillStrip();
}

void SpecificPage::fillStrip() {
    // Emptying and refilling the strip must not look like the user reaching a thumbnail, which
    // would change m_chosen.
    const QSignalBlocker blocker(cbDescr);
    cbDescr->Clear();
    cbDescr->SetNumberOfThumbs(m_draft.Count());
    for (int series = 0; series < m_draft.Count(); ++series) {
        const ScreenMap::Series shown = seriesOf(series);
        const ProtocolDraft::Place place = m_draft.PlaceOf(series);
        const bool isPlaced = place.number > 0;
        // A thumbnail carries the number of its view, and the monitor just when there are two.
        // View 3 on monitor 2 gives "3" and 2; a series without a view gives an empty text and 0,
        // and is pale.
        cbDescr->AddThumbnail({.ID = idOf(series),
                               .Picture = shown.picture,
                               .Description = shown.description,
                               .Count = isPlaced ? QString::number(place.number) : QString(),
                               .SeriesInstanceUID = m_draft.Hanging(series).FSerInstUID,
                               .Monitor = isPlaced && m_draft.Monitors() == 2 ? place.monitor : 0,
                               .IsPale = !isPlaced});
    }
    cbDescr->RefreshThumbs();
    cbDescr->FocusThumb(idOf(m_chosen));
}

// Shows pictures that the viewer's workers have made since the page was opened.
void SpecificPage::fetchPictures() {
    bool isComplete = true;
    for (int series = 0; series < m_draft.Count(); ++series) {
        if (!cbDescr->GetThumb(idOf(series)).isNull()) continue;
        const QImage picture = seriesOf(series).picture;
        isComplete &= !picture.isNull();
        if (!picture.isNull()) cbDescr->SetPicture(idOf(series), picture);
    }
    if (isComplete) m_waiting.stop();
    // The map keeps no pictures of its own, so a repaint makes it ask for them again.
    m_screen->update();
}
