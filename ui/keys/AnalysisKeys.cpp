#include <algorithm>

#include "instrument/Instrument.h"
#include "model/Range.h"
#include "traces/Measurement.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

namespace {

// These analyses need the phase, so they aren't possible with a frequency offset. On four-port analyzers the menus
// don't offer them. In both cases their keys are disabled. But if a remote client or a state has switched an analysis
// on, its keys stay enabled, so that the user can switch it off.
void EnableAnalyses(const TKeyWriter& show, const TMeasurement& trace) {
    const TRangeSettings& range = trace.Range().Settings();
    const TTraceSettings& settings = trace.Settings();
    const bool possible = !range.IsOffset() && trace.Range().Instrument().Device.Facts().Ports != 4;
    const auto enable = [&](bool on, std::initializer_list<QString> keys) {
        for (const QString& key : keys) show.Enable(key, on || possible);
    };
    const auto any = [](const std::array<bool, 4>& ports) { return std::ranges::find(ports, true) != ports.end(); };
    const bool deembedding = any(range.DeembEnabled), embedding = any(range.EmbEnabled);
    enable(settings.EnableTransform, {u"btTime"_s});
    enable(settings.EnableGating, {u"btGating"_s});
    enable(settings.ConversionOn, {u"btConversion"_s, u"btConversionOn"_s});
    enable(range.ZConvEnabled, {u"btPortZConv"_s, u"btPortZConvOn"_s});
    enable(deembedding, {u"btDeEmbedding"_s});
    enable(embedding, {u"btEmbedding"_s});
    enable(range.ZConvEnabled || deembedding || embedding, {u"btFixtureSim"_s});
}

}  // namespace

void AddAnalysisKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    const auto trace = [&main]() -> TMeasurement& { return main.Channels.ActiveTrace(); };

    AddTraceSwitch(main, u"btConversionOn"_s, &TTraceSettings::ConversionOn, &TMeasurement::SetConversionOn,
                   u"btConversion"_s);
    HandleChoice(keys, u"btConversionClick"_s,
                 [=](int tag) { trace().SetConversionType(static_cast<TConversionType>(tag)); });
    main.KeyRefresh.AddViewSection(
        [=, &keys] { TKeyWriter(keys).Choice(trace().Settings().ConversionType, {u"bbConvFunction"_s}); });

    const auto enable = [=, &main, &keys] { EnableAnalyses(TKeyWriter(keys), trace()); };
    main.KeyRefresh.AddRangeSection(enable);
    main.KeyRefresh.AddViewSection(enable);
}
