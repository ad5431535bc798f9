#include "controls/TypeAhead.h"

#include <QCoreApplication>
#include <QKeyEvent>
#include <QPointer>
#include <QTimer>

namespace {

class TTypeAhead : public QObject {
public:
    explicit TTypeAhead(bool onlyReturn) : QObject(qApp), FOnlyReturn(onlyReturn) {
        FPause.setSingleShot(true);
        connect(&FPause, &QTimer::timeout, this, &QObject::deleteLater);
        FPause.start(1000);
        qApp->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override {
        if (event->type() == QEvent::MouseButtonPress || event->type() == QEvent::TouchBegin) End();
        if (event->type() != QEvent::KeyPress) return QObject::eventFilter(watched, event);
        const auto& key = *static_cast<QKeyEvent*>(event);
        const bool isReturn = key.key() == Qt::Key_Return || key.key() == Qt::Key_Enter;
        const bool command = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
        const bool ignored = !command && (isReturn || !FOnlyReturn);
        if (FOnlyReturn || isReturn || key.key() == Qt::Key_Escape)
            End();
        else
            FPause.start();
        return ignored;
    }

private:
    void End() {
        qApp->removeEventFilter(this);
        deleteLater();
    }

    QTimer FPause;
    const bool FOnlyReturn;
};

void Ignore(bool onlyReturn) {
    static QPointer<TTypeAhead> now;
    delete now;
    now = new TTypeAhead(onlyReturn);
}

}  // namespace

void IgnoreTyping() {
    Ignore(false);
}

void IgnoreReturn() {
    Ignore(true);
}
