/*
 * Lays a strip with text, bar, count and button over the lower edge of another widget and tracks
 * the one job it stands for. Begin and BeginBeside both fill it through Show, but only Begin sets
 * m_active, on which End, FromWorker and ActiveChanged depend. Cancel merely passes the wish on to
 * the job; the strip stays until End or EndBeside hides it.
 */
#include "browser/ProgressPanel.h"

#include <QCoreApplication>
#include <QEvent>
#include <QHBoxLayout>
#include <QLabel>
#include <QPointer>
#include <QProgressBar>
#include <QPushButton>

#include "ui/DialogParts.h"
#include "ui/language/Language.h"
#include "ui/language/Texts.h"

ProgressPanel::ProgressPanel(QWidget* area)
    : QFrame(area),
      m_area(area),
      StaticText1(new QLabel),
      m_count(MakeLabel("note")),
      ProcessGauge(new QProgressBar),
      btnCancelProcess(new QPushButton("Cancel")) {
    setObjectName("ProcessPanel");
    setProperty("panel", true);
    setAutoFillBackground(true);
    StaticText1->setTextFormat(Qt::PlainText);
    ProcessGauge->setTextVisible(false);
    btnCancelProcess->setObjectName("btnCancelProcess");
    btnCancelProcess->setMinimumWidth(112);
    auto* line = new QHBoxLayout;
    line->setContentsMargins(16, 8, 16, 8);
    line->setSpacing(16);
    line->addWidget(StaticText1);
    line->addWidget(ProcessGauge, 1);
    line->addWidget(m_count);
    line->addWidget(btnCancelProcess);
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(0);
    whole->addWidget(MakeLine());
    whole->addLayout(line);
    connect(btnCancelProcess, &QPushButton::clicked, this, &ProgressPanel::Cancel);
    // No layout of the area holds the panel, so it has to follow each resize itself.
    area->installEventFilter(this);
    hide();
}

void ProgressPanel::Show(const QString& text, std::function<void()> cancel) {
    m_cancel = std::move(cancel);
    btnCancelProcess->setVisible(m_cancel != nullptr);
    // Cancel left the button disabled if the previous job was cancelled.
    btnCancelProcess->setEnabled(true);
    SetText(text);
    SetProgress(0, 0);
    Place();
    show();
    raise();
}

void ProgressPanel::Begin(const QString& text, std::function<void()> cancel) {
    m_active = true;
    // With m_isBeside cleared, a late EndBeside of the displaced job returns early and can't hide
    // this one.
    m_isBeside = m_allowsClosing = false;
    Show(text, std::move(cancel));
    emit ActiveChanged(true);
}

void ProgressPanel::BeginBeside(const QString& text, std::function<void()> cancel) {
    if (m_active) return;
    m_isBeside = true;
    Show(text, std::move(cancel));
}

void ProgressPanel::EndBeside() {
    if (!std::exchange(m_isBeside, false)) return;
    m_cancel = nullptr;
    hide();
}

void ProgressPanel::SetText(const QString& text) {
    StaticText1->setText(text);
}

void ProgressPanel::SetProgress(int position, int maximum) {
    // A range of 0 to 0 makes Qt show a busy bar.
    ProcessGauge->setRange(0, maximum);
    ProcessGauge->setValue(position);
    m_count->setText(maximum > 0 ? FillPlaceholders(TNyLocalize::Localize("ProgressOf", "%d of %d"),
                                                    {QString::number(position), QString::number(maximum)})
                                 : QString());
}

void ProgressPanel::SetShare(int position, int maximum) {
    SetProgress(position, maximum);
    // Replaces the count just set by SetProgress. The division rounds down: 3 of 7 gives "42 %".
    m_count->setText(maximum > 0 ? QString("%1 %").arg(position * 100 / maximum) : QString());
}

void ProgressPanel::Cancel() {
    btnCancelProcess->setEnabled(false);
    // m_cancel is emptied before the call, so a second click finds nothing, and the handler may
    // itself call End or Begin.
    if (const auto cancel = std::exchange(m_cancel, nullptr)) cancel();
}

std::function<void(int)> ProgressPanel::FromWorker(void (ProgressPanel::*show)(int, int), int maximum) {
    return [panel = QPointer(this), show, maximum](int position) {
        const auto tell = [=] {
            // Runs in the application's thread, where the panel may have been deleted or its job
            // ended since the worker reported.
            if (panel && panel->IsActive()) (panel->*show)(position, maximum);
        };
        QMetaObject::invokeMethod(qApp, tell, Qt::QueuedConnection);
    };
}

void ProgressPanel::End() {
    if (!m_active) return;
    // Cleared before the signal, so that receivers already find IsActive false.
    m_active = false;
    m_cancel = nullptr;
    hide();
    emit ActiveChanged(false);
}

bool ProgressPanel::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize) Place();
    return false;
}

void ProgressPanel::Place() {
    // At least 50 pixels: in an area 600 high, a hint of 40 puts the top at 550.
    const int height = qMax(50, sizeHint().height());
    setGeometry(0, m_area->height() - height, m_area->width(), height);
}
