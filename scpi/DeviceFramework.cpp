#include "scpi/DeviceFramework.h"

#include <unistd.h>

#include <QTimer>
#include <utility>

#include "foundation/Errors.h"
#include "scpi/Session.h"

namespace {

// More clients at a time are turned away: each has a file handle, of which the program needs some for itself.
constexpr size_t MaxSessions = 100;

}  // namespace

TDeviceFramework::TDeviceFramework(TProgram& program, TStatusTree& status) : FProgram(program), FStatus(status) {
    FServer.OnConnect.Set([this](int socket) { GuardedEvent([&] { OnClientConnect(socket); }); });
    // The server stops listening when a client gives up before it is accepted, or when there are no file handles.
    QObject::connect(&FServer, &QTcpServer::acceptError, &FServer,
                     [this] { QTimer::singleShot(100, &FServer, [this] { FServer.resumeAccepting(); }); });
}

TDeviceFramework::~TDeviceFramework() {
    Stop();
}

bool TDeviceFramework::Start(uint16_t port) {
    Stop();
    return FServer.listen(QHostAddress::Any, port);
}

void TDeviceFramework::Stop() {
    FServer.close();
    for (const auto& session : std::exchange(FSessions, {})) {
        session->OnEnd.Clear();  // what runs for a client may outlive the server
        session->Close();
    }
}

void TDeviceFramework::OnClientConnect(int socket) {
    if (FSessions.size() >= MaxSessions) {
        close(socket);
        return;
    }
    const auto session = std::make_shared<TDeviceFunctions>(FProgram, FStatus, socket);
    session->OnEnd.Set([this, session = session.get()] { OnClientDisconnect(session); });
    FSessions.push_back(session);
}

void TDeviceFramework::OnClientDisconnect(const TDeviceFunctions* session) {
    std::erase_if(FSessions, [session](const auto& other) { return other.get() == session; });
}
