/*
 * Builds a panel of two cards that lies over another widget, the area, and is placed by its own
 * arithmetic instead of a layout. The constructor makes the cards, and an event filter on the area
 * moves the panel whenever the area changes its size. Title, port and address stay empty until
 * ShowServer fills them. Clicks only go out as signals, so the owner decides what follows.
 */
#include "browser/WelcomeNote.h"

#include <QEvent>
#include <QGridLayout>
#include <QLabel>
#include <QNetworkInterface>
#include <QPushButton>

#include "ui/DialogParts.h"
#include "ui/controls/SmallControls.h"

namespace {
constexpr QSize cardSize(350, 192);

QLabel* makeValue() {
    QLabel* label = MakeLabel("cover");
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    return label;
}

// The address at which other devices reach this computer; without a network its name.
QString ownAddress() {
    // With several network adapters the first fitting address in the system's order wins.
    // Link-local ones are skipped, since a computer gives them to itself when it was assigned
    // none.
    for (const QHostAddress& address : QNetworkInterface::allAddresses())
        if (address.protocol() == QAbstractSocket::IPv4Protocol && !address.isLoopback() &&
            !address.isLinkLocal())
            return address.toString();
    return QSysInfo::machineHostName();
}
}  // namespace

WelcomeNote::WelcomeNote(QWidget* area) : QWidget(area), m_area(area) {
    setObjectName("WelcomeNote");
    auto* cards = new QHBoxLayout;
    cards->setSpacing(24);
    cards->addWidget(MakeServerCard());
    cards->addWidget(MakeFolderCard());
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->setSpacing(14);
    whole->addWidget(MakeLabel("title", "No studies yet", "lbNoStudies"));
    whole->addLayout(cards);
    // A child gets no event when its parent changes size, so the note watches the area's events.
    // Place then sets the position for the size that the area has already.
    area->installEventFilter(this);
    Place();
}

QWidget* WelcomeNote::MakeServerCard() {
    auto* card = new QFrame;
    card->setProperty("card", true);
    card->setMinimumSize(cardSize);
    m_title = makeValue();
    m_port = makeValue();
    m_address = makeValue();
    btnFirstStart = new QPushButton("Initial configuration");
    btnFirstStart->setObjectName("btnFirstStart");
    btnFirstStart->hide();
    connect(btnFirstStart, &QPushButton::clicked, this, &WelcomeNote::ConfigurationWanted);
    auto* grid = new QGridLayout(card);
    grid->setContentsMargins(20, 16, 20, 16);
    grid->setHorizontalSpacing(24);
    grid->addWidget(MakeLabel("note", "Other devices send images here with", "lbSendHere"), 0, 0, 1, 2);
    grid->addWidget(MakeLabel("note", "AE title", "lbTitle"), 1, 0);
    grid->addWidget(m_title, 1, 1);
    grid->addWidget(MakeLabel("note", "Address", "lbAddress"), 2, 0);
    grid->addWidget(m_address, 2, 1);
    grid->addWidget(MakeLabel("note", "Port", "lbPort"), 3, 0);
    grid->addWidget(m_port, 3, 1);
    // The empty row 4 takes the spare height and so keeps the button at the card's lower edge.
    grid->setRowStretch(4, 1);
    grid->addWidget(btnFirstStart, 5, 0, 1, 2, Qt::AlignLeft);
    grid->setColumnStretch(1, 1);
    return card;
}

QWidget* WelcomeNote::MakeFolderCard() {
    auto* card = new QFrame;
    card->setProperty("drop", true);
    card->setMinimumSize(cardSize);
    auto* picture = new TNyMaterialSpeedButton;
    picture->SetIcon("folder-drop", 36);
    picture->setObjectName("btnChooseFolder");
    picture->setAccessibleName("Choose a folder");
    connect(picture, &QToolButton::clicked, this, &WelcomeNote::FolderWanted);
    auto* column = new QVBoxLayout(card);
    column->addStretch();
    column->addWidget(picture, 0, Qt::AlignHCenter);
    column->addWidget(MakeLabel({}, "Drop a folder here", "lbDropHere"), 0, Qt::AlignHCenter);
    column->addStretch();
    return card;
}

void WelcomeNote::ShowServer(const QString& title, const QString& port) {
    m_title->setText(title);
    m_port->setText(port);
    m_address->setText(ownAddress());
}

void WelcomeNote::AllowConfiguration() {
    btnFirstStart->show();
}

bool WelcomeNote::eventFilter(QObject*, QEvent* event) {
    if (event->type() == QEvent::Resize) Place();
    // False lets the area handle its own resizing as well.
    return false;
}

void WelcomeNote::Place() {
    const QSize size = sizeHint();
    // An area of 1000 x 600 and a note of 724 x 240 give x = 276 / 2 = 138 and y = 360 / 3 = 120,
    // above the middle. In a small area the offsets stay at 16 and 8, and the note keeps its size.
    setGeometry(qMax(16, (m_area->width() - size.width()) / 2),
                qMax(8, (m_area->height() - size.height()) / 3), size.width(), size.height());
}
