#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QTimer>
#include <optional>

class CinePanel;
class CommandTable;
class ImageSteps;
class TdView;
class ViewPool;

/// Plays the images of the active view one after the other, each film at its own speed, unless the reader
/// chooses one. Asks for the next image when the last one is on the screen. So a film with slow pictures is
/// slower, but complete. Images are left out only when the film is faster than the screen.
class CinePlayer : public QObject {
    Q_OBJECT
public:
    static constexpr int DefaultInterval = 40;  ///< ms that an image without a frame time is shown
    enum class State { Stopped, Playing, Waiting, Paused };  ///< Waiting: for a late picture

    CinePlayer(CommandTable& commands, ViewPool& views, ImageSteps& steps);
    ~CinePlayer() override;

    bool IsOn() const { return m_state != State::Stopped; }
    void Play();
    void Pause();
    void Stop();
    const TdView* View() const { return m_view; }  ///< the view that plays or has played last

    /// Sets how many images are shown each second. A negative speed plays backwards. With 0 the film stands
    /// still, but is not ended.
    void SetSpeed(int speed);
    int Speed() const;

signals:
    void Switched(bool on);  ///< on while playing or paused; the study's layout does not change then

private:
    void addCommands(CommandTable& commands);
    void enter(State next);
    void chooseRate(int rate);
    void choosePace();
    void tick();
    void forward(int images);
    void showPace(bool late);

    ViewPool& m_views;
    ImageSteps& m_steps;
    CommandTable& m_commands;
    CinePanel* pnCine;
    State m_state = State::Stopped;
    TdView* m_view = nullptr;  ///< the view that plays or has played last
    int m_rate = 0;            ///< images per second, chosen in the menu; 0: as the images say
    int m_interval = DefaultInterval;
    std::optional<int> m_filmTime;  ///< the images' own frame time; empty when another speed is chosen
    bool m_backwards = false;
    QTimer AutoPlayTimer;
    QElapsedTimer m_clock;
    qint64 m_due = 0;  ///< when the next image is to come, ms of the clock
};
