#pragma once

#include <QColor>
#include <QElapsedTimer>
#include <QFrame>
#include <functional>
#include <optional>

class QListWidget;

// A short list next to the clicked text: one click or Enter chooses an item, anything else closes it. It shows itself
// when the event that made it has been handled, and removes itself.
class TInplacedListBox : public QFrame {
    Q_OBJECT
public:
    // `top` and `left` in the owner's coordinates; the font is the owner's.
    TInplacedListBox(QWidget* owner, std::function<void(int index)> onSelect, const QColor& text,
                     const QColor& background, int minimumWidth, int top, int left);

    // Asked before the choice is applied, as in TValueEntry.
    std::function<bool()> TargetAlive;

    void AddString(const QString& text);
    void SetItemIndex(int index);  // the item chosen at the start; none by default
    // For lists that open upwards: the list ends here instead of starting at `top`. In the owner's coordinates.
    void SetBottomEdge(int y) { FBottomEdge = y; }

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;

private:
    void Open();
    void Choose(int index);

    std::function<void(int)> FOnSelect;
    QListWidget* FList;
    int FMinimumWidth;
    QPoint FTopLeft;
    std::optional<int> FBottomEdge;
    QElapsedTimer FOpened;
};
