#include "instrument/Instrument.h"
#include "traces/Measurement.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

void AddAnalysisKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    const auto trace = [&main]() -> TMeasurement& { return main.Channels.ActiveTrace(); };

    AddTraceSwitch(main, u"btConversionOn"_s, &TTraceSettings::ConversionOn, &TMeasurement::SetConversionOn,
                   u"btConversion"_s);
    HandleChoice(keys, u"btConversionClick"_s,
                 [=](int tag) { trace().SetConversionType(static_cast<TConversionType>(tag)); });
    main.KeyRefresh.AddViewSection(
        [=, &keys] { TKeyWriter(keys).Choice(trace().Settings().ConversionType, {u"bbConvFunction"_s}); });

    // With a frequency offset there is no phase to work with. Analyzers with four ports do without these menus.
    main.KeyRefresh.AddRangeSection([&] {
        const TKeyWriter show(keys);
        const bool possible =
            !main.Channels.ActiveRange().Settings().FOMState && main.Instrument.Device.Facts().Ports != 4;
        for (const QString& key : {u"btTime"_s, u"btGating"_s, u"btFixtureSim"_s, u"btPortZConv"_s, u"btPortZConvOn"_s,
                                   u"btDeEmbedding"_s, u"btEmbedding"_s, u"btConversion"_s, u"btConversionOn"_s})
            show.Enable(key, possible);
    });
}
