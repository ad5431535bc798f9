#pragma once

struct TScannerModule;

// The frequency reference of the instrument as it was measured, in Hz, so that the frequencies of the ports come out
// right. Whether the correction is on does not matter here. Instruments of other families keep what they have.
double ReferenceFrequency(const TScannerModule& module);

void SetReferenceFrequency(TScannerModule& module, double hz);
void SetReferenceCorrection(TScannerModule& module, bool on);
