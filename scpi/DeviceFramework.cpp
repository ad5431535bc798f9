#include "scpi/DeviceFramework.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <QTcpSocket>
#include <QTimer>
#include <utility>

#include "foundation/Errors.h"
#include "scpi/Session.h"

namespace {

// More clients at a time are turned away: each has a file handle, of which the program needs some for itself.
constexpr size_t MaxSessions = 100;

// A client whose cable was pulled says no good-bye. The system asks for it after a minute of silence.
void DetectVanishedClient(QTcpSocket& socket) {
    socket.setSocketOption(QAbstractSocket::KeepAliveOption, 1);
    const auto set = [&socket](int option, int value) {
        setsockopt(static_cast<int>(socket.socketDescriptor()), IPPROTO_TCP, option, &value, sizeof value);
    };
    set(TCP_KEEPIDLE, 60);
    set(TCP_KEEPINTVL, 10);
    set(TCP_KEEPCNT, 6);
}

}  // namespace

TDeviceFramework::TDeviceFramework(TProgram& program) : FProgram(program) {
    QObject::connect(&FServer, &QTcpServer::newConnection, &FServer, Guarded([this] { OnClientConnect(); }));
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
    for (const auto& session : std::exchange(FSessions, {})) session->Close();
}

void TDeviceFramework::OnClientConnect() {
    while (QTcpSocket* const socket = FServer.nextPendingConnection()) {
        if (FSessions.size() >= MaxSessions) {
            delete socket;
            continue;
        }
        DetectVanishedClient(*socket);
        const auto session = std::make_shared<TDeviceFunctions>(FProgram, socket);
        FSessions.push_back(session);
        QObject::connect(socket, &QTcpSocket::disconnected, &FServer,
                         [this, session = session.get()] { OnClientDisconnect(session); });
    }
}

void TDeviceFramework::OnClientDisconnect(const TDeviceFunctions* session) {
    std::erase_if(FSessions, [session](const auto& other) { return other.get() == session; });
}
