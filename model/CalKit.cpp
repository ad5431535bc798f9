#include "model/CalKit.h"

#include <algorithm>

#include "model/CalKits.h"
#include "model/StandardModel.h"

TCalKit::TCalKit(TCalKitsModule& module, const QString& label, const QString& description,
                 const std::vector<TCalStdValues>& standards)
    : FModule(module),
      FLabel(label),
      FDescription(description),
      FDefaultLabel(label),
      FDefaultDescription(description) {
    FStandards.reserve(standards.size());
    for (const TCalStdValues& values : standards) FStandards.emplace_back(*this, values);
}

void TCalKit::Changed() {
    Unsaved = true;
    FModule.Changed();
}

void TCalKit::SetLabel(const QString& label) {
    FLabel = label;
    Changed();
}

void TCalKit::SetDescription(const QString& description) {
    FDescription = description;
    Changed();
}

const TCalStd* TCalKit::Standard(TKitStandard standard) const noexcept {
    const auto index = static_cast<size_t>(standard);
    return index < FStandards.size() ? &FStandards[index] : nullptr;
}

TCalStd* TCalKit::Standard(TKitStandard standard) noexcept {
    return const_cast<TCalStd*>(std::as_const(*this).Standard(standard));
}

std::vector<TComplex> TCalKit::Response(TKitStandard standard, std::span<const double> mhz) const {
    const TCalStd* const found = Standard(standard);
    return found ? StandardResponse(found->Value(), standard, mhz, FModule.SystemZ0()) : std::vector<TComplex>();
}

void TCalKit::SetSelectedStandard(TKitStandard standard) {
    if (standard == FSelectedStandard || !Standard(standard)) return;
    FSelectedStandard = standard;
    FModule.Changed();  // TCalKit::Changed() would mark the kit as unsaved, but the selection isn't saved in files
}

void TCalKit::SetContent(TKitContent content) {
    FLabel = std::move(content.Label);
    FDescription = std::move(content.Description);
    for (size_t i = 0; i < KitStandardCount; ++i)
        if (content.Standards[i]) FStandards[i].FValue = std::move(*content.Standards[i]);
    Changed();
}

bool TCalKit::IsUnmodified() const noexcept {
    return FLabel == FDefaultLabel && FDescription == FDefaultDescription &&
           std::ranges::all_of(FStandards, &TCalStd::IsDefault);
}

void TCalKit::RestoreDefaults() {
    FLabel = FDefaultLabel;
    FDescription = FDefaultDescription;
    for (TCalStd& standard : FStandards) standard.FValue = standard.FDefault;
    Changed();
}
