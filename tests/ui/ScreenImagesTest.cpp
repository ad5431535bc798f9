#include "ui/ScreenImages.h"

#include "tests/ui/Program.h"
#include "ui/PicturePrinter.h"

using namespace Qt::StringLiterals;

TEST(ScreenImages, ShowTheChannelsShownOrHidden) {
    TRunningProgram program;
    TScreenImages& images = program.Main.ScreenImages;
    TPrintOptions& options = program.Program.PrintOptions;
    options.PrintTime = false;
    for (const bool hidden : {false, true}) {
        SCOPED_TRACE(hidden);
        if (hidden) program.Window.HideMainWindow();
        images.SetPictureSize({500, 300});
        program.Channels.SetChannelLayout(2);  // side by side
        const QImage picture = images.CaptureScreen();
        EXPECT_EQ(picture.size(), QSize(500, 300));
        for (const int x : {50, 300}) {
            // A light ground, and a chart on it.
            const QImage channel = picture.copy(x, 50, 150, 200);
            int ground = 0, ink = 0;
            for (int y = 0; y < channel.height(); ++y)
                for (int i = 0; i < channel.width(); ++i) ++(channel.pixel(i, y) == 0xFFFFFFFF ? ground : ink);
            EXPECT_GT(ground, 20000) << x;
            EXPECT_GT(ink, 500) << x;
        }
        program.Channels.SetChannelLayout(0);
    }
    options.PrintTime = true;
    options.PrintInverted = false;
    EXPECT_GT(images.PictureSize().height(), 300);
    EXPECT_EQ(images.CaptureScreen().pixel(1, 1), 0xFF000000);
    images.SetPictureSize({2000000000, -2000000000});
    EXPECT_LE(images.PictureSize().width(), 3840);
}

TEST(ScreenImages, AreSavedByExtension) {
    TRunningProgram program;
    const TScreenImages& images = program.Main.ScreenImages;
    const auto start = [](const QString& name) { return ReadRegularFile(DataFolder(u"Image") + name).first(2); };
    images.SaveScreenImage(u"a.PnG"_s);
    images.SaveScreenImage(u"b"_s);
    images.SaveScreenImage(u"c.jpg"_s);
    EXPECT_EQ(start(u"a.PnG"_s), "\x89P");
    EXPECT_EQ(start(u"b.bmp"_s), "BM");
    EXPECT_EQ(start(u"c.jpg"_s), "BM");
    EXPECT_THROW(images.SaveScreenImage(u"/dev/null/d.png"_s), TFileError);
}

TEST(ScreenImages, FillThePageWithinTheMargins) {
    constexpr QSizeF Page(210, 297);
    const struct {
        TPageMargins Margins;
        QSize Picture;
        QRectF Place;
    } cases[] = {{{}, {1900, 950}, {10, 10, 190, 95}},
                 {{20, 30, 40, 50}, {100, 400}, {20, 30, 54.25, 217}},
                 // Ten millimetres are left, however large the margins.
                 {{300, 10, 300, 10}, {100, 100}, {200, 10, 10, 10}}};
    for (const auto& [margins, picture, place] : cases) EXPECT_EQ(PicturePlace(Page, margins, picture), place);
}

TEST(ScreenImages, ArePrintedOrSomebodyIsTold) {
    qputenv("CUPS_SERVER", "/dev/null");  // no printer, whatever this machine has
    TRunningProgram program;
    TProgramWindow& window = program.Window;
    EXPECT_THROW(window.PrintScreenImage(), TFileError);
    const auto printTo = [&](const QString& name) {
        program.Main.ScreenImages.Printer().Device.setOutputFileName(name);
        window.PrintScreenImage();
    };
    const QString name = DataFolder() + u"page.pdf"_s;
    printTo(name);
    EXPECT_EQ(ReadRegularFile(name).first(4), "%PDF");
    EXPECT_THROW(window.PrintScreenImage(), TFileError);  // that was for one print
    EXPECT_THROW(printTo(u"/dev/null/page.pdf"_s), TFileError);
}
