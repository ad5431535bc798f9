#pragma once

#include <QColor>
#include <QDialog>
#include <functional>
#include <memory>
#include <vector>

#include "controls/ValueEntry.h"
#include "foundation/Units.h"

class QLabel;
class TInplacedEdit;
class TNumberLine;
class TVxlSpeedButton;

// The numeric keypad for touch screens. Modal to the window of its owner, but the program goes on behind it. Frees
// itself when it is closed.
//
// A unit key for each unit of the quantity; the number is in the chosen unit.
class TDigitalKeyboardFrm : public QDialog {
    Q_OBJECT
public:
    TDigitalKeyboardFrm(QWidget* owner, TValueEntry entry);

    void Open();  // returns at once

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    // `cells`: column, row, and the number of both that the key covers.
    TVxlSpeedButton* AddKey(const QString& name, const QString& caption, const QRect& cells,
                            std::function<void()> press);
    QRect PlaceOf(const QRect& cells) const;
    void ChooseUnit(size_t index);
    bool TypeUnit(const QKeyEvent& key);
    double FactorOf(size_t unit) const;
    void Apply();

    std::shared_ptr<const TValueEntry> FEntry;
    TUnitTable FUnits;  // empty without unit keys
    std::vector<TVxlSpeedButton*> FUnitKeys;
    size_t FUnit = 0;
    size_t FFirstUnit = 0;
    QString FTypedLetters;  // since the number has changed
    int FCellSize = 0;
    int FUnitWidth = 0;
    TNumberLine* FValue = nullptr;
    QLabel* FUnitLabel = nullptr;
};

// The common way to the entry of a number: the keypad over the main form when `useDigitalPanel` is on; else an editor
// over `place` of the owner, which grows when it has a colour. Returns that editor.
TInplacedEdit* OpenValueEditor(bool useDigitalPanel, QWidget* mainForm, QWidget* owner, const QRect& place,
                               const QColor& color, TValueEntry entry);
