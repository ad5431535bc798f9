#pragma once

#include <QHostAddress>
#include <QTcpServer>
#include <QTcpSocket>
#include <string>

#include "tests/support/Support.h"

inline uint16_t FreePort() {
    QTcpServer server;
    server.listen(QHostAddress::Any);
    return server.serverPort();
}

// A client of the SCPI server, in the same event loop.
class TClient {
public:
    explicit TClient(uint16_t port) {
        Socket.connectToHost(QHostAddress(QHostAddress::LocalHost), port);
        WaitUntil([&] { return Socket.state() == QAbstractSocket::ConnectedState; });
    }

    void Send(const std::string& bytes) { Socket.write(bytes.data(), static_cast<qint64>(bytes.size())); }
    // The next line without its end; "(nothing)" when none comes.
    std::string Line() {
        const auto done = [&] { return Socket.canReadLine() || Socket.state() != QAbstractSocket::ConnectedState; };
        if (!WaitUntil(done, 5000) || !Socket.canReadLine()) return "(nothing)";
        std::string line = Socket.readLine().toStdString();
        line.pop_back();
        return line;
    }
    std::string Ask(const std::string& message) {
        Send(message + "\n");
        return Line();
    }

    QTcpSocket Socket;
};
