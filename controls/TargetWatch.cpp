#include "controls/TargetWatch.h"

#include <QTimer>

#include "controls/TypeAhead.h"
#include "foundation/Errors.h"

void WatchTarget(QObject& editor, std::function<bool()> alive, std::function<void()> drop) {
    if (!alive) return;
    auto* const timer = new QTimer(&editor);
    QObject::connect(timer, &QTimer::timeout, &editor, Guarded([timer, alive, drop] {
                         if (alive()) return;
                         timer->stop();
                         IgnoreTyping();
                         drop();
                     }));
    timer->start(100);
}
