#include "foundation/Sockets.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

void PrepareTcp(int socket, const TSignsOfLife& signs) {
    const auto set = [socket](int level, int option, int value) {
        setsockopt(socket, level, option, &value, sizeof value);
    };
    set(IPPROTO_TCP, TCP_NODELAY, 1);
    set(SOL_SOCKET, SO_KEEPALIVE, 1);
    set(IPPROTO_TCP, TCP_KEEPIDLE, signs.Silence);
    set(IPPROTO_TCP, TCP_KEEPINTVL, signs.Pause);
    set(IPPROTO_TCP, TCP_KEEPCNT, signs.Times);
}
