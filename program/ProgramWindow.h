#pragma once

#include <QSize>
#include <QString>

#include "procedures/ProcedureHost.h"

// Who works the instrument: the person at the screen, a remote client, or a client that has locked the screen.
enum class TRemoteState : int { Local, Remote, Locked };

// What the program wants of its main window, which enters itself in TProgram::Window. Without one nothing is shown,
// and there are no pictures.
class TProgramWindow : public TProcedureHost {
public:
    virtual void ShowMainWindow() {}
    virtual void HideMainWindow() {}
    virtual void SetRemoteState(TRemoteState /*state*/) {}

    // Shows a message until it has been read. False: the program has been ended meanwhile.
    virtual bool Tell(const QString& /*caption*/, const QString& /*text*/) { return true; }

    // The channels in the colours of prints. ".png" makes a PNG file, everything else a BMP one. A bare name lies in
    // the folder Image and gets ".bmp" when it has no extension. Throws TFileError.
    virtual void SaveScreenImage(const QString& name);
    // Prints that picture as it is now, on the printer that was chosen last or on the standard one. Lasts until the
    // printer has the page, and throws TFileError when it has not got it.
    virtual QCoro::Task<> PrintScreenImage();
    // Of that picture, in pixels. The window becomes as large as the picture takes, but no larger than its screen.
    virtual QSize PictureSize() { return {}; }
    virtual void SetPictureSize(QSize /*size*/) {}
};

TProgramWindow& NoProgramWindow() noexcept;
