#include "procedures/DriverLibraries.h"

bool TRsnrpz::Load(const QString& name) {
    return rsnrpz_init ||
           FLibrary.Bind(name, {{rsnrpz_init, "rsnrpz_init"},
                                {rsnrpz_chan_info, "rsnrpz_chan_info"},
                                {rsnrpz_avg_configureAvgAuto, "rsnrpz_avg_configureAvgAuto"},
                                {rsnrpz_close, "rsnrpz_close"},
                                {rsnrpz_chan_setCorrectionFrequency, "rsnrpz_chan_setCorrectionFrequency"},
                                {rsnrpz_chans_initiate, "rsnrpz_chans_initiate"},
                                {rsnrpz_chan_isMeasurementComplete, "rsnrpz_chan_isMeasurementComplete"},
                                {rsnrpz_meass_fetchMeasurement, "rsnrpz_meass_fetchMeasurement"},
                                {rsnrpz_chans_zero, "rsnrpz_chans_zero"},
                                {rsnrpz_chans_isZeroingComplete, "rsnrpz_chans_isZeroingComplete"}});
}

bool TVisa::Load(const QString& name) {
    return viOpenDefaultRM || FLibrary.Bind(name, {{viOpenDefaultRM, "viOpenDefaultRM"},
                                                   {viOpen, "viOpen"},
                                                   {viWrite, "viWrite"},
                                                   {viRead, "viRead"},
                                                   {viClose, "viClose"},
                                                   {viQueryf, "viQueryf"},
                                                   {viFindRsrc, "viFindRsrc"},
                                                   {viFindNext, "viFindNext"},
                                                   {viSetAttribute, "viSetAttribute"},
                                                   {viGpibControlREN, "viGpibControlREN"},
                                                   {viFlush, "viFlush"},
                                                   {viClear, "viClear"},
                                                   {viPrintf, "viPrintf"}});
}
