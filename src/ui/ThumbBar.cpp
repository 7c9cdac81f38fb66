/*
 * Shows a row of thumbnails in a ThumbList and keeps the ID of the focused one beside it.
 * Thumbnails are looked up by ID in the list's model, and the place found there tells the list
 * what to frame or repaint. AddThumbnail only fills the model; RefreshThumbs then hands the whole
 * set back through Reset and frames the focused ID again. Cell sizes follow from the announced
 * number of thumbnails, so SetNumberOfThumbs belongs before the refresh.
 */
#include "ui/ThumbBar.h"

#include <QPainter>
#include <QProgressBar>
#include <QVBoxLayout>
#include <algorithm>

#include "ui/Colors.h"
#include "ui/Styles.h"
#include "ui/controls/ThumbList.h"

namespace {
constexpr QChar delimiter = '/';
constexpr int progressHeight = 5;
constexpr int scrollBarRoom = 20;
constexpr int largestPicture = 256;

// The part after the first "/": 4 for "1/4". An ID without "/" gives an empty section, which toInt
// turns into 0.
int sequenceOf(const QString& id) {
    return id.section(delimiter, 1, 1).toInt();
}

// Shrinks only, by the longer edge: 512 x 384 becomes 256 x 192. A null picture measures 0 x 0 and
// comes back as it is.
QImage limited(const QImage& picture) {
    if (qMax(picture.width(), picture.height()) <= largestPicture) return picture;
    return picture.scaled(largestPicture, largestPicture, Qt::KeepAspectRatio, Qt::SmoothTransformation);
}
}  // namespace

TThumbBar::TThumbBar(QWidget* parent)
    : QWidget(parent), m_list(new ThumbList(this)), FProgBar(new QProgressBar(this)) {
    FProgBar->setTextVisible(false);
    FProgBar->setFixedHeight(progressHeight);
    FProgBar->hide();
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_list);
    layout->addWidget(FProgBar);
    // Focus given to the bar goes on to the list.
    setFocusProxy(m_list);
}

TThumbBar::~TThumbBar() = default;

void TThumbBar::Clear() {
    m_list->Model()->Reset({});
    m_list->SetFramed(-1);
    FFocusedThumbID.clear();
    ID.clear();
    StudyInstanceUID.clear();
}

void TThumbBar::SetNumberOfThumbs(int NumberOfThumbs) {
    FNumberOfThumbs = NumberOfThumbs;
}

void TThumbBar::AddThumbnail(const TThumbImage& thumb) {
    auto& thumbs = m_list->Model()->Thumbs;
    // Goes straight into the model's container, without a Reset.
    thumbs.push_back(thumb);
    thumbs.back().Picture = limited(thumb.Picture);
}

void TThumbBar::SetPicture(const QString& ID, const QImage& picture) {
    const int index = IndexOf(ID);
    if (index < 0) return;
    m_list->Model()->Thumbs[index].Picture = limited(picture);
    m_list->PictureChanged(index);
}

void TThumbBar::RefreshThumbs() {
    m_list->Model()->Reset(std::move(m_list->Model()->Thumbs));
    // The place is looked up anew, since the focused thumbnail may now stand elsewhere. If it is
    // gone, IndexOf gives -1.
    m_list->SetFramed(IndexOf(FFocusedThumbID));
}

int TThumbBar::GetThumbSize() const {
    const int count = FNumberOfThumbs, caption = m_list->CaptionHeight();
    const int height = this->height() - caption;
    // All cells fit in one row: 4 in a bar of 400 x 86 without captions need 344, so each gets 86
    // - 5 - 2 = 79. A count of 0 also ends here, before the division below.
    if (count * height <= width()) return height - progressHeight - 2;
    const int besideScrollBar = height - progressHeight - scrollBarRoom;
    // With 6 cells, 516 exceeds 400. Beside a scroll bar each would get 86 - 5 - 20 = 61, and 6 of
    // those fit in 400, so the width is shared out: 400 / 6 - 5 = 61. With 10 cells 610 is too
    // wide, and 61 stays.
    return besideScrollBar * count > width() ? besideScrollBar : width() / count - progressHeight;
}

void TThumbBar::FocusThumb(const QString& ID) {
    int index = IndexOf(ID);
    if (ID.contains(delimiter)) {
        const int first = IndexOf(ID.section(delimiter, 0, 0) + delimiter + '0');
        // Counts on from the first part, so the parts of a series must stand together and in
        // order. With "1/0", "1/1", "2/0" in the bar, "1/1" gives 0 + 1 = 1.
        index = first < 0 ? -1 : first + sequenceOf(ID);
    }
    if (index >= GetThumbCount()) index = -1;
    // Stored before the frame moves, so that code run by SetFramed already finds the new ID.
    if (index >= 0) FFocusedThumbID = ID;
    m_list->SetFramed(index);
}

QString TThumbBar::FocusedThumbID() const {
    if (FFocusedThumbID.contains(delimiter))
        return QString::number(FFocusedThumbID.section(delimiter, 0, 0).toInt());
    return QString::number(IndexOf(FFocusedThumbID));
}

int TThumbBar::IndexOf(const QString& ID) const {
    const auto& thumbs = m_list->Model()->Thumbs;
    const auto found =
        std::find_if(thumbs.begin(), thumbs.end(), [&](const TThumbImage& t) { return t.ID == ID; });
    return found == thumbs.end() ? -1 : int(found - thumbs.begin());
}

QImage TThumbBar::GetThumb(const QString& ID) const {
    const int index = IndexOf(ID);
    return index < 0 ? QImage() : m_list->Model()->Thumbs[index].Picture;
}

QString TThumbBar::GetThumbDescription(const QString& ID) const {
    const int index = IndexOf(ID);
    return index < 0 ? QString() : m_list->Model()->Thumbs[index].Description;
}

QString TThumbBar::GetSerInstUID(const QString& ID) const {
    const int index = IndexOf(ID);
    return index < 0 ? QString() : m_list->Model()->Thumbs[index].SeriesInstanceUID;
}

int TThumbBar::GetThumbSequenceID(const QString& ID) const {
    // 0 stands for an unknown ID as well as for the first part of a series.
    return IndexOf(ID) < 0 ? 0 : sequenceOf(ID);
}

int TThumbBar::GetThumbSeriesID(const QString& SerInstUID) const {
    const auto& thumbs = m_list->Model()->Thumbs;
    const auto found = std::find_if(thumbs.rbegin(), thumbs.rend(),
                                    [&](const TThumbImage& t) { return t.SeriesInstanceUID == SerInstUID; });
    return found == thumbs.rend() ? -1 : found->ID.section(delimiter, 0, 0).toInt();
}

int TThumbBar::GetThumbCount() const {
    return int(m_list->Model()->Thumbs.size());
}

QStringList TThumbBar::GetAllSeriesDescriptions() const {
    QStringList texts;
    for (const TThumbImage& thumb : m_list->Model()->Thumbs) texts << thumb.Description;
    return texts;
}

QStringList TThumbBar::GetAllSeriesThumbIDs() const {
    QStringList ids;
    for (const TThumbImage& thumb : m_list->Model()->Thumbs) ids << thumb.ID;
    return ids;
}

void TThumbBar::ShowProgressBar(bool Enable) {
    // A range from 0 to 0 makes QProgressBar show a busy indicator instead of a share.
    SetProgress(0, 0);
    FProgBar->setVisible(Enable);
}

void TThumbBar::SetProgress(int position, int maximum) {
    // The range comes first, because QProgressBar ignores a value outside its range.
    FProgBar->setRange(0, maximum);
    FProgBar->setValue(position);
}

void TThumbBar::SetShowNumberOfImages(bool Value) {
    m_list->ShowCounts = Value;
    m_list->viewport()->update();
}

void TThumbBar::SetShowSeriesDescription(bool Value) {
    m_list->Model()->ShowDescriptions = Value;
}

void TThumbBar::SetShowCaptions(bool Value) {
    m_list->ShowCaptions = Value;
    // Captions take height from the pictures, so the cells are fitted again; the counts need only
    // a repaint.
    m_list->FitCells();
}

void TThumbBar::SetActive(bool Value) {
    FActive = Value;
    update();
}

QSize TThumbBar::sizeHint() const {
    return {400, 86};
}

void TThumbBar::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    m_list->FitCells();
}

void TThumbBar::paintEvent(QPaintEvent*) {
    const StyleColors& colors = StyleColors::Current();
    QPainter(this).fillRect(rect(), FActive ? Blend(colors.Text, colors.Window, 0.045) : colors.Window);
}
