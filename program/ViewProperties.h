#pragma once

#include <QString>
#include <functional>

#include "foundation/Colors.h"
#include "foundation/Event.h"
#include "program/ChartFlags.h"
#include "traces/Channels.h"

class TFastIni;

enum class TSoftKeyShortcut : int { Ctrl, Shift, CtrlShift, Alone };

// The display settings of the program: colours, line widths, fonts, digits and flags, one set for all channels. Kept in
// the section "ViewProperties" of the settings. What charts make of them is a TChartLook.
//
// Colour getters tell what is shown: the complement while InverseColor is on. Setters take what is to be stored. Slot i
// of the trace colours serves trace i of every channel.
class TViewProperties : public TReadoutDigits {
public:
    TEvent<> OnChange;
    std::function<bool()> DrawingAllowed;  // whether the main window is visible; always while empty

    const TChartFlags& Flags() const noexcept { return FFlags; }
    void SetDisableFrequencyLabel(bool on) { Assign(FFlags.DisableFrequencyLabel, on); }
    void SetFixedGrid(bool on) { Assign(FFlags.FixedGrid, on); }

    TColor MainColor(int i) const noexcept { return TraceColor(FSettings.MainColor, i); }
    TColor AuxColor(int i) const noexcept { return TraceColor(FSettings.AuxColor, i); }
    TColor MarkerColor(int i) const noexcept { return TraceColor(FSettings.MarkerColor, i); }
    TColor MarkerAuxColor(int i) const noexcept;  // of markers on memories: darker
    TColor LimitColor() const noexcept { return Shown(FSettings.LimitColor); }
    TColor LimitPassColor() const noexcept { return Shown(FSettings.LimitPassColor); }
    TColor BackgroundColor() const noexcept { return Shown(FSettings.UndegroundColor); }
    TColor GridColor() const noexcept { return Shown(FSettings.GridColor); }
    TColor XAxisColor() const noexcept { return Shown(FSettings.XAxisColor); }
    TColor FontColor() const noexcept { return Shown(FSettings.FontColor); }
    void SetMainColor(int i, TColor color) { SetTraceColor(FSettings.MainColor, i, color); }
    void SetAuxColor(int i, TColor color) { SetTraceColor(FSettings.AuxColor, i, color); }
    void SetMarkerColor(int i, TColor color) { SetTraceColor(FSettings.MarkerColor, i, color); }
    void SetBackgroundColor(TColor color) { Assign(FSettings.UndegroundColor, color & 0xFFFFFF); }
    void SetGridColor(TColor color) { Assign(FSettings.GridColor, color & 0xFFFFFF); }
    void SetXAxisColor(TColor color) { Assign(FSettings.XAxisColor, color & 0xFFFFFF); }
    void SetFontColor(TColor color) { Assign(FSettings.FontColor, color & 0xFFFFFF); }

    double DataWidth() const noexcept { return FSettings.DataWidth; }  // pixels, 1..4
    double MemoryWidth() const noexcept { return FSettings.MemoryWidth; }
    double GridWidth() const noexcept { return FSettings.GridWidth; }
    void SetDataWidth(double width);
    void SetMemoryWidth(double width);
    void SetGridWidth(double width);

    int FontSize() const noexcept { return FSettings.FontSize; }              // of the charts, points, 8..24
    int ButtonFontSize() const noexcept { return FSettings.ButtonFontSize; }  // of the soft keys
    int VVMFontSize() const noexcept { return FSettings.VVMFontSize; }        // 8..72
    void SetFontSize(int points);
    void SetButtonFontSize(int points);
    void SetVVMFontSize(int points);

    int ArgumentDigits() const override { return FSettings.ArgumentDigits; }  // 5..10
    int ValueDigits() const override { return FSettings.ValueDigits; }        // 3..8
    int VVMDigits() const noexcept { return FSettings.VVMDigits; }            // 3..12
    void SetArgumentDigits(int digits);
    void SetValueDigits(int digits);
    void SetVVMDigits(int digits);

    bool InverseColor() const noexcept { return FSettings.InverseColor; }
    void SetInverseColor(bool on);
    QString ColorScheme() const;  // "INV" or "NORM"
    void SetColorScheme(const QString& name);

    bool EnableUpdate() const noexcept { return FSettings.EnableUpdate; }
    void SetEnableUpdate(bool on) { Assign(FSettings.EnableUpdate, on); }
    bool UpdateEnabled() const { return FSettings.EnableUpdate && (!DrawingAllowed || DrawingAllowed()); }

    bool FullScreen() const noexcept { return FSettings.FullScreen; }
    bool HideMenuBar() const noexcept { return FSettings.HideMenuBar; }
    bool UseDigitalPanel() const noexcept { return FSettings.UseDigitalPanel; }  // numbers are entered on the keypad
    void SetFullScreen(bool on) { Assign(FSettings.FullScreen, on); }
    void SetHideMenuBar(bool on) { Assign(FSettings.HideMenuBar, on); }
    void SetUseDigitalPanel(bool on) { Assign(FSettings.UseDigitalPanel, on); }

    // What presses the soft keys with F1 to F12, besides Alt, which many window managers keep for themselves.
    TSoftKeyShortcut SoftKeyShortcut() const noexcept { return FSettings.SoftKeyShortcut; }
    void SetSoftKeyShortcut(TSoftKeyShortcut shortcut) { Assign(FSettings.SoftKeyShortcut, shortcut); }

    QString ButtonFontName() const;

    // The place of the main window, which writes it; without a width it stands where it does at first.
    TWindowBounds Bounds;

    void SaveSettings(TFastIni& settings) const;
    // What is missing there gets its default. A display that was switched off is on again. Fires nothing.
    void LoadSettings(const TFastIni& settings);
    void ResetDefaults();

private:
    using TTraceColors = std::array<TColor, 8>;

    struct TSettings {
        TTraceColors MainColor{0x7FFF7F, 0x7FFFFF, 0xFF7F7F, 0x7F7FFF, 0xFFFF7F, 0xFF7FFF, 0x7FFFBF, 0x7FBFFF};
        TTraceColors AuxColor{0x5FBF5F, 0x5FBFBF, 0xBF5F5F, 0x5F5FBF, 0xBFBF5F, 0xBF5FBF, 0x5FBF8F, 0x5F8FBF};
        TTraceColors MarkerColor = MainColor;
        TColor LimitColor = 0x6060FF, LimitPassColor = 0x60E060;
        TColor UndegroundColor = 0;
        TColor GridColor = 0x3F3F3F, XAxisColor = 0x202020, FontColor = 0xE0E0E0;
        double DataWidth = 1, MemoryWidth = 1, GridWidth = 1;
        int FontSize = 10, ButtonFontSize = 10, VVMFontSize = 16;
        int ArgumentDigits = 7, ValueDigits = 5, VVMDigits = 6;
        bool InverseColor = false, EnableUpdate = true;
        bool FullScreen = false, HideMenuBar = false, UseDigitalPanel = false;
        TSoftKeyShortcut SoftKeyShortcut = TSoftKeyShortcut::Ctrl;
    };

    // Calls `visit` with the key, the value, its default and its limits, for every setting but the bounds of the main
    // window, and `visitColor` for the colours, which have no limits.
    template <class TSelf, class F, class G>
    static void ForEachSetting(TSelf& self, F visit, G visitColor);

    TColor Shown(TColor color) const noexcept { return FSettings.InverseColor ? InvertColor(color) : color & 0xFFFFFF; }
    TColor TraceColor(const TTraceColors& colors, int i) const noexcept;
    void SetTraceColor(TTraceColors& colors, int i, TColor color);
    template <class T>
    void Assign(T& field, T value) {
        if (field == value) return;
        field = value;
        OnChange();
    }

    TSettings FSettings;
    TChartFlags FFlags;
};
