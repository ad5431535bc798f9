#include <string>
#include <vector>

#include "foundation/Errors.h"
#include "tests/traces/Model.h"

using namespace Qt::StringLiterals;

// What remote clients call the settings of a trace, and what the screen shows.

namespace {

using TGetter = QString (TMeasurement::*)() const;
using TSetter = void (TMeasurement::*)(const QString&);

struct TSetting {
    std::string What;
    TSetter Set;
    TGetter Get;
    int Error;                                                       // of a text that is no name; 0: it is ignored
    std::vector<std::pair<const char16_t*, const char16_t*>> Texts;  // what is sent, and the answer to the query then
};

}  // namespace

TEST(TraceNames, SetAndTellEverySetting) {
    using M = TMeasurement;
    const TSetting settings[] = {
        {"format",
         &M::SetFormatByName,
         &M::GetFormatName,
         209,
         {{u"mlog", u"MLOG"},
          {u"PHASe", u"PHAS"},
          {u"UPH", u"UPH"},
          {u"GDELay", u"GDEL"},
          {u"SWR", u"SWR"},
          {u"real", u"REAL"},
          {u"IMAG", u"IMAG"},
          {u"MLINear", u"MLIN"},
          {u"SLIN", u"SLIN"},
          {u"SLOGX", u"SLOG"},
          {u"SCOM", u"SCOM"},
          {u"SMITH", u"SMIT"},
          {u"SADM", u"SADM"},
          {u"PLIN", u"PLIN"},
          {u"PLOG", u"PLOG"},
          {u"POLAR", u"POL"}}},
        {"conversion",
         &M::SetConversionByName,
         &M::GetConversionName,
         217,
         {{u"ADMittance", u"ADM"}, {u"inv", u"INV"}, {u"CONJ", u"CONJ"}, {u"Imp1", u"IMP"}}},
        {"transform",
         &M::SetTransformTypeByName,
         &M::GetTransformTypeName,
         0,
         {{u"LPASs", u"LPAS"}, {u"bpas", u"BPAS"}}},
        {"stimulus",
         &M::SetTransformStimulusByName,
         &M::GetTransformStimulusName,
         0,
         {{u"STEP", u"STEP"}, {u"IMPulse", u"IMP"}}},
        {"unit",
         &M::SetTimeDomainUnitByName,
         &M::GetTimeDomainUnitName,
         224,
         {{u"METers", u"MET"}, {u"FEET", u"FEET"}, {u"sec", u"SEC"}}},
        {"gate shape",
         &M::SetGatingShapeByName,
         &M::GetGatingShapeName,
         218,
         {{u"MAXimum", u"MAX"}, {u"WIDE", u"WIDE"}, {u"MINimum", u"MIN"}, {u"norm", u"NORM"}}},
        {"gate type", &M::SetGatingTypeByName, &M::GetGatingTypeName, 219, {{u"NOTCh", u"NOTC"}, {u"BPASs", u"BPAS"}}},
        {"reflection",
         &M::SetReflectionTypeByName,
         &M::GetReflectionTypeName,
         219,
         {{u"OWAY", u"OWAY"}, {u"rtrip", u"RTRip"}}},
        {"parameter",
         &M::SetParameterByName,
         &M::GetParameterName,
         0,
         {{u"S21", u"S21"},
          {u"s11", u"S21"},
          {u"S31", u"S21"},
          {u"A", u"A"},
          {u"B", u"B"},
          {u"R", u"R"},
          {u"POW", u"S11"}}},
    };
    TModel model;
    for (const TSetting& setting : settings) {
        SCOPED_TRACE(setting.What);
        for (const auto& [text, answer] : setting.Texts) {
            (model.Trace.*setting.Set)(QString::fromUtf16(text));
            EXPECT_EQ((model.Trace.*setting.Get)(), QString::fromUtf16(answer));
        }
        const QString before = (model.Trace.*setting.Get)();
        int error = 0;
        try {
            (model.Trace.*setting.Set)(u"X"_s);
        } catch (const TAbortError& e) {
            error = e.Number;
        }
        EXPECT_EQ(error, setting.Error);
        EXPECT_EQ((model.Trace.*setting.Get)(), before);
    }
}

TEST(TraceNames, KeepAStepWhenALowPassTransformIsAskedFor) {
    TModel model;
    model.Trace.SetTransformStimulusByName(u"IMP"_s);
    EXPECT_EQ(model.Trace.Settings().ResponseType, TResponseType::Bandpass);
    model.Trace.SetTransformStimulusByName(u"STEP"_s);
    model.Trace.SetTransformTypeByName(u"LPAS"_s);
    EXPECT_EQ(model.Trace.Settings().ResponseType, TResponseType::LowpassStep);
}

TEST(TraceNames, FollowTheFamilyOfTheAnalyzer) {
    TModel model(9);
    TMeasurement& trace = model.Trace;
    EXPECT_EQ(trace.GetParameterName(), u"S11"_s);
    EXPECT_EQ(trace.Settings().MeasMode, TMeasMode::SPorts);
    for (const char* const name :
         {"S22", "S31", "S41", "S32", "S42", "T11", "T31", "T41", "R1", "T22", "T32", "T42", "R2"}) {
        trace.SetParameterByName(QLatin1StringView(name));
        EXPECT_EQ(trace.GetParameterName(), QLatin1StringView(name));
        EXPECT_EQ(trace.GetParameterCaption(), QLatin1StringView(name));
    }
    trace.SetParameterByName(u"S21"_s);
    EXPECT_EQ(trace.GetParameterName(), u"R2"_s);

    // The conversion tells reflection from transmission.
    trace.SetConversionOn(true);
    EXPECT_EQ(trace.GetConversionCaption(), u""_s);
    EXPECT_EQ(trace.GetConversionName(), u""_s);
    trace.SelectParameterByIndex(1);
    EXPECT_EQ(trace.GetParameterName(), u"S31"_s);
    EXPECT_EQ(trace.GetConversionCaption(), u"Zt"_s);
    trace.SelectParameterByIndex(3);
    EXPECT_EQ(trace.GetConversionCaption(), u"Zr"_s);
}

TEST(TraceNames, CaptionOfTransmissionTellsOfTheFrequencyOffset) {
    TModel model;
    model.Trace.SelectParameterByIndex(1);
    EXPECT_EQ(model.Trace.GetParameterCaption(), u"S21"_s);
    model.Range.SetFOMState(true);
    EXPECT_EQ(model.Trace.GetParameterCaption(), u"SC21"_s);
    model.Trace.SelectParameterByIndex(2);
    EXPECT_EQ(model.Trace.GetParameterCaption(), u"Abs A"_s);
    model.Trace.SelectFormatByIndex(1);
    EXPECT_EQ(model.Trace.GetFormatCaption(), u"SWR"_s);
}
