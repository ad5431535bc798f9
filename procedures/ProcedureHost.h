#pragma once

#include <QCoroTask>
#include <QString>

enum class TMessageKind : int { Information, Warning, Error };

// What a procedure needs a person or a window for. The main window is one; the bodies here serve programs without one:
// nobody answers, nobody looks.
class TProcedureHost {
public:
    virtual ~TProcedureHost() = default;

    // True for an explicit Yes only.
    virtual QCoro::Task<bool> Ask(QString /*caption*/, QString /*text*/) { co_return false; }
    // Returns when it has been read.
    virtual QCoro::Task<> Show(QString /*caption*/, QString /*text*/, TMessageKind /*kind*/) { co_return; }
    // The window takes no input meanwhile. Calls come in pairs.
    virtual void LockInput(bool /*locked*/) {}
};
