#pragma once

#include <QImage>
#include <QString>

struct TMainModule;

// Pictures of the channels in the colours of prints, for files and paper. They look the same whether the window is
// shown or not.
class TScreenImages {
public:
    explicit TScreenImages(TMainModule& main) noexcept : FMain(main) {}

    QImage CaptureScreen() const;
    // See TProgramWindow.
    void SaveScreenImage(const QString& name) const;

    // In pixels. The main window becomes as large as the picture takes, but no larger than the screen that shows it.
    QSize PictureSize() const;
    void SetPictureSize(QSize size) const;

private:
    int StampHeight() const;

    TMainModule& FMain;
};
