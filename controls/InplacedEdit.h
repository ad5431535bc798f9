#pragma once

#include <QColor>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <functional>

#include "controls/ValueEntry.h"

class QLineEdit;
class QToolButton;

// What the entry of a text needs.
struct TTextEntry {
    QString Caption;  // name for screen readers
    QString Text;     // shown at the start
    std::function<void(const QString&)> OnSetText;
    std::function<bool()> TargetAlive;  // as in TValueEntry

    bool IsAlive() const { return !TargetAlive || TargetAlive(); }
};

// The small editor that opens over a text, a key or a cell. It takes the focus, applies what was typed when it is left,
// and removes itself. What nobody touched is never applied: the text shown is rounded.
class TInplacedEdit : public QWidget {
    Q_OBJECT
public:
    // `place` in the owner's coordinates. With a colour the editor takes it as its background and grows to both sides
    // with its text; without one it is cream and stays in its place.
    TInplacedEdit(QWidget* owner, const QRect& place, TValueEntry entry, const QColor& color = {});
    TInplacedEdit(QWidget* owner, const QRect& place, TTextEntry entry, const QColor& color = {});
    ~TInplacedEdit() override;

    // Close with and without applying.
    void Commit();
    void Cancel();
};
