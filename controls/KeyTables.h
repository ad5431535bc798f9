#pragma once

#include <QHash>
#include <QString>
#include <QStringList>
#include <functional>
#include <variant>
#include <vector>

#include "foundation/Units.h"

class QWidget;
class TVxlButtonBar;
class TVxlSpeedButton;

// The soft-key menus as data. Each menu has one table file of bars and keys, and one source file that registers its
// handlers by name; Load() builds all bars and binds everything. Both kinds of file lie in ui/keys/, where the build
// finds them.
//
// A table file is UTF-8 with one record a line: a kind, a name, a quoted caption, then attributes. Keys belong to the
// bar above them. Empty lines and lines that start with "#" do not count.
//
//     bar bbStimulus "Stimulus" return=bbMain
//     edit btStart "Start" unit=SweepUnit delayed step=btStartIncrement
//     edit btMeasDelay "Meas Delay" unit=s delayed
//     key btSweepMode "Sweep Type" link=bbSweepMode
//     bar bbSweepMode "Sweep Type" return=bbStimulus radio=btSweepModeClick
//     radio btLin "Lin Freq" tag=0
//     radio - "" tag=3 short="x3" glyph=1/2
//
// Kinds: bar; key; radio, one choice of its bar; edit, a value; text. A key named "-" gets the name of its bar, a dot
// and its place from 0. H is the name of a handler, "-" means no handler:
//
//     bar            return=BAR   show=H hide=H   radio=H click handler of its radio keys
//     all            sub="text" under the caption
//     keys           tag=NUMBER   link=BAR   click=H   checked disabled noexport above below
//     key, radio     short="text" glyph=1/2 cells of each row
//     edit           unit=U get=H set=H step=H press=H   delayed
//     text           accept=H press=H
//
// U says what a bare number is: number, scaled (in the power of ten of the caption), count, %, Hz, s, ns, ps, m, ft,
// dB, dB/m, dB/GHz, dBm, mW, Ohm, GOhm/s, S, deg, or the name of a handler that tells it. Only a number takes
// multipliers, others take their own units.
//
// What is left out: click is the key's name + "Click" for a key without link, and radio= of the bar for a radio key
// without link; get and set are the name + "GetValue" and "SetValue"; press is "btMouseDown" on values; accept is the
// name + "SetText".
class TKeyTables {
public:
    using TClickHandler = std::function<void(TVxlSpeedButton* sender)>;
    using TGetHandler = std::function<double()>;
    using TSetHandler = std::function<void(double)>;
    using TUnitHandler = std::function<TQuantity()>;
    using TStepHandler = std::function<void(double& value, int rate)>;
    using TPressHandler = std::function<bool(TVxlSpeedButton* sender)>;
    using TTextHandler = std::function<void(const QString&)>;
    using TBarHandler = std::function<void()>;

    TKeyTables() = default;
    TKeyTables(const TKeyTables&) = delete;
    TKeyTables& operator=(const TKeyTables&) = delete;

    // Handlers, registered before Load().
    void HandleClick(const QString& name, TClickHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandleGet(const QString& name, TGetHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandleSet(const QString& name, TSetHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandleUnit(const QString& name, TUnitHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandleStep(const QString& name, TStepHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandlePress(const QString& name, TPressHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandleText(const QString& name, TTextHandler handler) { FHandlers.insert(name, std::move(handler)); }
    void HandleBar(const QString& name, TBarHandler handler) { FHandlers.insert(name, std::move(handler)); }

    // Reads all *.keys files of the folder and builds the bars in the panel, hidden. A faulty record or a missing
    // handler is noted in Problems() and left out; the rest works.
    void Load(QWidget& panel, const QString& folder = QStringLiteral(":/keys"));
    const QStringList& Problems() const noexcept { return FProblems; }  // "file:line: what"

    // Bars and keys by name. An unknown name is a mistake in the program, which ends with a message.
    TVxlButtonBar& Bar(const QString& name) const;
    TVxlSpeedButton& Key(const QString& name) const;

private:
    using THandler = std::variant<TClickHandler, TGetHandler, TSetHandler, TUnitHandler, TStepHandler, TPressHandler,
                                  TTextHandler, TBarHandler>;
    struct TRecord;

    bool Create(TRecord& record, TVxlButtonBar* bar, QWidget& panel);
    void SetLinks(TRecord& record);
    void BindHandlers(TRecord& record);
    TVxlButtonBar* TakeBar(TRecord& record, const QString& attribute);
    template <class T>
    T TakeHandler(TRecord& record, const QString& attribute, const QString& standard);
    void Note(const TRecord& record, const QString& problem);

    QHash<QString, THandler> FHandlers;
    QHash<QString, TVxlButtonBar*> FBars;
    QHash<QString, TVxlSpeedButton*> FKeys;
    QStringList FProblems;
};
