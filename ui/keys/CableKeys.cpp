#include "controls/ValueEntry.h"
#include "controls/VxlButtonBar.h"
#include "controls/VxlSpeedButton.h"
#include "display/TableFrame.h"
#include "foundation/NumericHelpers.h"
#include "foundation/TextConversions.h"
#include "traces/CableBounds.h"
#include "traces/RangeView.h"
#include "ui/FileDialogs.h"
#include "ui/MainModule.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

namespace {

void StepWithin(TBounds bounds, double& value, int rate) {
    value = Limit(StepValue(value, rate, 0.01), bounds);
}

QString FactorText(double factor) {
    return FormatPlain(factor, 4);
}

QString LossText(double loss) {
    return Units().FormatWithUnit(0, Units().DecibelPerMeterUnits, loss);
}

TTable CableTable(TCables& cables) {
    TTable table;
    table.RowCount = [&cables] { return static_cast<int>(cables.List().size()); };
    const auto cable = [&cables](int row) -> const TCableStd& { return cables.List()[static_cast<size_t>(row)]; };
    const auto change = [&cables, cable](int row, auto TCableStd::*field, auto value) {
        TCableStd changed = cable(row);
        changed.*field = value;
        cables.SetCable(row, changed);
    };
    table.Columns = {
        {u"Type"_s, [=](int row) { return cable(row).Type; },
         TTable::TText{[=](int row, const QString& name) { change(row, &TCableStd::Type, name); }}, 18},
        {u"Velocity Factor"_s, [=](int row) { return FactorText(cable(row).VelocityFactor); },
         TTable::TNumber{TQuantity::Number, [=](int row) { return cable(row).VelocityFactor; },
                         [=](int row, double x) { change(row, &TCableStd::VelocityFactor, x); },
                         [](int, double& x, int rate) { StepWithin(VelocityFactorBounds, x, rate); }},
         18},
        {u"Loss"_s, [=](int row) { return LossText(cable(row).Loss); },
         TTable::TNumber{TQuantity::DecibelsPerMetre, [=](int row) { return cable(row).Loss; },
                         [=](int row, double x) { change(row, &TCableStd::Loss, x); },
                         [](int, double& x, int rate) { StepWithin(CableLossBounds, x, rate); }},
         12},
        {u"Frequency"_s, [=](int row) { return HertzText(cable(row).Frequency * 1e6); },
         TTable::TNumber{TQuantity::Hertz, [=](int row) { return cable(row).Frequency * 1e6; },
                         [=](int row, double hz) { change(row, &TCableStd::Frequency, hz * 1e-6); },
                         [](int, double& hz, int rate) { StepFrequency(hz, rate); }},
         12},
    };
    return table;
}

void AddCableList(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TCables& cables = main.Program.Cables;
    TTableFrame* const table =
        AddTable(main, u"bbSelectCable"_s, u"CableListEdit"_s, u"Select Cable"_s, [&] { return CableTable(cables); });

    keys.HandleClick(u"btCableSelectClick"_s, [=, &main, &cables](TVxlSpeedButton* key) {
        const auto row = static_cast<size_t>(table->SelectedRow());
        if (row < cables.List().size()) UseCable(main.Channels.ActiveChannelView(), cables.List()[row]);
        key->Bar()->Return();
    });
    HandleTableKey(keys, table, u"btAddCable"_s, [=, &cables] {
        const int row = cables.List().empty() ? 0 : table->SelectedRow() + 1;
        if (cables.InsertCable(table->SelectedRow())) table->StartRow(row);
    });
    HandleTableKey(keys, table, u"btDeleteCable"_s, [=, &cables] { cables.DeleteCable(table->SelectedRow()); });
    keys.HandleClick(u"btRestoreCableListClick"_s, [&cables](TVxlSpeedButton* key) {
        cables.RestoreDefaults();
        key->Bar()->Return();
    });
    keys.HandleClick(u"btCancelRestoreClick"_s, [](TVxlSpeedButton* key) { key->Bar()->Return(); });

    const QString filter = u"Cable List files (*.cbl);;All files (*.*)"_s;
    keys.HandleClick(u"btSaveCableListClick"_s, [=, &main, &cables](auto*) {
        const QString name = AskFile(main.Program.FileKinds, TFileKind::Cable, filter, true);
        if (!name.isEmpty()) cables.SaveListFile(name);
    });
    keys.HandleClick(u"btRecallCableListClick"_s, [=, &main, &cables](auto*) {
        const QString name = AskFile(main.Program.FileKinds, TFileKind::Cable, filter, false);
        if (!name.isEmpty()) cables.LoadListFile(name);
    });
    main.KeyRefresh.Follow(
        [=, &keys, &cables] {
            if (table->isVisible()) table->Refresh();
            for (const QString& key : {u"btCableSelect"_s, u"btDeleteCable"_s})
                TKeyWriter(keys).Enable(key, !cables.List().empty());
        },
        cables.OnChange, main.ViewProperties.OnChange);
}

}  // namespace

void AddCableKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    const auto view = [&main]() -> TRangeView& { return main.Channels.ActiveChannelView(); };

    keys.HandleClick(u"btCableCorrectionStateClick"_s,
                     [=](auto*) { view().SetEnableCableLoss(!view().Settings().EnableCableLoss); });
    HandleValue(
        keys, u"btVelocityFactor"_s, [=] { return view().Settings().VelocityFactor; },
        [=](double x) { view().SetVelocityFactor(x); },
        [](double& x, int rate) { StepWithin(VelocityFactorBounds, x, rate); });
    HandleValue(
        keys, u"btCableLoss"_s, [=] { return view().Settings().CableLoss; }, [=](double x) { view().SetCableLoss(x); },
        [](double& x, int rate) { StepWithin(CableLossBounds, x, rate); });
    HandleValue(
        keys, u"btFrequency"_s, [=] { return view().Settings().CableLossFrequency * 1e6; },
        [=](double hz) { view().SetCableLossFrequency(hz * 1e-6); },
        [](double& hz, int rate) { StepFrequency(hz, rate); });
    AddCableList(main);

    main.KeyRefresh.AddViewSection([=, &keys] {
        const TKeyWriter show(keys);
        const TChannelSettings& settings = view().Settings();
        for (const QString& key : {u"btCableCorrection"_s, u"btCableCorrectionState"_s})
            show.OnOff(key, settings.EnableCableLoss);
        show.Text(u"btSelectCable"_s, settings.CableType);
        show.Text(u"btVelocityFactor"_s, FactorText(settings.VelocityFactor));
        show.Text(u"btCableLoss"_s, LossText(settings.CableLoss));
        show.Text(u"btFrequency"_s, HertzText(settings.CableLossFrequency * 1e6));
    });
}
