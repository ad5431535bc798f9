#pragma once

#include <QString>
#include <array>
#include <chrono>
#include <cstdint>

// What is known of the models of electronic calibration modules. Their ports A to D count from 0.

// What a port of a module sees. The first five are the standards that reflect.
enum class TModuleStandard : int { Short, Open, Load, Load2, Open2, Thru, Check };

// What the switches of a module do. It is told by two words.
struct TSwitchState {
    uint16_t WordA, WordB;
    TModuleStandard Others;  // at all ports but one, if there is such a one
    int Port = -1;
    TModuleStandard Own = TModuleStandard::Load;

    TModuleStandard At(int port) const noexcept { return port == Port ? Own : Others; }
};
extern const std::array<TSwitchState, 26> SwitchStates;

// The ways through a module: A-B, A-C, A-D, B-C, B-D, C-D.
int ThruPath(int port1, int port2) noexcept;  // A-B when there is no such way

// Where a characterization lies in the memory.
struct TModuleArea {
    uint32_t Base = 0;
    uint32_t Size = 0;
};

// Number 0 is the characterization of the factory, 1 to 3 are the user's.
constexpr int CharacterizationCount = 4;

struct TModuleModel {
    QLatin1StringView Name;
    int Ports;
    uint32_t States;  // those it has, one bit each
    std::chrono::milliseconds SwitchSettleTime;
    // Behind the characterization of the factory lie the thermal data, then those of the user.
    uint32_t FactoryAreaEnd;
    uint32_t UserBase, UserSize;
    double FactoryStop = 1e12;  // Hz: the factory characterizes some models beyond what they are made for
    double Z0 = 50;

    bool HasState(int state) const noexcept { return state >= 0 && state < 32 && (States >> state & 1) != 0; }
    // The state that shows a port this standard, if possible with all other ports alike; -1 when the model has none.
    int StateOf(int port, TModuleStandard standard) const noexcept;
    int ThruState(int port1, int port2) const noexcept;

    // Of size 0 when there is none.
    TModuleArea CharacterizationArea(int number) const noexcept;
    // The numbers of data sets: of a standard that reflects, of the first of the four of a way through, and of the
    // wave that leaves port `to` of the check standard for one that enters port `from`.
    int OnePortSet(int port, TModuleStandard standard) const noexcept;
    int ThruSet(int path) const noexcept;
    int CheckSet(int to, int from) const noexcept;
};

// By the code that a module has in its memory. Codes that are not known have no states and no characterizations.
const TModuleModel& ModuleModel(int code) noexcept;
