#include <QFileInfo>

#include "calibration/procedures/Procedures.h"
#include "controls/VxlButtonBar.h"
#include "foundation/Translate.h"
#include "instrument/Instrument.h"
#include "ui/FileDialogs.h"
#include "ui/MainModule.h"
#include "ui/NeedleSearchFrm.h"
#include "ui/SynthesizerForms.h"
#include "ui/keys/KeyTools.h"

using namespace Qt::StringLiterals;

namespace {

void ShowSynthesizerForm(TMainModule& main) {
    switch (main.Instrument.Device.Kind()) {
        case TModelKind::ZM4800:
            return ShowSyntZM4800Form(main);
        case TModelKind::F6207:
            return ShowSynt6207Form(main);
        case TModelKind::QJ:
            return ShowSynthQJForm(main);
        case TModelKind::None:
            return;
    }
}

void AddAdapterKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    TPowerMeter& meter = main.Program.Procedures.PowerMeter;
    keys.HandleClick(u"btPowerAdapterClick"_s, [&meter](auto*) { meter.SetAdapterEnabled(!meter.AdapterEnabled()); });
    keys.HandleClick(u"btPowerAdapterFileClick"_s, [&main, &meter](auto*) {
        const QString filter = u"2-Port Touchstone files (*.s2p);;All files (*.*)"_s;
        const QString name = AskFile(main.Program.FileKinds, TFileKind::S2P, filter, false);
        if (!name.isEmpty()) meter.LoadAdapterFile(name);
    });
    main.KeyRefresh.Follow(
        [&] {
            const TKeyWriter show(keys);
            show.OnOff(u"btPowerAdapter"_s, meter.AdapterEnabled());
            const QString name = QFileInfo(meter.AdapterFileName()).fileName();
            show.Text(u"btPowerAdapterFile"_s, TranslateText(name.isEmpty() ? u"None"_s : name));
        },
        meter.OnChange);
}

}  // namespace

void AddServiceKeys(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    keys.HandleClick(u"btSynthesizerClick"_s, [&main](auto*) { ShowSynthesizerForm(main); });
    keys.HandleClick(u"btSearchNeedlesClick"_s, [&main](auto*) {
        if (main.Instrument.Device.Kind() == TModelKind::ZM4800) (new TNeedleSearchFrm(main))->open();
    });
    AddAdapterKeys(main);
}

// The last keys are for those who know the hardware.
void FitServiceMenu(TMainModule& main) {
    TKeyTables& keys = main.MainFrm.Keys;
    if (main.ServiceMenu == TServiceBuild::None) keys.Bar(u"bbMain"_s).RemoveLastButton();
    if (main.ServiceMenu < TServiceBuild::Full)
        for (int i = 0; i < 2; ++i) keys.Bar(u"bbService"_s).RemoveLastButton();
}
