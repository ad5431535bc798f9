#pragma once

#include "controls/NumberLine.h"
#include "foundation/Slot.h"
#include "plugins/converter/ChartValues.h"

class QLabel;

// An entry line for a frequency, with its unit behind the number. The letter of a prefix, such as "M", changes the unit
// and not the number.
class TscFreqEdit : public TNumberLine {
    Q_OBJECT
public:
    explicit TscFreqEdit(QWidget* parent = nullptr);

    int Precision = 10;      // significant digits
    bool AutoWidth = false;  // as wide as the number and its unit

    TSlot<> OnConfirm;  // Enter, or the focus is lost
    TSlot<> OnEscape;

    std::optional<double> Value() const;  // none without a number
    void SetValue(double value);
    void SetUnit(const QString& unit, TscLocale locale);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void ShowPrefix(const TscPrefix& prefix);
    void PlaceUnit();

    QLabel* FUnitLabel;
    QString FUnit;
    TscLocale FLocale = TscLocale::English;
    double FMultiplier = 1;
};
