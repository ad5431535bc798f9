#pragma once

#include <QPointer>
#include <functional>

#include "controls/ValueEntry.h"
#include "controls/VxlSpeedButton.h"

class TInplacedEdit;

// What value keys and text keys share: a press opens an editor over the value line, another press closes it.
class TEntryKey : public TVxlSpeedButton {
    Q_OBJECT
public:
    // Asked before the key acts, whatever pressed it. True: the entry was handled elsewhere, on the keypad.
    std::function<bool(TVxlSpeedButton* sender)> OnMouseDown;

protected:
    using TVxlSpeedButton::TVxlSpeedButton;
    void Press() override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;

    // Opens the editor over `place` of the key; null when the key has nothing to edit.
    virtual TInplacedEdit* OpenEditor(const QRect& place) = 0;

private:
    QPointer<TInplacedEdit> FEditor;
};

// A soft key whose value is entered on the key itself. The refreshes write the value as its sub-caption.
class TVxlEditButton : public TEntryKey {
    Q_OBJECT
public:
    explicit TVxlEditButton(QWidget* parent = nullptr);

    // As in TValueEntry. Without getter or setter the key opens no editor.
    std::function<double()> OnGetValue;
    std::function<void(double)> OnSetValue;
    std::function<void(double& value, int rate)> OnIncrement;
    bool DelayedIncrement = false;
    // Some keys edit another quantity with each type of sweep or format of a trace. A plain number while empty.
    std::function<TQuantity()> OnGetQuantity;
    std::function<bool()> TargetAlive;

    TValueEntry Entry() const;  // what an editor of the value needs

protected:
    TInplacedEdit* OpenEditor(const QRect& place) override;
};

// A soft key whose text is entered on the key itself; the editor starts with the sub-caption.
class TVxlTextButton : public TEntryKey {
    Q_OBJECT
public:
    explicit TVxlTextButton(QWidget* parent = nullptr);

    std::function<void(const QString&)> OnSetText;

protected:
    TInplacedEdit* OpenEditor(const QRect& place) override;
};
