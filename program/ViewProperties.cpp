#include "program/ViewProperties.h"

#include <type_traits>

#include "foundation/FastIni.h"
#include "foundation/TextConversions.h"

static const QString Section = QStringLiteral("ViewProperties");

template <class TSelf, class F>
void TViewProperties::ForEachSetting(TSelf& self, F visit) {
    auto& settings = self.FSettings;
    const TSettings defaults;
    const auto slots = [&visit](const QString& name, auto& colors, const TTraceColors& def) {
        for (size_t i = 0; i < colors.size(); ++i) visit(name + QString::number(i), colors[i], def[i]);
    };
    slots(QStringLiteral("MainColor"), settings.MainColor, defaults.MainColor);
    slots(QStringLiteral("AuxColor"), settings.AuxColor, defaults.AuxColor);
    slots(QStringLiteral("MarkerColor"), settings.MarkerColor, defaults.MarkerColor);
    visit(QStringLiteral("LimitColor"), settings.LimitColor, defaults.LimitColor);
    visit(QStringLiteral("LimitPassColor"), settings.LimitPassColor, defaults.LimitPassColor);
    visit(QStringLiteral("UndegroundColor"), settings.UndegroundColor, defaults.UndegroundColor);
    visit(QStringLiteral("GridColor"), settings.GridColor, defaults.GridColor);
    visit(QStringLiteral("XAxisColor"), settings.XAxisColor, defaults.XAxisColor);
    visit(QStringLiteral("FontColor"), settings.FontColor, defaults.FontColor);
    visit(QStringLiteral("DataWidth"), settings.DataWidth, defaults.DataWidth, 1.0, 4.0);
    visit(QStringLiteral("MemoryWidth"), settings.MemoryWidth, defaults.MemoryWidth, 1.0, 4.0);
    visit(QStringLiteral("GridWidth"), settings.GridWidth, defaults.GridWidth, 1.0, 4.0);
    visit(QStringLiteral("FontSize"), settings.FontSize, defaults.FontSize, 8, 24);
    visit(QStringLiteral("ButtonFontSize"), settings.ButtonFontSize, defaults.ButtonFontSize, 8, 24);
    visit(QStringLiteral("ArgumentDigits"), settings.ArgumentDigits, defaults.ArgumentDigits, 5, 10);
    visit(QStringLiteral("ValueDigits"), settings.ValueDigits, defaults.ValueDigits, 3, 8);
    visit(QStringLiteral("VVMDigits"), settings.VVMDigits, defaults.VVMDigits, 3, 12);
    visit(QStringLiteral("VVMFontSize"), settings.VVMFontSize, defaults.VVMFontSize, 8, 72);
    visit(QStringLiteral("InverseColor"), settings.InverseColor, defaults.InverseColor);
    visit(QStringLiteral("EnableUpdate"), settings.EnableUpdate, defaults.EnableUpdate);
    visit(QStringLiteral("FullScreen"), settings.FullScreen, defaults.FullScreen);
    visit(QStringLiteral("HideMenuBar"), settings.HideMenuBar, defaults.HideMenuBar);
    visit(QStringLiteral("UseDigitalPanel"), settings.UseDigitalPanel, defaults.UseDigitalPanel);
    visit(QStringLiteral("SoftKeyShortcut"), settings.SoftKeyShortcut, defaults.SoftKeyShortcut, 0, 3);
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
    Assign(FSettings.DataWidth, Limit(width, 1.0, 4.0));
}
void TViewProperties::SetMemoryWidth(double width) {
    Assign(FSettings.MemoryWidth, Limit(width, 1.0, 4.0));
}
void TViewProperties::SetGridWidth(double width) {
    Assign(FSettings.GridWidth, Limit(width, 1.0, 4.0));
}
void TViewProperties::SetFontSize(int points) {
    Assign(FSettings.FontSize, Limit(points, 8, 24));
}
void TViewProperties::SetButtonFontSize(int points) {
    Assign(FSettings.ButtonFontSize, Limit(points, 8, 24));
}
void TViewProperties::SetVVMFontSize(int points) {
    Assign(FSettings.VVMFontSize, Limit(points, 8, 72));
}
void TViewProperties::SetArgumentDigits(int digits) {
    Assign(FSettings.ArgumentDigits, Limit(digits, 5, 10));
}
void TViewProperties::SetValueDigits(int digits) {
    Assign(FSettings.ValueDigits, Limit(digits, 3, 8));
}
void TViewProperties::SetVVMDigits(int digits) {
    Assign(FSettings.VVMDigits, Limit(digits, 3, 12));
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
    ForEachSetting(*this, [&settings](const QString& key, auto value, auto def, auto...) {
        using T = decltype(value);
        if constexpr (std::is_same_v<T, bool>)
            IniWriteBoolIfNotDefault(settings, Section, key, value, def);
        else if constexpr (std::is_same_v<T, double>)
            IniWriteFloatIfNotDefault(settings, Section, key, value, def);
        else
            IniWriteIntegerIfNotDefault(settings, Section, key, static_cast<int>(value), static_cast<int>(def));
    });
    if (Bounds.Width == 0) return;
    settings.WriteInteger(Section, QStringLiteral("Left"), Bounds.Left);
    settings.WriteInteger(Section, QStringLiteral("Top"), Bounds.Top);
    settings.WriteInteger(Section, QStringLiteral("Width"), Bounds.Width);
    settings.WriteInteger(Section, QStringLiteral("Height"), Bounds.Height);
}

void TViewProperties::LoadSettings(const TFastIni& settings) {
    ForEachSetting(*this, [&settings]<class T>(const QString& key, T& value, T def, auto... limits) {
        if constexpr (std::is_same_v<T, bool>)
            value = settings.ReadBool(Section, key, def);
        else if constexpr (std::is_same_v<T, double>)
            value = Limit(settings.ReadFloat(Section, key, def), limits...);
        else if constexpr (std::is_same_v<T, TColor>)
            value = static_cast<TColor>(settings.ReadInteger(Section, key, static_cast<int>(def))) & 0xFFFFFF;
        else
            value = Limit(settings.ReadInteger(Section, key, def), limits...);
    });
    FSettings.EnableUpdate = true;
    const auto bound = [&settings](const QString& key) {
        return Limit(settings.ReadInteger(Section, key, 0), -1000000, 1000000);
    };
    Bounds = {bound(QStringLiteral("Left")), bound(QStringLiteral("Top")), bound(QStringLiteral("Width")),
              bound(QStringLiteral("Height"))};
}

void TViewProperties::ResetDefaults() {
    LoadSettings(TFastIni());
    OnChange();
}
