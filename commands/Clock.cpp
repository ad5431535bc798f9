#include "commands/Clock.h"

#include <QDateTime>
#include <ctime>

#include "foundation/RemoteErrors.h"
#include "foundation/TextConversions.h"

namespace {

std::array<int, 3> Three(std::span<const double> numbers) {
    if (numbers.size() != 3) throw TAbortError(RemoteErrors::Parameter);
    return {ToInt(numbers[0]), ToInt(numbers[1]), ToInt(numbers[2])};
}

void SetClock(QDate date, QTime time) {
    if (!date.isValid() || !time.isValid()) return;
    const qint64 ms = QDateTime(date, time).toMSecsSinceEpoch();
    const timespec now{.tv_sec = ms / 1000, .tv_nsec = ms % 1000 * 1000000};
    clock_settime(CLOCK_REALTIME, &now);
}

}  // namespace

std::array<int, 3> Date() {
    const QDate date = QDate::currentDate();
    return {date.year(), date.month(), date.day()};
}

std::array<int, 3> Time() {
    const QTime time = QTime::currentTime();
    return {time.hour(), time.minute(), time.second()};
}

void SetDate(std::span<const double> date) {
    const auto [year, month, day] = Three(date);
    SetClock(QDate(year, month, day), QTime::currentTime());
}

void SetTime(std::span<const double> time) {
    const auto [hour, minute, second] = Three(time);
    SetClock(QDate::currentDate(), QTime(hour, minute, second));
}
