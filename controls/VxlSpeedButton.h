#pragma once

#include <QElapsedTimer>
#include <limits>
#include <vector>

#include "controls/SoftKey.h"
#include "foundation/Slot.h"

// Separator lines at the edges of a key.
enum TBreak { btNone, btTop, btBottom, btBoth };

// A soft key: runs an action, opens another bar, or is one choice among the radio keys of its bar. It keeps no state of
// the model: a click never changes a check mark, the refreshes write all marks and texts. It also works alone on a
// form.
class TVxlSpeedButton : public TSoftKey {
    Q_OBJECT
public:
    // The tag of keys that stand for no value; never found by TVxlButtonBar::GetButtonByTag.
    static constexpr int NoTag = std::numeric_limits<int>::min();

    explicit TVxlSpeedButton(QWidget* parent = nullptr);

    // The key is the argument. The link is read afterwards, so that the handler may change it.
    TSlot<TVxlSpeedButton*> OnClick;

    TVxlButtonBar* Bar() const noexcept { return FBar; }
    int Tag() const noexcept { return FTag; }
    const QString& ShortSubCaption() const noexcept { return FShortSubCaption; }
    bool RadioItem() const noexcept { return FRadioItem; }
    bool Checked() const noexcept { return FChecked; }
    TBreak Break() const noexcept { return FBreak; }
    const std::vector<int>& Glyph() const noexcept { return FGlyph; }
    // A radio key, or one that has ever been checked.
    bool IsCheckable() const noexcept { return FRadioItem || FWasChecked; }

    void SetTag(int tag) noexcept { FTag = tag; }
    // Short form of the choice, shown on the key that opens the bar.
    void SetShortSubCaption(const QString& text);
    void SetRadioItem(bool radioItem) noexcept { FRadioItem = radioItem; }
    // Checking a radio key unchecks the others of its bar and shows its choice on the top key and on the keys above,
    // which are checked too when they are radio keys. That happens on every call, also when the key was checked before.
    void SetChecked(bool checked);
    // Off: the keys above do not show the choice.
    void SetExportSubCaption(bool on) noexcept { FExportSubCaption = on; }
    void SetBreak(TBreak lines);
    // A picture of a layout in place of the caption: cells in each row from the top.
    void SetGlyph(std::vector<int> cellsPerRow);

    // Brings the bar of the key to the front, selects the key, scrolls it into view, and clicks it when it is enabled.
    // For menu items and keyboard shortcuts.
    virtual void Execute();

    // Whether the keyboard would press it now.
    bool IsSelected() const;

protected:
    void Press() override;
    void TextChanged() override;
    QString SpokenCaption() const override;
    void enterEvent(QEnterEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseDoubleClickEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

    // A key that stands for nothing, such as a missing language, shows an empty face.
    virtual bool IsBlank() const;
    // Inside the face of the key.
    virtual void DrawContent(QPainter& painter, const QColor& caption, const QColor& value) const;
    // Takes the focus, which ends an open editor, selects the key, runs the handler and opens the link.
    void RunHandlerAndLink();
    // Whether the first half of a double click was for this key, not for one whose place it has taken.
    bool HadFirstClick() const;

private:
    friend class TVxlButtonBar;
    void ExportChoice() const;

    TVxlButtonBar* FBar = nullptr;
    int FTag = NoTag;
    QString FShortSubCaption;
    std::vector<int> FGlyph;
    TBreak FBreak = btNone;
    bool FRadioItem = false;
    bool FChecked = false;
    bool FWasChecked = false;
    bool FExportSubCaption = true;
    QElapsedTimer FPressed;
    bool FTouched = false;  // by a finger, which leaves no pointer behind
};
