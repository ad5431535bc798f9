#pragma once

#include <QByteArray>
#include <QByteArrayView>
#include <QDateTime>
#include <QString>
#include <functional>
#include <optional>

class TCalibr;

// A calibration as a block of bytes: in calibration files (.cal), in state files, and in the memory of instruments.

// For files of the present model. Empty without calibration.
QByteArray WriteCalibration(const TCalibr& calibr);
// Makes the same block later, on any thread, whatever becomes of the calibration. None without calibration.
std::function<QByteArray()> CalibrationWriter(const TCalibr& calibr);
// Takes a block of any model, also those of instruments. False, and nothing has changed, when it is damaged. The
// analyzer that was calibrated is not in it. Where nobody knows it, the block is one of a former program: these did not
// tell either which readings the terms are for.
bool ReadCalibration(TCalibr& calibr, QByteArrayView block, std::optional<uint32_t> analyzer = {});

// Write nothing and return false without calibration: an old file stays. Throws TFileError.
bool SaveCalibrationFile(const TCalibr& calibr, const QString& path);
// False when there is no such file or no calibration in it. Throws TFileError when it cannot be read. Files of the
// former program don't name the analyzer, but which readings the terms are for.
bool LoadCalibrationFile(TCalibr& calibr, const QString& path);

// The factory calibration in the memory of instruments with two ports; ReadCalibration reads it. Empty without.
QByteArray WriteFactoryCalibration(const TCalibr& calibr);
// With four ports it is a record for each frequency, and a date elsewhere. Nothing is written unless all pairs of ports
// are calibrated; less than two records are no calibration.
constexpr int FactoryRecordSize = 168;
QByteArray WriteFactoryRecords(const TCalibr& calibr);
bool ReadFactoryRecords(TCalibr& calibr, QByteArrayView records, QByteArrayView date);

// Dates in such data: "dd/mm/yyyy hh:mm:ss", whatever parts the numbers. Invalid when it is something else.
QDateTime ParseCalibrationDate(QByteArrayView text);
QString CalibrationDateText(const QDateTime& time);
