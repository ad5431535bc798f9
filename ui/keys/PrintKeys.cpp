#include "controls/VxlSpeedButton.h"
#include "ui/DesktopFiles.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

void AddPrintKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TPrintOptions& options = main.Program.PrintOptions;
    TStateFiles& states = main.Program.StateFiles;
    const auto update = [&] {
        const TKeyWriter show(keys);
        show.Choice(options.PrintColor, {u"bbPrintColor"_s});
        show.Mark(u"btPrintInverted"_s, options.PrintInverted);
        show.Mark(u"btPrintTime"_s, options.PrintTime);
    };
    keys.HandleBar(u"bbPrintShow"_s, [&keys] {
        TVxlSpeedButton& word = keys.Key(u"btPrintWithWord"_s);
        AskIfDesktopOpens(u"application/vnd.openxmlformats-officedocument.wordprocessingml.document"_s, word,
                          [&word](bool opens) { word.SetEnabled(opens); });
    });
    keys.HandleClick(u"btPrintWithWordClick"_s, [&main](auto*) { main.ScreenImages.PrintWithWord(); });
    keys.HandleClick(u"btPrintWithShellClick"_s, [&main](auto*) { main.ScreenImages.SaveScreenshotAndOpen(); });
    keys.HandleClick(u"btPrintWithEmbeddedClick"_s, [&main](auto*) { main.ScreenImages.PreviewScreenImage(); });
    HandleChoice(keys, u"btPrintColorClick"_s, [&](int tag) { states.SetOption(options.PrintColor, tag); });
    keys.HandleClick(u"btPrintInvertedClick"_s,
                     [&](auto*) { states.SetOption(options.PrintInverted, !options.PrintInverted); });
    keys.HandleClick(u"btPrintTimeClick"_s, [&](auto*) { states.SetOption(options.PrintTime, !options.PrintTime); });
    main.KeyRefresh.Follow(update, states.OnChange);
}
