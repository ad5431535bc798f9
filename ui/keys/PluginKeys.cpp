#include <QStackedWidget>

#include "controls/VxlButtonBar.h"
#include "controls/VxlSpeedButton.h"
#include "display/TableFrame.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

namespace {

constexpr int KeyCount = 8;

TTable PluginTable(TPlugins& plugins) {
    TTable table;
    table.RowCount = [&plugins] { return plugins.Count(); };
    table.Columns = {
        {u"Button Label"_s, [&plugins](int row) { return plugins.Caption(row); },
         TTable::TText{[&plugins](int row, const QString& text) { plugins.SetCaption(row, text); }}, 20},
        {u"Plugin"_s, [&plugins](int row) { return plugins.FileName(row); }, {}, 40},
    };
    return table;
}

}  // namespace

void AddPluginKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TPlugins& plugins = main.Plugins;
    auto* const table = new TTableFrame(
        u"PluginEdit"_s, u"Edit Plugin Name"_s, main.ViewProperties, [&plugins] { return PluginTable(plugins); },
        main.MainFrm.Cellar);
    keys.HandleBar(u"bbEditPluginShow"_s, [=, &main] {
        table->Refresh();
        main.MainFrm.ShowTable(*table);
        table->setFocus();
    });
    keys.HandleBar(u"bbEditPluginHide"_s, [&main] { main.MainFrm.HideTable(); });
    keys.HandleClick(u"btUserExtensionClick"_s, [&plugins](TVxlSpeedButton* key) { plugins.StartPlugin(key->Tag()); });
    main.KeyRefresh.Follow(
        [=, &keys, &plugins] {
            if (table->isVisible()) table->Refresh();
            keys.Key(u"btPlugin"_s).SetEnabled(plugins.Count() > 0);
            for (int i = 0; i < KeyCount; ++i) {
                TVxlSpeedButton& key = keys.Key(u"btUserExtension%1"_s.arg(i));
                key.SetCaption(i < plugins.Count() ? plugins.Caption(i) : u"..."_s);
                key.SetEnabled(i < plugins.Count());
            }
        },
        plugins.OnChange);
}
