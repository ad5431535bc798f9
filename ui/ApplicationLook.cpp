#include "ui/ApplicationLook.h"

#include <QApplication>
#include <QProxyStyle>

#include "controls/ControlLook.h"

namespace {

class TStyle : public QProxyStyle {
public:
    TStyle() : QProxyStyle(QStringLiteral("Fusion")) {}

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* result) const override {
        // The words on the buttons say it all.
        if (hint == SH_DialogButtonBox_ButtonsHaveIcons) return 0;
        return QProxyStyle::styleHint(hint, option, widget, result);
    }
};

}  // namespace

void SetApplicationLook() {
    QApplication::setStyle(new TStyle);
    // What the display settings ask for is not free to be shipped; this one is as wide and as easy to read.
    QFont::insertSubstitution(QStringLiteral("Tahoma"), QStringLiteral("DejaVu Sans"));
    QPalette colors = PanelPalette();
    colors.setColor(QPalette::Window, colors.color(QPalette::Mid));
    colors.setColor(QPalette::ToolTipBase, colors.color(QPalette::Button));
    colors.setColor(QPalette::ToolTipText, colors.color(QPalette::ButtonText));
    colors.setColor(QPalette::Shadow, Qt::black);
    QApplication::setPalette(colors);
}
