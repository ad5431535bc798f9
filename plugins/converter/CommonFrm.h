#pragma once

#include <QCoroTask>
#include <QDBusConnection>
#include <QWidget>
#include <functional>
#include <optional>
#include <vector>

#include "plugins/converter/ReferenceModel.h"

class QButtonGroup;
class QComboBox;
class QGridLayout;
class QLabel;
class QTabWidget;
class TLbButton;
class TNumberBox;
class TTableEdit;
struct THost;
struct TTable;
struct TVariant;

// The window of the plug-ins: the model of the reference converter, and the two buttons that take it out of the
// measurement and put it back. Only these need a running analyzer program.
//
// The model is kept in the plug-in's own file from one run to the next.
class TCommonFrm : public QWidget {
    Q_OBJECT
public:
    // Without a host there is nobody to drive. `bus` is where it is looked for.
    TCommonFrm(const TVariant& variant, const THost* host, const QDBusConnection& bus = QDBusConnection::sessionBus());

    const TReferenceModel& Model() const noexcept { return FModel; }
    void SetModel(TReferenceModel model);

protected:
    void closeEvent(QCloseEvent* event) override;

private:
    // An entry box and the value of the model that it shows.
    struct TField {
        TNumberBox* Box;
        double* Value;
    };

    QWidget* CreateFormulaPage();
    QWidget* CreateTablePage();
    QWidget* CreateConstantPage();
    QWidget* CreateModelChoice();
    QWidget* CreatePortChoice();
    void AddField(QGridLayout& layout, int row, int column, const QString& name, const QString& unit, double& value);
    TLbButton* CreateButton(const QString& name, const QString& caption, std::function<void()> work);

    void RestoreOwnModel();
    void RefreshModelView();
    void CommitEdits();

    TTable ModelTable();
    void AddLine();
    void DeleteLine();
    void AskAndSave();
    void AskAndLoad();

    // Runs one of the two below: with their buttons locked, and with what came of it shown.
    QCoro::Task<> Drive(QCoro::Task<QString> (TCommonFrm::*work)());
    QCoro::Task<QString> Apply();
    QCoro::Task<QString> Cancel();
    QCoro::Task<QString> RunningHost();
    QCoro::Task<QString> DescribeLoss();  // when the analyzer program is not there
    int Port() const;

    const TVariant& FVariant;
    const THost* FHost;
    QDBusConnection FBus;
    TReferenceModel FModel;
    // The model at the start when the file in the place of the plug-in's own is none: that is only replaced by what a
    // person has entered.
    std::optional<TReferenceModel> FUntouched;

    std::vector<TField> FFields;
    QTabWidget* PageControl1 = nullptr;
    QButtonGroup* RadioGroup1 = nullptr;
    QComboBox* cbPort = nullptr;
    TTableEdit* FTable = nullptr;
    uint64_t FTableNumber = 0;  // changes with every other model
    QLabel* lbState = nullptr;
    TLbButton* btApply = nullptr;
    TLbButton* btRemove = nullptr;
};
