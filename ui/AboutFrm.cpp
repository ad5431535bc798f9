#include "ui/AboutFrm.h"

#include <QKeyEvent>
#include <QLabel>
#include <QVBoxLayout>

#include "foundation/Errors.h"
#include "foundation/Translate.h"
#include "instrument/Instrument.h"
#include "sweep/ScannerModule.h"
#include "ui/DesktopFiles.h"
#include "ui/MainModule.h"

using namespace Qt::StringLiterals;

TAboutFrm::TAboutFrm(TMainModule& main) : QDialog(&main.MainFrm) {
    setObjectName(u"AboutFrm"_s);
    setWindowTitle(TranslateText(u"About"_s));
    auto* const layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    const auto add = [layout](const QString& name, const QString& text) {
        auto* const label = new QLabel(text);
        label->setObjectName(name);
        layout->addWidget(label);
        return label;
    };
    const TDevice& device = main.Instrument.Device;
    const bool connected = main.ScannerModule.Scanner.Ready();
    const QString demo = device.DemoMode() ? u"  "_s + TranslateText(u"(Demo Mode)"_s) : QString();
    add(u"stStr1"_s, device.AnalyzerTitle() + demo);
    add(u"stStr2"_s, TranslateText(u"Software Version:"_s) + u' ' + device.SoftwareVersion());
    add(u"stStr3"_s,
        TranslateText(u"Hardware Revision:"_s) + u' ' + (connected ? device.HardwareRevision() : QString()));
    add(u"stStr4"_s, TranslateText(u"Serial Number:"_s) + u' ' + (connected ? device.SerialNumber() : QString()));

    const auto addLink = [&](const QString& name, const QString& address, const QString& scheme) {
        if (address.isEmpty()) return;
        QLabel* const label = add(name, u"<a href=\"%1%2\">%2</a>"_s.arg(scheme, address.toHtmlEscaped()));
        connect(label, &QLabel::linkActivated, this, Guarded(OpenWithDesktop));
    };
    addLink(u"stWWW"_s, QStringLiteral(PELDO_WEB_ADDRESS), {});
    addLink(u"stEmail"_s, QStringLiteral(PELDO_SUPPORT_ADDRESS), u"mailto:"_s);
}

void TAboutFrm::keyPressEvent(QKeyEvent* event) {
    event->accept();
    reject();
}

void TAboutFrm::mousePressEvent(QMouseEvent*) {
    reject();
}
