#pragma once

#include <QDialog>

class TECal;
struct TModuleDescription;

// What the calibration module and its selected characterization tell about themselves.
class TCharInfoFrm : public QDialog {
public:
    // Throws TAbortError when the module names a connector that is not known.
    TCharInfoFrm(QWidget* owner, const TECal& module, const TModuleDescription& description);
};
