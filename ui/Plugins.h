#pragma once

#include <QString>
#include <vector>

#include "foundation/Event.h"

// A program that this one starts, and that drives it over the session bus.
struct TPluginItem {
    QString Caption;  // on its key
    QString FileName;
};

// The plug-ins: the programs in the folder "Plugins" of the data folder, then those that come with this one. Whoever
// renames their keys finds the names again the next time.
class TPlugins {
public:
    TPlugins() { ScanPlugins(); }

    void ScanPlugins();

    int Count() const noexcept { return static_cast<int>(FItems.size()); }
    // Empty beyond the last one.
    QString Caption(int i) const { return Item(i).Caption; }
    QString FileName(int i) const { return Item(i).FileName; }
    void SetCaption(int i, const QString& caption);

    // It goes on when this program ends. One that cannot run is reported.
    void StartPlugin(int i) const;

    TEvent<> OnChange;  // of a caption

private:
    const TPluginItem& Item(int i) const noexcept;
    void SavePlugins() const;

    std::vector<TPluginItem> FItems;
};
