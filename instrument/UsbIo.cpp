#include "instrument/UsbIo.h"

#include "foundation/Waits.h"
#include "instrument/DemoUsbIo.h"
#include "instrument/LibUsbIo.h"
#include "instrument/TcpUsbIo.h"

TUsbRoute::TUsbRoute(const TDevice& device) : TUsbRoute(ToModules(device)) {
    if (device.DemoMode()) Kind = TKind::Demo;
}

TUsbRoute TUsbRoute::ToModules(const TDevice& device) {
    TUsbRoute route;
    if (device.RemoteUSBEnable()) route.Kind = TKind::Tunnel;
    route.ServerAddress = device.RemoteUSBServerAddress();
    route.ServerPort = device.RemoteUSBServerPort();
    route.ModelIndex = device.ModelIndex();
    return route;
}

std::shared_ptr<TAbstractUSBIO> MakeTransport(const TUsbRoute& route) {
    switch (route.Kind) {
        case TUsbRoute::TKind::Demo:
            return std::make_shared<TDemoUSBIO>(route.ModelIndex);
        case TUsbRoute::TKind::Tunnel:
            return std::make_shared<TTCPUSBIO>(route);
        default:
            return std::make_shared<TLibUsbIO>();
    }
}

std::vector<TUsbName> ListUsbNames(const TUsbRoute& route) {
    if (route.Kind == TUsbRoute::TKind::Local) return ListLocalUsb();
    const int numbers = route.Kind == TUsbRoute::TKind::Tunnel ? 8 : 1;
    std::vector<TUsbName> names;
    for (int n = 0; n < numbers; ++n) names.push_back({QByteArray::number(n), {}});
    return names;
}

void TUsbWatch::Notify(TUsbChange change) const {
    CallOnMain([weak = std::weak_ptr(FHandler), change] {
        if (const auto handler = weak.lock()) (*handler)(change);
    });
}

std::unique_ptr<TUsbWatch> WatchUsb(const TUsbRoute& route, TUsbWatch::THandler handler) {
    if (route.Kind == TUsbRoute::TKind::Tunnel) return std::make_unique<TNotificationThread>(route, std::move(handler));
    return std::make_unique<TLocalUsbWatch>(std::move(handler));
}

int PipeNumber(TPipe pipe, const TUsbRoute& route) noexcept {
    const int read = KnownDevices[static_cast<size_t>(route.ModelIndex)].Facts.ReadPipe;
    return pipe == TPipe::Read ? read : 1 - read;
}
