#include "display/ViewProperties.h"

#include <QGuiApplication>
#include <QRect>
#include <QScreen>
#include <algorithm>

#include "foundation/Errors.h"
#include "foundation/FastIni.h"
#include "foundation/Files.h"
#include "foundation/TextConversions.h"

namespace {

const QString Section = QStringLiteral("ViewProperties");

TWindowBounds DefaultBounds() {
    const QScreen* screen = QGuiApplication::primaryScreen();
    const QSize size = screen ? screen->size() : QSize(0, 0);
    return DefaultFormBounds(size.width(), size.height());
}

// Whether enough of a window can be seen to take hold of it.
bool IsOnScreen(const QRect& bounds) {
    const QList<QScreen*> screens = QGuiApplication::screens();
    return bounds.isValid() && std::ranges::any_of(screens, [&](const QScreen* screen) {
               const QRect visible = screen->geometry() & bounds;
               return visible.width() >= 100 && visible.height() >= 50;
           });
}

}  // namespace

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
    visit(QStringLiteral("UndegroundColor"), self.UndegroundColor, TColor(0));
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

TViewProperties::TViewProperties() {
    try {
        ReadIni(TFastIni(SettingsFile()));
    } catch (const TFileError&) {
        ReadIni(TFastIni());  // who reads the file first has reported it
    }
    FSettings.EnableUpdate = true;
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

TChartLook TViewProperties::Look() const {
    TChartLook look;
    for (int i = 0; i < 8; ++i) {
        const size_t slot = static_cast<size_t>(i);
        look.Main[slot] = MainColor(i);
        look.Aux[slot] = AuxColor(i);
        look.Marker[slot] = MarkerColor(i);
        look.MarkerAux[slot] = MarkerAuxColor(i);
    }
    look.Limit = LimitColor();
    look.LimitPass = LimitPassColor();
    look.Background = BackgroundColor();
    look.Grid = GridColor();
    look.XAxis = XAxisColor();
    look.Font = FontColor();
    look.DataWidth = FSettings.DataWidth;
    look.MemoryWidth = FSettings.MemoryWidth;
    look.GridWidth = FSettings.GridWidth;
    look.FontSize = FSettings.FontSize;
    look.VVMFontSize = FSettings.VVMFontSize;
    look.ArgumentDigits = FSettings.ArgumentDigits;
    look.ValueDigits = FSettings.ValueDigits;
    look.VVMDigits = FSettings.VVMDigits;
    return look;
}

TChartLook TViewProperties::PrintLook(int mode, bool inverted) const {
    TChartLook look = Look();
    const auto forEachColor = [&look](auto change) {
        for (auto* colors : {&look.Main, &look.Aux, &look.Marker, &look.MarkerAux})
            for (TColor& color : *colors) color = change(color);
        for (TColor* color : {&look.Limit, &look.LimitPass, &look.Background, &look.Grid, &look.XAxis, &look.Font})
            *color = change(*color);
    };
    if (FSettings.InverseColor) forEachColor(InvertColor);
    if (mode == 1) {
        forEachColor(GrayColor);
        for (size_t i = 0; i < 8; ++i) look.MarkerAux[i] = ScaleColor(look.Marker[i], 0.67);
    } else if (mode == 2) {
        look.Main.fill(0xFFFFFF);
        look.Marker.fill(0xFFFFFF);
        look.Aux.fill(0x808080);
        look.MarkerAux.fill(0xAAAAAA);
        look.Background = look.XAxis = 0;
        look.Grid = 0x808080;
        look.Font = look.Limit = look.LimitPass = 0xFFFFFF;
    }
    if (inverted != FSettings.InverseColor) forEachColor(InvertColor);
    return look;
}

void TViewProperties::WriteIni(TFastIni& ini) const {
    const auto write = [&ini](const QString& key, auto value, auto def, auto...) {
        using T = decltype(value);
        if constexpr (std::is_same_v<T, bool>)
            IniWriteBoolIfNotDefault(ini, Section, key, value, def);
        else if constexpr (std::is_same_v<T, double>)
            IniWriteFloatIfNotDefault(ini, Section, key, value, def);
        else
            IniWriteIntegerIfNotDefault(ini, Section, key, static_cast<int>(value), static_cast<int>(def));
    };
    ForEachSetting(*this, write);
    const TWindowBounds bounds = DefaultBounds();
    write(QStringLiteral("Left"), Left, bounds.Left);
    write(QStringLiteral("Top"), Top, bounds.Top);
    write(QStringLiteral("Width"), Width, bounds.Width);
    write(QStringLiteral("Height"), Height, bounds.Height);
}

void TViewProperties::ReadIni(const TFastIni& ini) {
    ForEachSetting(*this, [&ini]<class T>(const QString& key, T& value, T def, auto... limits) {
        if constexpr (std::is_same_v<T, bool>)
            value = ini.ReadBool(Section, key, def);
        else if constexpr (std::is_same_v<T, double>)
            value = Limit(ini.ReadFloat(Section, key, def), limits...);
        else if constexpr (std::is_same_v<T, TColor>)
            value = static_cast<TColor>(ini.ReadInteger(Section, key, static_cast<int>(def))) & 0xFFFFFF;
        else
            value = Limit(ini.ReadInteger(Section, key, def), limits...);
    });
    const TWindowBounds bounds = DefaultBounds();
    const auto readBound = [&ini](const QString& key, int def) {
        return Limit(ini.ReadInteger(Section, key, def), -1000000, 1000000);
    };
    Left = readBound(QStringLiteral("Left"), bounds.Left);
    Top = readBound(QStringLiteral("Top"), bounds.Top);
    Width = readBound(QStringLiteral("Width"), bounds.Width);
    Height = readBound(QStringLiteral("Height"), bounds.Height);
    if (!IsOnScreen(QRect(Left, Top, Width, Height))) {
        Left = bounds.Left;
        Top = bounds.Top;
        Width = bounds.Width;
        Height = bounds.Height;
    }
}

void TViewProperties::ResetDefaults() {
    ReadIni(TFastIni());
    OnChange();
}

void TViewProperties::Save() const {
    TFastIni ini(SettingsFile());
    ini.EraseSection(Section);
    WriteIni(ini);
    ini.UpdateFile();
}
