#include "instrument/Device.h"

TDevice::TDevice(int modelIndex) : FModelIndex(modelIndex), FMaxPoints(Kind() == TModelKind::ZM4800 ? 16001 : 200001) {}

void TDevice::SetModelIndex(int index) {
    if (index == FModelIndex || index < 0 || index >= static_cast<int>(KnownDevices.size())) return;
    FModelIndex = index;
    FModelChanged = true;
}

void TDevice::SetModelFromFamily(int family) {
    FAutoDetect = false;
    switch (family) {
        case 0:
            SetModelIndex(0);
            break;
        case 1:
        case 3:
            SetModelIndex(3);
            break;
        case 2:
        case 4:
            SetModelIndex(4);
            break;
        case 5:
            SetModelIndex(7);
            break;
        default:
            break;
    }
}

void TDevice::SetAutoDetect(bool on) {
    if (on == FAutoDetect) return;
    FAutoDetect = on;
    if (on && !ConnectedSerial) OnConnectWanted(false);
}

bool TDevice::AcceptsRow(int row) const noexcept {
    // Some rows are known only by name: nothing here can plan their points or read their answers.
    if (KindOfModel(row) == TModelKind::None) return false;
    return FDemoMode || FAutoDetect || KnownDevices[static_cast<size_t>(row)].Family == ModelFamily();
}

void TDevice::SetAnalyzerSerial(uint32_t serial) {
    if (serial == FAnalyzerSerial) return;
    FAnalyzerSerial = serial;
    if (!ConnectedSerial) {
        OnConnectWanted(false);
    } else if (serial != 0 && *ConnectedSerial != serial) {
        OnConnectWanted(true);
    }
}

void TDevice::SetAlternateVendorId(bool on) noexcept {
    FUseAlternateVendorId = on;
    if (on) FProductIdBit15 = false;
}

void TDevice::SetProductIdBit15(bool on) noexcept {
    FProductIdBit15 = on;
    if (on) FUseAlternateVendorId = false;
}
