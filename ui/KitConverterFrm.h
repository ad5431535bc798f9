#pragma once

#include <QDialog>

class TCalKitConverter;

// Shows what a kit file of the sibling programs offers for each standard, and lets a person choose.
class TKitConverterFrm : public QDialog {
public:
    TKitConverterFrm(QWidget* owner, const QFont& font, TCalKitConverter& converter);
};

// Tells what kind of file this is and asks for the choices. False when the person wants none of it. For
// TCalKits::ImportKit.
bool AskKitStandards(QWidget* owner, const QFont& font, TCalKitConverter& converter);
