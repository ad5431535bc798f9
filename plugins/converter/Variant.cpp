#include "plugins/converter/Variant.h"

using namespace Qt::StringLiterals;

const TVariant Kavik{
    .Name = u"Kavik"_s,
    .Caption = u"Measure RF Circuit to Fiber Optic Converter"_s,
    .Port = 2,
    .Unit = u"A/W"_s,
    .PhaseTitle = u"Phase, grad"_s,
    .Coefficients = {0.34369, 6.24783, -0.15974, 0.48777, -75.2206, -0.00081, -0.17511, -0.23579, -78.638},
    .ConstantLoss = -9.4,
    .KindSection = u"Lumen"_s,
    .KindKey = u"Model"_s,
    .NetworkFile = u"REF_Lumen.s2p"_s,
    .TurnedForSiblings = true,
};

const TVariant Lumen{
    .Name = u"Lumen"_s,
    .Caption = u"Measure Fiber Optic to RF Circuit Converter"_s,
    .Port = 1,
    .Unit = u"W/A"_s,
    .PhaseTitle = u"Phase, deg"_s,
    .Coefficients = {0.0097856, 10.323, 0.024162, 1.6015, -61.393, 0.000067218, -0.0023049, 0.86953, 48.52},
    .ConstantLoss = -40,
    .KindSection = u"Lumen"_s,
    .KindKey = u"ActivePage"_s,
    .NetworkFile = u"REF_Kavik.s2p"_s,
    .TurnedForSiblings = false,
};
