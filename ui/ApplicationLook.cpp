#include "ui/ApplicationLook.h"

#include <QApplication>
#include <QStyleFactory>

#include "controls/ControlLook.h"

void SetApplicationLook() {
    QApplication::setStyle(QStyleFactory::create(QStringLiteral("Fusion")));
    // What the display settings ask for is not free to be shipped; this one is as wide and as easy to read.
    QFont::insertSubstitution(QStringLiteral("Tahoma"), QStringLiteral("DejaVu Sans"));
    QPalette colors = PanelPalette();
    colors.setColor(QPalette::Window, colors.color(QPalette::Mid));
    colors.setColor(QPalette::ToolTipBase, colors.color(QPalette::Button));
    colors.setColor(QPalette::ToolTipText, colors.color(QPalette::ButtonText));
    colors.setColor(QPalette::Shadow, Qt::black);
    QApplication::setPalette(colors);
}
