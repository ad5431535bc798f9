#include "ui/keys/KeyTools.h"

#include <cmath>

#include "controls/LangModule.h"
#include "controls/VxlButton.h"
#include "controls/VxlButtonBar.h"
#include "controls/VxlEditButton.h"
#include "display/AxisLabels.h"
#include "foundation/TextConversions.h"
#include "foundation/Units.h"

void HandleValue(TKeyTables& keys, const QString& key, TKeyTables::TGetHandler get, TKeyTables::TSetHandler set,
                 TKeyTables::TStepHandler step) {
    keys.HandleGet(key + QStringLiteral("GetValue"), std::move(get));
    keys.HandleSet(key + QStringLiteral("SetValue"), std::move(set));
    if (step) keys.HandleStep(key + QStringLiteral("Increment"), std::move(step));
}

void HandleChoice(TKeyTables& keys, const QString& name, std::function<void(int tag)> choose) {
    keys.HandleClick(name, [choose = std::move(choose)](TVxlSpeedButton* key) {
        choose(key->Tag());
        key->Bar()->Return();
    });
}

void TKeyWriter::Text(const QString& key, const QString& value) const {
    FKeys.Key(key).SetSubCaption(value);
}

void TKeyWriter::OnOff(const QString& key, bool on) const {
    Text(key, on ? Labels().ON : Labels().OFF);
}

void TKeyWriter::Mark(const QString& key, bool on) const {
    FKeys.Key(key).SetChecked(on);
}

void TKeyWriter::Enable(const QString& key, bool on) const {
    FKeys.Key(key).SetEnabled(on);
}

void TKeyWriter::EnableFirst(const QString& bar, int count, int last) const {
    for (TVxlSpeedButton* key : FKeys.Bar(bar).Keys())
        if (key->Tag() >= 0 && key->Tag() <= last) key->SetEnabled(key->Tag() < count);
}

void TKeyWriter::MarkTag(int tag, std::initializer_list<QString> bars) const {
    const TVxlButtonBar* chosen = nullptr;
    for (const QString& name : bars) {
        if (TVxlSpeedButton* const key = FKeys.Bar(name).GetButtonByTag(tag); key && !chosen) {
            // Marks the keys that lead to this one as well, and shows the choice on them.
            key->SetChecked(true);
            chosen = key->Bar();
        }
    }
    const TVxlButtonBar& first = FKeys.Bar(*bars.begin());
    for (const QString& name : bars) {
        const TVxlButtonBar& bar = FKeys.Bar(name);
        if (&bar == chosen || (&bar == &first && chosen)) continue;
        for (TVxlSpeedButton* key : bar.Keys())
            if (key->RadioItem()) key->SetChecked(false);
        bar.TopButton().SetSubCaption({});
        if (!bar.TopButton().Link()) continue;
        for (TVxlSpeedButton* opener : bar.TopButton().Link()->Keys())
            if (opener->Link() == &bar) opener->SetSubCaption({});
    }
}

QString HertzText(double hz) {
    return FrequencyText(hz * 1e-6);
}

QString TimeText(double seconds) {
    const TUnitTable& units = Units().TimeUnits;
    return seconds == 0 ? QStringLiteral("0 ") + units.front().Name : Units().FormatWithUnit(0, units, seconds);
}

QString PowerText(double dbm) {
    return FormatGeneral(dbm, 6) + u' ' + Labels().dBm;
}

double NextMultiple(double x, double step) noexcept {
    return step * std::floor((x + step) / step + 0.5) + 0.0;  // no negative zero
}
