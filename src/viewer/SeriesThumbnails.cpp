/*
 * Lists the series of the main and the second study in two thumbnail bars and supplies their
 * pictures later. A refresh runs through fill() and thumbnailsOf(), which puts series whose
 * preview image has changed into m_wanted. After a short delay fetch() tries a kept thumbnail,
 * then the cache of a view, and last the shared loader. Pixels pass through make(), and accepted
 * pictures end in arrived(), which hands them to the bar. m_pictures holds the chosen image and
 * the picture of a series, and raising m_generation voids results still under way.
 */
#include "viewer/SeriesThumbnails.h"

#include <QPainter>

#include "core/Background.h"
#include "core/Config.h"
#include "imageview/View.h"
#include "network/DcmNetThreadHandler.h"
#include "picture/Thumbnail.h"
#include "picture/pixels/DcmCacheList.h"
#include "ui/Icons.h"
#include "ui/ThumbBar.h"
#include "ui/language/Language.h"
#include "viewer/SeriesPlacement.h"
#include "viewer/ViewPool.h"

namespace {

constexpr int firstImagesTime = 150;  // ms that the views have the disc for themselves
constexpr int signSize = 96;

// The icon for a series without a picture of its own: reports, documents, damaged images.
QImage sign(const QString& icon) {
    QImage picture(2 * signSize, 2 * signSize, QImage::Format_RGB32);
    picture.fill(Qt::black);
    // The icon starts at 48 on a canvas of 192, so 96 pixels of icon leave 48 on each side. The
    // temporary painter ends with this statement, before the picture is returned.
    QPainter(&picture).drawPixmap(signSize / 2, signSize / 2, NyIconPixmap(icon, signSize, Qt::lightGray));
    return picture;
}

// Empty parts are dropped first, so a series without a number reads "Axial" and not ": Axial".
// Sub-sequences count from 0 here and from 1 in the text: sequence 1 of 3 gives "(2/3)".
QString captionOf(const SeriesDescription& series, int sequence) {
    QStringList parts{series.number, series.description};
    parts.removeAll(QString());
    QString caption = parts.join(": ");
    if (series.sequences > 1) caption += QStringLiteral(" (%1/%2)").arg(sequence + 1).arg(series.sequences);
    return caption;
}

}  // namespace

SeriesThumbnails::SeriesThumbnails(TThumbBar& main, TThumbBar& second, StudyModel& studies, ViewPool& views,
                                   SeriesPlacement& placement)
    : m_main(main),
      m_second(second),
      m_studies(studies),
      m_views(views),
      m_placement(placement),
      m_loader(FrameLoader::Shared()) {
    m_workers.setMaxThreadCount(2);
    // The loader is shared, so a key that no series awaits simply finds no places. Several series
    // may wait for the same image, hence values().
    connect(m_loader.get(), &FrameLoader::Loaded, this,
            [this](const FrameKey& key, const LoadedImagePtr& image) {
                for (const SeriesPlace& place : m_awaited.values(key.text(2))) make(place, key, image);
                m_awaited.remove(key.text(2));
            });
    m_start.setSingleShot(true);
    m_start.setInterval(firstImagesTime);
    connect(&m_start, &QTimer::timeout, this, &SeriesThumbnails::fetch);
    for (TThumbBar* bar : {&main, &second}) {
        connect(bar, &TThumbBar::OnDblClick, this, [this, bar] { open(*bar); });
        connect(bar, &TThumbBar::OnMultiphaseButtonClick, this,
                [this, bar] { emit PhasesWanted(bar->StudyInstanceUID); });
        connect(bar, &TThumbBar::ContextMenuRequested, this, &SeriesThumbnails::MenuWanted);
    }
    connect(&placement, &SeriesPlacement::MainStudyChanged, this, [this] { RefreshSeriesThumbnails(); });
    connect(&studies, &StudyModel::StudyChanged, this, &SeriesThumbnails::RefreshSeriesThumbnails);
    connect(&placement, &SeriesPlacement::SeriesShown, this, [this](const TdView* view) {
        if (view == this->m_views.ActiveView()) FocusActiveSeriesThumb();
    });
    // The second bar is filled directly, because a refresh without an index reaches the main bar
    // only.
    connect(&placement, &SeriesPlacement::SecondStudyChanged, this, [this](const QString& studyUid) {
        fill(this->m_second, this->m_studies.IndexOf(studyUid));
        RefreshSeriesThumbnails();
    });
    connect(&views, &ViewPool::ActiveViewChanged, this, &SeriesThumbnails::FocusActiveSeriesThumb);
}

// The shared loader may live on, so the requests are withdrawn first. The new generation lets
// waiting lookups return at once, clear() drops tasks that have not begun, and at most two running
// ones are waited for.
SeriesThumbnails::~SeriesThumbnails() {
    m_loader->Forget(this, FrameLoader::Urgency::Ahead);
    ++*m_generation;
    m_workers.clear();
    m_workers.waitForDone();
}

// Emptying m_pictures makes the next fill ask for the images again, and emptying m_shown makes it
// build the bars again. The timer may still fire; fetch() then finds nothing wanted.
void SeriesThumbnails::Clear() {
    ++*m_generation;
    m_wanted.clear();
    m_awaited.clear();
    m_loader->Forget(this, FrameLoader::Urgency::Ahead);
    m_pictures.clear();
    m_shown.clear();
    m_main.Clear();
    m_second.Clear();
}

// If both bars show the study, the main bar wins. As it is also the fallback, a caller must
// compare StudyInstanceUID before relying on the result.
TThumbBar& SeriesThumbnails::GetThumbBarOfStudy(const QString& studyUid) const {
    return studyUid != m_main.StudyInstanceUID && studyUid == m_second.StudyInstanceUID ? m_second : m_main;
}

void SeriesThumbnails::RefreshSeriesThumbnails(int index) {
    const QString studyUid = index < 0 ? m_placement.MainStudy() : m_studies.StudyUid(index);
    if (studyUid == m_placement.MainStudy())
        fill(m_main, m_studies.IndexOf(studyUid));
    else if (studyUid == m_placement.SecondStudy())
        fill(m_second, index);
}

// Fills a bar. It is built anew only when its contents differ, since the reader may be about to click.
void SeriesThumbnails::fill(TThumbBar& bar, int index) {
    const std::vector<TThumbImage> thumbs = thumbnailsOf(index);
    QStringList texts{m_studies.StudyUid(index)};
    // Pictures are left out of the comparison, because arrived() sets them in the existing bar
    // without building it anew.
    for (const TThumbImage& thumb : thumbs)
        texts << thumb.ID + (thumb.IsMemberOfSequenceGroup ? '+' : ' ') + thumb.Count + ' ' +
                     thumb.Description;
    bar.ID = index < 0 ? QString() : QString::number(index);
    // Comes after thumbnailsOf(), which fills m_wanted, and before the early return, since a
    // preview image can change while the texts stay equal. A running timer is not restarted, so
    // frequent refreshes cannot put the pictures off.
    if (!m_wanted.isEmpty() && !m_start.isActive()) m_start.start();
    // The exchange stores the new texts and compares the former ones in one step.
    if (std::exchange(m_shown[&bar], texts) == texts && bar.StudyInstanceUID == texts.first()) return;

    bar.Clear();
    bar.ID = index < 0 ? QString() : QString::number(index);
    bar.StudyInstanceUID = texts.first();
    bar.SetNumberOfThumbs(int(thumbs.size()));
    for (const TThumbImage& thumb : thumbs) bar.AddThumbnail(thumb);
    bar.RefreshThumbs();
    FocusActiveSeriesThumb();
}

// The thumbnails of a study, also of series that a running retrieve has only announced.
std::vector<TThumbImage> SeriesThumbnails::thumbnailsOf(int index) {
    std::vector<TThumbImage> thumbs;
    const QList<SeriesPlace> places = m_studies.Places(index);
    const TDcmNetThreadHandler::Job job = TDcmNetThreadHandler::Instance().RunningRetrieve();
    const bool arriving = index >= 0 && job && job->CurrentSUID() == m_studies.StudyUid(index);
    for (int i = 0; i < places.size(); ++i) {
        const SeriesPlace& place = places[i];
        const SeriesDescription series = m_studies.Description(place);
        QString count = QString::number(series.images);
        if (series.sequences > 1)
            count.prepend(QString::number(m_studies.Files(place)->entries.size()) + '/');
        // During a retrieve only the series before the last finished job count as complete: with
        // JobsDone() at 3 these are places 0 and 1.
        const FrameKey image = imageFor(place, !arriving || i < job->JobsDone() - 1);
        Known& known = m_pictures[{place.seriesUid, place.sequence}];
        // The former picture stays in the entry and in the bar until the one for the new image
        // arrives.
        if (known.image != image) {
            known.image = image;
            m_wanted.append(place);
        }
        thumbs.push_back({.ID = m_studies.ThumbId(place),
                          .Picture = known.picture,
                          .Description = captionOf(series, place.sequence),
                          .Count = count,
                          .SeriesInstanceUID = place.seriesUid,
                          .IsMemberOfSequenceGroup = m_phases.value(place.studyUid).contains(place)});
    }
    // With 2 places and CurrentSerCount() at 3, announced is 4, and the loop adds the placeholders
    // "3/0" and "4/0".
    const int announced = arriving ? job->CurrentSerCount() + 1 : 0;
    for (int i = int(places.size()); i < announced; ++i)
        thumbs.push_back({.ID = QStringLiteral("%1/0").arg(i + 1),
                          .Description = TNyLocalize::Localize("Loading", "Loading")});
    return thumbs;
}

// Nine images give index 4 when complete and index 0 before. One or two images, or the setting
// FirstImageAsPreview, give index 0 in either case.
FrameKey SeriesThumbnails::imageFor(const SeriesPlace& place, bool complete) const {
    const std::shared_ptr<const SeriesFiles> files = m_studies.Files(place);
    const qsizetype count = files->entries.size();
    if (count == 0) return {};
    const bool first = TConfig::GetInstance()->GetInfo()->GetCustomSettings()->FirstImageAsPreview;
    return FrameKey::parse(files->entries[!first && complete && count > 2 ? count / 2 : 0].key);
}

void SeriesThumbnails::fetch() {
    // The list is emptied before the loop, so series wanted from now on wait for the next start of
    // the timer.
    for (const SeriesPlace& place : std::exchange(m_wanted, {})) {
        const FrameKey image = m_pictures.value({place.seriesUid, place.sequence}).image;
        const SeriesDescription series = m_studies.Description(place);
        // These series get an icon without a worker. sign() draws a QPixmap, which belongs to the
        // GUI thread, so it must not move into a background task.
        if (series.pdf || series.report || image.file.isEmpty()) {
            arrived(place, image, sign(series.report ? "log" : "document"));
            continue;
        }
        // The generation is read here, when the task is queued. The worker compares it to skip
        // useless reading, and the reply compares it again, because Clear() may have run in
        // between.
        RunInBackground(
            this,
            [image, asked = m_generation->load(), now = m_generation] {
                return asked == *now ? KeptThumbnail(image) : QImage();
            },
            [this, place, image, asked = m_generation->load()](const auto& outcome) {
                if (asked != *m_generation) return;
                const QImage picture = outcome.ValueOr();
                if (!picture.isNull()) return arrived(place, image, picture);
                const TdcmCacheList* cache = m_views.View(1)->CacheList;
                if (const LoadedImagePtr read = cache ? cache->GetPixelPresentation(image) : nullptr)
                    return make(place, image, read);
                // Entered before the request, so that the Loaded handler finds the place. Both
                // sides must use text(2) as the key.
                m_awaited.insert(image.text(2), place);
                m_loader->Request(this, image, FrameLoader::Urgency::Ahead);
            },
            &m_workers);
    }
}

// Works from pixels already read. If no thumbnail can be made of them, the series gets the "image"
// icon.
void SeriesThumbnails::make(const SeriesPlace& place, const FrameKey& key, const LoadedImagePtr& image) {
    RunInBackground(
        this, [key, image] { return MakeThumbnail(key, image); },
        [this, place, key, asked = m_generation->load()](const auto& outcome) {
            const QImage picture = outcome.ValueOr();
            if (asked == *m_generation) arrived(place, key, picture.isNull() ? sign("image") : picture);
        },
        &m_workers);
}

void SeriesThumbnails::arrived(const SeriesPlace& place, const FrameKey& image, const QImage& picture) {
    Known& known = m_pictures[{place.seriesUid, place.sequence}];
    // A late picture of a former preview image is dropped, for example that of the first image
    // when the middle one has been chosen meanwhile.
    if (known.image != image) return;
    known.picture = picture;
    for (TThumbBar* bar : {&m_main, &m_second})
        if (bar->StudyInstanceUID == place.studyUid) bar->SetPicture(m_studies.ThumbId(place), picture);
}

QString SeriesThumbnails::Caption(const SeriesPlace& place) const {
    return captionOf(m_studies.Description(place), place.sequence);
}

QImage SeriesThumbnails::Picture(const SeriesPlace& place) const {
    return m_pictures.value({place.seriesUid, place.sequence}).picture;
}

// Replaces the former list of the study. The '+' that fill() puts into its texts for a phase makes
// the bar differ, so it is built anew.
void SeriesThumbnails::MarkPhases(const QString& studyUid, const QList<SeriesPlace>& phases) {
    m_phases[studyUid] = phases;
    RefreshSeriesThumbnails(m_studies.IndexOf(studyUid));
}

void SeriesThumbnails::FocusActiveSeriesThumb() {
    const SeriesPlace place = m_placement.PlaceOf(m_views.ActiveView());
    TThumbBar& bar = GetThumbBarOfStudy(place.studyUid);
    // The bar may be the fallback for a study that neither bar shows. Its focus is then cleared,
    // so that an ID of one study does not frame a thumbnail of another.
    const bool known = !place.IsEmpty() && bar.StudyInstanceUID == place.studyUid;
    bar.FocusThumb(known ? m_studies.ThumbId(place) : QString());
    bar.SetActive(true);
    TThumbBar& other = &bar == &m_main ? m_second : m_main;
    other.FocusThumb({});
    other.SetActive(false);
}

// The thumbnail ID is looked up within the bar's own study. The defaults of LoadSeriesIntoView
// begin with image 0 and replace what the active view shows.
void SeriesThumbnails::open(const TThumbBar& bar) {
    const SeriesPlace place =
        m_studies.PlaceOf(m_studies.IndexOf(bar.StudyInstanceUID), bar.FullFocusedThumbID());
    if (m_placement.MayStandIn(m_views.ActiveView(), place))
        m_placement.LoadSeriesIntoView(m_views.ActiveView(), place);
}
