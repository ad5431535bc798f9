#pragma once

#include <QWidget>
#include <span>
#include <vector>

#include "foundation/Slot.h"

class QKeyEvent;
class TVxlButton;
class TVxlSpeedButton;

// One menu: a top key and a column of soft keys. All bars lie in the same panel and fill it; exactly one is topmost and
// visible. A bar with more keys than fit shows a scroll key at each end.
class TVxlButtonBar : public QWidget {
    Q_OBJECT
public:
    explicit TVxlButtonBar(QWidget* panel);

    // The bar became, or ceased to be, topmost. The hidden bar's event comes first: some bars share a table below the
    // charts.
    TSlot<> OnShow;
    TSlot<> OnHide;

    // Caption, value and return link of the bar.
    TVxlButton& TopButton() const noexcept { return *FTopButton; }
    // Appends a key, which the bar owns from now on.
    void AddButton(TVxlSpeedButton* key);
    // Hide a key for good and shorten the bar.
    void RemoveButton(int index);
    void RemoveLastButton() { RemoveButton(FCount - 1); }

    int Count() const noexcept { return FCount; }
    std::span<TVxlSpeedButton* const> Keys() const noexcept { return {FKeys.data(), static_cast<size_t>(FCount)}; }
    // Keys from 0; null beyond the end.
    TVxlSpeedButton* GetButton(int index) const noexcept;
    // The last key with this tag, or null.
    TVxlSpeedButton* GetButtonByTag(int tag) const noexcept;
    // What stands at a place below the top key, from 1, scroll keys included; or null.
    TVxlSpeedButton* GetButtonAtPos(int place) const noexcept;

    void SetTopmost(bool topmost = true);
    bool IsTopmost() const noexcept { return FTopmost; }
    static TVxlButtonBar* TopmostBar(const QWidget& panel);
    // Makes the bar topmost to which the top key links; nothing without a link. Works on any bar, topmost or not.
    void Return();
    // Follows the links of the top keys to the bar that has none.
    void GoHome();

    // The key that Space and Enter press, counted from 0.
    int Selected() const noexcept { return FSelected; }
    void Select(int index);
    void Select(const TVxlSpeedButton* key);
    void SelectChoice();                             // the radio key that is checked, if any
    int Offset() const noexcept { return FOffset; }  // first key shown
    void FocusTopKey();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void wheelEvent(QWheelEvent* event) override;

private:
    friend class TVxlButton;
    friend class TVxlSpeedButton;
    class TScrollKey;

    bool HandleKey(const QKeyEvent& event);
    void SelectionLookChanged();
    void ReportSelection();
    void ScrollTo(int offset);
    void Arrange();

    TVxlButton* FTopButton;
    std::vector<TVxlSpeedButton*> FKeys;
    TScrollKey* FUpKey = nullptr;  // both are made when they are first needed
    TScrollKey* FDownKey = nullptr;
    int FCount = 0;
    int FSelected = 0;
    int FOffset = 0;
    int FShownCount = 0;
    int FWheel = 0;
    bool FScrolls = false;
    bool FTopmost = false;
    bool FExporting = false;
};
