#pragma once

#include <QCoroTask>
#include <QImage>
#include <QString>

#include "ui/PicturePrinter.h"

struct TMainModule;

// Pictures of the channels in the colours of prints, for files and paper. They look the same whether the window is
// shown or not.
class TScreenImages {
public:
    explicit TScreenImages(TMainModule& main) noexcept;

    // With `density` dots for each pixel of the screen, both ways.
    QImage CaptureScreen(int density = 1) const;
    // For paper: sharper than the screen.
    QImage CaptureForPrint() const;

    TPicturePrinter Printer;

    // See TProgramWindow.
    void SaveScreenImage(const QString& name) const;
    QCoro::Task<> PrintScreenImage();

    // Shows the picture on its page first.
    void PreviewScreenImage();
    // The three of them throw TFileError. The next free file "scr00000.png" in the folder Image, which the person's own
    // program shows and prints; who has none is told its name.
    void SaveScreenshotAndOpen() const;
    // A report for the person's word processor, "report00000.docx" in the same folder, made of PrintTemplate.dotx there
    // when there is one.
    void PrintWithWord() const;

    // In pixels. The main window becomes as large as the picture takes, but no larger than the screen that shows it.
    QSize PictureSize() const;
    void SetPictureSize(QSize size) const;

private:
    int StampHeight() const;

    TMainModule& FMain;
};
