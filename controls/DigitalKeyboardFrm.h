#pragma once

#include <QColor>
#include <QDialog>

#include "controls/ValueEntry.h"

// The numeric keypad for touch screens. Modal to the window of its owner, but the program goes on behind it. Frees
// itself when it is closed.
//
// Unit keys by UnitKind: 0 frequency, 1 time, 2 metric and 3 imperial distance, 4 dB, 6 dBm; none for 5 and others.
class TDigitalKeyboardFrm : public QDialog {
    Q_OBJECT
public:
    TDigitalKeyboardFrm(QWidget* owner, TValueEntry entry);

    void Open();  // returns at once
};

// The common way to the entry of a number: the keypad over the main form when `useDigitalPanel` is on; else an editor
// over `place` of the owner, which grows when it has a colour.
void OpenValueEditor(bool useDigitalPanel, QWidget* mainForm, QWidget* owner, const QRect& place, const QColor& color,
                     TValueEntry entry);
