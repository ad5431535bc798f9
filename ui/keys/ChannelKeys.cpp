#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

void AddChannelKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TChannels& channels = main.Channels;

    keys.HandleClick(u"btMaximizeChannelClick"_s,
                     [&channels](auto*) { channels.SetChannelMaximized(!channels.ViewMaximized()); });
    HandleChoice(keys, u"btActiveChannelClick"_s, [&channels](int tag) { channels.SetActiveChannel(tag); });
    HandleChoice(keys, u"btChannelLayoutClick"_s, [&channels](int tag) { channels.SetChannelLayout(tag); });

    main.KeyRefresh.AddViewSection([&keys, &channels] {
        const TKeyWriter show(keys);
        show.Mark(u"btMaximizeChannel"_s, channels.ViewMaximized());
        show.Choice(channels.ActiveViewIndex(), {u"bbActiveChannel"_s});
        show.EnableFirst(u"bbActiveChannel"_s, channels.ChannelCount(), MaxChannelCount - 1);
        show.Choice(channels.ChannelLayout(), {u"bbChannelLayout"_s});
    });
}
