#pragma once

#include <QImage>
#include <QString>

struct TMainModule;

// Pictures of the channels in the colours of prints, for files and paper. They look the same whether the window is
// shown or not.
class TScreenImages {
public:
    explicit TScreenImages(TMainModule& main) noexcept : FMain(main) {}

    // Part of the instrument's state.
    int PrintColor = 0;         // full colours 0, grey scale 1, black and white 2
    bool PrintInverted = true;  // dark where the screen is light
    bool PrintTime = true;      // date and time in a line above the channels

    QImage CaptureScreen() const;
    // ".png" makes a PNG file, everything else a BMP one. A bare name lies in the folder Image and gets ".bmp" when it
    // has no extension. Throws TFileError.
    void SaveScreenImage(const QString& name) const;

    // In pixels. The main window becomes as large as the picture takes, but no larger than the screen that shows it.
    QSize PictureSize() const;
    void SetPictureSize(QSize size) const;

private:
    int StampHeight() const;

    TMainModule& FMain;
};
