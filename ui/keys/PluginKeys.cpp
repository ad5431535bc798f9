#include <QFileInfo>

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
    TTableFrame* const table = AddTable(main, u"bbEditPlugin"_s, u"PluginEdit"_s, u"Edit Plugin Name"_s,
                                        [&plugins] { return PluginTable(plugins); });
    keys.HandleClick(u"btUserExtensionClick"_s, [&plugins](TVxlSpeedButton* key) { plugins.StartPlugin(key->Tag()); });
    main.KeyRefresh.Follow(
        [=, &keys, &plugins] {
            if (table->isVisible()) table->Refresh();
            keys.Key(u"btPlugin"_s).SetEnabled(plugins.Count() > 0);
            for (int i = 0; i < KeyCount; ++i) {
                TVxlSpeedButton& key = keys.Key(u"btUserExtension%1"_s.arg(i));
                const QString label = plugins.Caption(i).trimmed();
                const QString name = QFileInfo(plugins.FileName(i)).completeBaseName();
                key.SetCaption(i >= plugins.Count() ? u"..."_s : label.isEmpty() ? name : label);
                key.SetEnabled(i < plugins.Count());
            }
        },
        plugins.OnChange);
}
