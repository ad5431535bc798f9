#pragma once

#include <QColor>
#include <QPointer>
#include <QTimer>
#include <QWidget>
#include <functional>
#include <memory>

#include "controls/ValueEntry.h"

class QLineEdit;
class TNumberLine;

// What the entry of a text needs.
struct TTextEntry {
    QString Caption;  // name for screen readers
    QString Text;     // shown at the start
    std::function<void(const QString&)> OnSetText;
    std::function<bool()> TargetAlive;  // as in TValueEntry
};

// The small editor that opens over a text, a key or a cell. It takes the focus, applies what was typed when it is left,
// and removes itself. What nobody touched is never applied: the text shown is rounded.
//
// Numbers: a unit typed behind the number applies it as soon as its letters leave no doubt ("2.5g"); the arrow and page
// keys, the wheel and the buttons at the right step the value. Enter leaves only with a number, Escape always and
// without applying.
class TInplacedEdit : public QWidget {
    Q_OBJECT
public:
    // `place` in the owner's coordinates. With a colour the editor takes it as its background and grows to both sides
    // with its text; without one it is cream and stays in its place.
    TInplacedEdit(QWidget* owner, const QRect& place, TValueEntry entry, const QColor& color = {});
    TInplacedEdit(QWidget* owner, const QRect& place, TTextEntry entry, const QColor& color = {});

    void MoveTo(const QRect& place);             // where the edited text stands now, in the parent's coordinates
    void SetAlignment(Qt::Alignment alignment);  // of the text; at the left by default

    // Close with and without applying.
    void Commit() { Close(true, false); }
    void Cancel() { Close(false, false); }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void moveEvent(QMoveEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    void Open(QLineEdit* line, const QString& caption, const QColor& color);
    void FitIntoOwner();
    void AddStepButtons();
    bool HandleKey(const QKeyEvent& event);
    bool Accept();
    void Close(bool apply, bool giveFocusBack);
    bool TypeUnit(const QKeyEvent& key);

    void ShowValue(double value);
    void Step(int rate);
    void EndStep();
    void HoldButton(int direction);

    std::shared_ptr<const TValueEntry> FEntry;  // shared with the calls under way: they may destroy the editor
    std::shared_ptr<const TTextEntry> FTextEntry;
    QRect FPlace;
    bool FGrows = false;
    bool FFitting = false;
    QLineEdit* FLine = nullptr;
    TNumberLine* FNumber = nullptr;  // the same line when a number is edited
    QWidget* FUpButton = nullptr;
    QWidget* FDownButton = nullptr;
    QPointer<QWidget> FFormerFocus;
    double FValue = 0;  // exactly what was last shown or stepped
    bool FStepPending = false;
    bool FClosed = false;
    QTimer FHold;
    int FHeldSteps = 0;
    int FHeldDirection = 0;
    QTimer FWheelEnd;
    int FWheel = 0;
};
