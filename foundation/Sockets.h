#pragma once

// How long the system waits for a sign of life from the other end of a connection, in seconds, and how often it asks.
struct TSignsOfLife {
    int Silence;  // before it asks
    int Pause;    // between two questions
    int Times;    // without an answer: then the connection has ended
};

// Prepares an open TCP socket for short messages that must not wait. A peer whose cable was pulled or whose power
// failed says no good-bye: the system finds out. One that is merely silent stays connected.
void PrepareTcp(int socket, const TSignsOfLife& signs);
