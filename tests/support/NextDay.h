#pragma once

#include <QByteArray>
#include <ctime>

/// Moves this process to a later day. It begins in the time zone that is last to see a day end, and Come()
/// goes to one that is 26 hours ahead. The former zone comes back at the end.
class NextDay {
public:
    NextDay() { SetZone("UTC+12"); }
    ~NextDay() { SetZone(m_before); }
    NextDay(const NextDay&) = delete;
    NextDay& operator=(const NextDay&) = delete;

    void Come() const { SetZone("UTC-14"); }

private:
    static void SetZone(const QByteArray& zone) {
        zone.isNull() ? qunsetenv("TZ") : qputenv("TZ", zone);
        tzset();
    }

    const QByteArray m_before = qgetenv("TZ");
};
