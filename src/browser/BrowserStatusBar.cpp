/*
 * Shows the number of studies, the latest event, the running retrieve, the job count and a light
 * for the storage server in one line. Apart from the event, whose text is handed in, the parts are
 * redrawn by methods that read the present state from the study list, the job queue or the server
 * watch. The signals therefore only say that something changed, and UpdateTexts can call these
 * methods at any time to fill in the texts again. A timer follows the progress while a retrieve
 * runs.
 */
#include "browser/BrowserStatusBar.h"

#include <QLabel>
#include <QPainter>
#include <QProgressBar>
#include <QStyle>
#include <QTimer>
#include <QToolButton>

#include "browser/ServerWatch.h"
#include "browser/studies/StudyTableModel.h"
#include "network/DcmNetThreadHandler.h"
#include "ui/DialogParts.h"
#include "ui/Styles.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

namespace {

QString statusText(const char* key, const char* english, const QStringList& values = {}) {
    return FillPlaceholders(TNyLocalize::Localize(key, english), values);
}

QIcon light(const QColor& color) {
    // Drawn larger than the 10 pixels at which the buttons show it, with a clear margin of 4
    // pixels around the circle.
    QPixmap dot(32, 32);
    dot.fill(Qt::transparent);
    QPainter painter(&dot);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawEllipse(QRectF(4, 4, 24, 24));
    return dot;
}

// A line of text that takes the free width, and demands none.
class EventLabel : public QLabel {
public:
    EventLabel() {
        setObjectName("lblStatusEvent");
        setProperty("kind", "note");
        // Ignored makes the layout disregard the text's width, so a long message cannot widen the
        // window.
        setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
    }

protected:
    // Shortens the text at each painting and not when it is set, so a wider window shows more of
    // it again.
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        const QRect area = contentsRect();
        style()->drawItemText(&painter, area, int(alignment()), palette(), isEnabled(),
                              fontMetrics().elidedText(text(), Qt::ElideRight, area.width()),
                              foregroundRole());
    }
};

QToolButton* makeButton(const char* name) {
    auto* button = new QToolButton;
    button->setObjectName(name);
    button->setProperty("small", true);
    button->setProperty("translated", false);
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setIconSize({10, 10});
    return button;
}

}  // namespace

// The list and the server are kept as pointers and read at each update, the first time at the end
// of this constructor. Neither may be null.
BrowserStatusBar::BrowserStatusBar(const StudyTableModel* list, const ServerWatch* server, QWidget* parent)
    : QStatusBar(parent),
      m_list(list),
      m_server(server),
      m_counts(new QLabel),
      m_event(new EventLabel),
      m_retrieve(new QLabel),
      m_gauge(new QProgressBar),
      m_jobs(makeButton("btnStatusJobs")),
      m_light(makeButton("btnStatusServer")),
      m_jobTimer(new QTimer(this)) {
    setObjectName("StatusBar1");
    setSizeGripEnabled(false);
    m_event->setTextFormat(Qt::PlainText);
    m_gauge->setFixedWidth(120);
    m_gauge->setTextVisible(false);
    addWidget(m_counts);
    addWidget(MakeLine(Qt::Vertical));
    addWidget(m_event, 1);
    for (QWidget* widget : {static_cast<QWidget*>(m_retrieve), static_cast<QWidget*>(m_gauge),
                            static_cast<QWidget*>(m_jobs), static_cast<QWidget*>(m_light)})
        addPermanentWidget(widget);

    connect(list, &StudyTableModel::CountChanged, this, &BrowserStatusBar::ShowCounts);
    connect(list, &StudyTableModel::TicksChanged, this, &BrowserStatusBar::ShowCounts);
    connect(server, &ServerWatch::Changed, this, &BrowserStatusBar::ShowServer);
    connect(server, &ServerWatch::Told, this, &BrowserStatusBar::ShowServer);
    connect(&TDcmNetThreadHandler::Instance(), &TDcmNetThreadHandler::Changed, this,
            &BrowserStatusBar::ShowJobs);
    connect(m_jobs, &QToolButton::clicked, this, &BrowserStatusBar::JobsClicked);
    connect(m_light, &QToolButton::clicked, this, &BrowserStatusBar::LogClicked);
    // The queue's signal starts the timer through ShowJobs, which then runs every 300 ms until no
    // retrieve is left.
    m_jobTimer->setInterval(300);
    connect(m_jobTimer, &QTimer::timeout, this, &BrowserStatusBar::ShowJobs);
    UpdateTexts();
}

void BrowserStatusBar::UpdateTexts() {
    ShowCounts();
    ShowJobs();
    ShowServer();
}

void BrowserStatusBar::ShowEvent(const QString& text) {
    // The line gets a shortened text without line breaks, while the tool tip below receives all of
    // it.
    m_event->setText(Shortened(text).replace('\n', ' '));
    m_event->setToolTip(ToolTipText(text));
}

// Builds the text in steps, each taking the former one as its first value. 12 studies with 3
// hidden and 2 ticked give: 12 studies, 3 hidden by "Status", 2 ticked.
void BrowserStatusBar::ShowCounts() {
    const int count = m_list->Count(), ticked = m_list->TickedCount(), hidden = m_list->HiddenByStatus();
    QString studies = count == 1 ? statusText("StatusOneStudy", "1 study")
                                 : statusText("StatusStudies", "%d studies", {QString::number(count)});
    if (hidden > 0)
        studies =
            statusText("StatusHidden", "%s, %d hidden by \"Status\"", {studies, QString::number(hidden)});
    m_counts->setText(ticked == 0
                          ? studies
                          : statusText("StatusTicked", "%s, %d ticked", {studies, QString::number(ticked)}));
}

void BrowserStatusBar::ShowJobs() {
    const auto& queue = TDcmNetThreadHandler::Instance();
    m_jobs->setText(statusText("StatusJobs", "Jobs: %d", {QString::number(queue.Count())}));
    const auto retrieve = queue.RunningRetrieve();
    m_retrieve->setVisible(retrieve != nullptr);
    m_gauge->setVisible(retrieve != nullptr);
    // Without a retrieve there is no progress to follow, so polling ends until the queue reports a
    // change.
    if (!retrieve) return m_jobTimer->stop();
    const int done = retrieve->JobsDone(), all = retrieve->JobCount();
    m_retrieve->setVisible(all > 0);  // 0 while the retrieve still asks the archive
    m_retrieve->setText(
        statusText("StatusRetrieving", "Retrieving %d of %d", {QString::number(done), QString::number(all)}));
    // With 0 jobs the range is 0 to 0, for which QProgressBar shows a busy indicator instead of a
    // share.
    m_gauge->setRange(0, all);
    m_gauge->setValue(done);
    // Starting an active timer would begin its interval anew, and frequent changes of the queue
    // could put off the next timeout again and again.
    if (!m_jobTimer->isActive()) m_jobTimer->start();
}

void BrowserStatusBar::ShowServer() {
    const StyleColors& colors = StyleColors::Current();
    const QStringList news = m_server->News();
    // A server that does not run takes precedence over news; news alone turn the light to the
    // warning colour.
    m_light->setIcon(light(!m_server->IsRunning() ? colors.Danger
                           : news.isEmpty()       ? colors.Success
                                                  : colors.Warning));
    m_light->setText(statusText("StatusServer", "Server"));
    const QString state = m_server->IsRunning()
                              ? statusText("ServerRuns", "The storage server is running.")
                              : statusText("ServerStands", "The storage server does not answer.");
    constexpr qsizetype mostLines = 30;  // a longer list is cut; the log has all lines
    // The server's own text replaces the general sentence if there is one.
    QStringList lines(m_server->Text().isEmpty() ? state : m_server->Text());
    if (news.size() > mostLines) lines << "...";
    // With 45 news the tool tip has the state, "..." and the latest 30. qMin is needed because
    // last() must not be asked for more lines than exist.
    m_light->setToolTip(ToolTipText((lines + news.last(qMin(news.size(), mostLines))).join('\n')));
    // Puts into words what sighted users see from the colour of the light.
    m_light->setAccessibleDescription(state);
}
