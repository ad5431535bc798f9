#pragma once

#include <array>
#include <optional>
#include <span>
#include <vector>

#include "model/CalStd.h"

class TCalKitsModule;

// The standards of a kit in their order. Only the kit of an electronic calibration module has the last two.
enum class TKitStandard : int { Short, Open, Load, Thru, Open2, Load2 };
constexpr size_t KitStandardCount = 4;

// What a file says of a kit. Standards that it lacks stay as they are.
struct TKitContent {
    QString Label, Description;
    std::array<std::optional<TCalStdValues>, KitStandardCount> Standards;
};

// A calibration kit, with the label, description and standards that it returns to. Whatever changes is told by
// TCalKitsModule::OnChange.
class TCalKit {
public:
    TCalKit(TCalKitsModule& module, const QString& label, const QString& description,
            const std::vector<TCalStdValues>& standards);
    TCalKit(const TCalKit&) = delete;
    TCalKit& operator=(const TCalKit&) = delete;

    const QString& Label() const noexcept { return FLabel; }
    const QString& Description() const noexcept { return FDescription; }
    void SetLabel(const QString& label);
    void SetDescription(const QString& description);

    // Null when the kit has no such standard.
    TCalStd* Standard(TKitStandard standard) noexcept;
    const TCalStd* Standard(TKitStandard standard) const noexcept;
    // What a standard does to a wave at each of the frequencies, MHz: the thru lets it pass, the others reflect it.
    // Fastest when the frequencies ascend. Empty when the kit has no such standard.
    std::vector<TComplex> Response(TKitStandard standard, std::span<const double> mhz) const;

    // The one that the soft keys edit.
    TKitStandard SelectedStandard() const noexcept { return FSelectedStandard; }
    void SetSelectedStandard(TKitStandard standard);

    void SetContent(TKitContent content);
    bool IsUnmodified() const noexcept;
    void RestoreDefaults();

    // For its standards, and for whoever saves the kit.
    void Changed();
    bool Unsaved = false;

private:
    TCalKitsModule& FModule;
    QString FLabel, FDescription;
    QString FDefaultLabel, FDefaultDescription;
    std::vector<TCalStd> FStandards;
    TKitStandard FSelectedStandard = TKitStandard::Short;
};
