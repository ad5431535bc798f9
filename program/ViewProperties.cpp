#include "program/ViewProperties.h"

#include "foundation/FastIni.h"
#include "model/SettingKeys.h"

namespace {

const QString Section = QStringLiteral("ViewProperties");

constexpr TBounds LineWidths{1, 4};  // pixels
constexpr TBounds FontSizes{8, 24};  // points
constexpr TBounds VoltmeterFontSizes{8, 72};
constexpr TBounds ArgumentDigitCounts{5, 10};
constexpr TBounds ValueDigitCounts{3, 8};
constexpr TBounds VoltmeterDigitCounts{3, 12};
constexpr TBounds WindowPlaces{-1000000, 1000000};

template <class T>
T Within(TBounds bounds, T value) {
    return Limit(value, static_cast<T>(bounds.Low), static_cast<T>(bounds.High));
}

}  // namespace

template <class TSelf, class F, class G>
void TViewProperties::ForEachSetting(TSelf& self, F visit, G visitColor) {
    auto& settings = self.FSettings;
    const TSettings defaults;
    const auto slots = [&visitColor](const QString& name, auto& colors, const TTraceColors& def) {
        for (size_t i = 0; i < colors.size(); ++i) visitColor(name + QString::number(i), colors[i], def[i]);
    };
    slots(QStringLiteral("MainColor"), settings.MainColor, defaults.MainColor);
    slots(QStringLiteral("AuxColor"), settings.AuxColor, defaults.AuxColor);
    slots(QStringLiteral("MarkerColor"), settings.MarkerColor, defaults.MarkerColor);
    visitColor(QStringLiteral("LimitColor"), settings.LimitColor, defaults.LimitColor);
    visitColor(QStringLiteral("LimitPassColor"), settings.LimitPassColor, defaults.LimitPassColor);
    visitColor(QStringLiteral("UndegroundColor"), settings.UndegroundColor, defaults.UndegroundColor);
    visitColor(QStringLiteral("GridColor"), settings.GridColor, defaults.GridColor);
    visitColor(QStringLiteral("XAxisColor"), settings.XAxisColor, defaults.XAxisColor);
    visitColor(QStringLiteral("FontColor"), settings.FontColor, defaults.FontColor);
    visit(QStringLiteral("DataWidth"), settings.DataWidth, defaults.DataWidth, LineWidths);
    visit(QStringLiteral("MemoryWidth"), settings.MemoryWidth, defaults.MemoryWidth, LineWidths);
    visit(QStringLiteral("GridWidth"), settings.GridWidth, defaults.GridWidth, LineWidths);
    visit(QStringLiteral("FontSize"), settings.FontSize, defaults.FontSize, FontSizes);
    visit(QStringLiteral("ButtonFontSize"), settings.ButtonFontSize, defaults.ButtonFontSize, FontSizes);
    visit(QStringLiteral("ArgumentDigits"), settings.ArgumentDigits, defaults.ArgumentDigits, ArgumentDigitCounts);
    visit(QStringLiteral("ValueDigits"), settings.ValueDigits, defaults.ValueDigits, ValueDigitCounts);
    visit(QStringLiteral("VVMDigits"), settings.VVMDigits, defaults.VVMDigits, VoltmeterDigitCounts);
    visit(QStringLiteral("VVMFontSize"), settings.VVMFontSize, defaults.VVMFontSize, VoltmeterFontSizes);
    visit(QStringLiteral("InverseColor"), settings.InverseColor, defaults.InverseColor, AnyValue);
    visit(QStringLiteral("EnableUpdate"), settings.EnableUpdate, defaults.EnableUpdate, AnyValue);
    visit(QStringLiteral("FullScreen"), settings.FullScreen, defaults.FullScreen, AnyValue);
    visit(QStringLiteral("HideMenuBar"), settings.HideMenuBar, defaults.HideMenuBar, AnyValue);
    visit(QStringLiteral("UseDigitalPanel"), settings.UseDigitalPanel, defaults.UseDigitalPanel, AnyValue);
    visit(QStringLiteral("SoftKeyShortcut"), settings.SoftKeyShortcut, defaults.SoftKeyShortcut, {0, 3});
}

TColor TViewProperties::TraceColor(const TTraceColors& colors, int i) const noexcept {
    return i >= 0 && i < 8 ? Shown(colors[static_cast<size_t>(i)]) : FontColor();
}

void TViewProperties::SetTraceColor(TTraceColors& colors, int i, TColor color) {
    if (i < 0 || i >= 8) return;
    colors[static_cast<size_t>(i)] = color & 0xFFFFFF;
    OnChange();
}

TColor TViewProperties::MarkerAuxColor(int i) const noexcept {
    if (i < 0 || i >= 8) return FontColor();
    return Shown(ScaleColor(FSettings.MarkerColor[static_cast<size_t>(i)], 0.67));
}

void TViewProperties::SetDataWidth(double width) {
    Assign(FSettings.DataWidth, Within(LineWidths, width));
}
void TViewProperties::SetMemoryWidth(double width) {
    Assign(FSettings.MemoryWidth, Within(LineWidths, width));
}
void TViewProperties::SetGridWidth(double width) {
    Assign(FSettings.GridWidth, Within(LineWidths, width));
}
void TViewProperties::SetFontSize(int points) {
    Assign(FSettings.FontSize, Within(FontSizes, points));
}
void TViewProperties::SetButtonFontSize(int points) {
    Assign(FSettings.ButtonFontSize, Within(FontSizes, points));
}
void TViewProperties::SetVVMFontSize(int points) {
    Assign(FSettings.VVMFontSize, Within(VoltmeterFontSizes, points));
}
void TViewProperties::SetArgumentDigits(int digits) {
    Assign(FSettings.ArgumentDigits, Within(ArgumentDigitCounts, digits));
}
void TViewProperties::SetValueDigits(int digits) {
    Assign(FSettings.ValueDigits, Within(ValueDigitCounts, digits));
}
void TViewProperties::SetVVMDigits(int digits) {
    Assign(FSettings.VVMDigits, Within(VoltmeterDigitCounts, digits));
}

void TViewProperties::SetInverseColor(bool on) {
    FSettings.InverseColor = on;
    OnChange();
}

QString TViewProperties::ColorScheme() const {
    return FSettings.InverseColor ? QStringLiteral("INV") : QStringLiteral("NORM");
}

void TViewProperties::SetColorScheme(const QString& name) {
    if (name.startsWith(u"NORM", Qt::CaseInsensitive)) SetInverseColor(false);
    if (name.startsWith(u"INV", Qt::CaseInsensitive)) SetInverseColor(true);
}

QString TViewProperties::ButtonFontName() const {
    return QStringLiteral("Tahoma");
}

void TViewProperties::SaveSettings(TFastIni& settings) const {
    settings.EraseSection(Section);
    const TSettingWriter write{settings, Section};
    ForEachSetting(*this, write, [&write](const QString& key, TColor value, TColor def) {
        write(key, static_cast<int>(value), static_cast<int>(def), AnyValue);
    });
    if (Bounds.Width == 0) return;
    settings.WriteInteger(Section, QStringLiteral("Left"), Bounds.Left);
    settings.WriteInteger(Section, QStringLiteral("Top"), Bounds.Top);
    settings.WriteInteger(Section, QStringLiteral("Width"), Bounds.Width);
    settings.WriteInteger(Section, QStringLiteral("Height"), Bounds.Height);
}

void TViewProperties::LoadSettings(const TFastIni& settings) {
    const TSettingReader read{settings, Section};
    ForEachSetting(*this, read, [&settings](const QString& key, TColor& value, TColor def) {
        value = static_cast<TColor>(settings.ReadInteger(Section, key, static_cast<int>(def))) & 0xFFFFFF;
    });
    FSettings.EnableUpdate = true;
    read(QStringLiteral("Left"), Bounds.Left, 0, WindowPlaces);
    read(QStringLiteral("Top"), Bounds.Top, 0, WindowPlaces);
    read(QStringLiteral("Width"), Bounds.Width, 0, WindowPlaces);
    read(QStringLiteral("Height"), Bounds.Height, 0, WindowPlaces);
}

void TViewProperties::ResetDefaults() {
    LoadSettings(TFastIni());
    OnChange();
}
