#include "controls/VxlButtonBar.h"
#include "controls/VxlSpeedButton.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

void AddRegisterKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TChannelStore& store = main.Program.ChannelStore;
    keys.HandleClick(u"btSaveChannelAClick"_s, [&](TVxlSpeedButton* key) {
        store.Store(key->Tag(), main.Channels.ActiveChannelView(), main.Program.StateFiles.SaveType());
    });
    keys.HandleClick(u"btClearChannelsClick"_s, [&](auto*) { store.ClearAll(); });
    keys.HandleClick(u"btRecallChannelAClick"_s, [&](TVxlSpeedButton* key) {
        store.Recall(key->Tag(), main.Channels.ActiveChannelView());
        keys.Bar(u"bbSystem"_s).SetTopmost();
    });
    main.KeyRefresh.Follow(
        [&] {
            for (TVxlSpeedButton* key : keys.Bar(u"bbSaveChannel"_s).Keys())
                if (key->Tag() >= 0) key->SetChecked(store.Holds(key->Tag()));
            for (TVxlSpeedButton* key : keys.Bar(u"bbRecallChannel"_s).Keys()) key->SetEnabled(store.Holds(key->Tag()));
        },
        store.OnChange);
}
