#include "ui/keys/MainMenu.h"

#include <QMenu>
#include <QMenuBar>

#include "controls/VxlButtonBar.h"
#include "controls/VxlSpeedButton.h"
#include "foundation/Errors.h"
#include "ui/MainModule.h"

namespace {

QString MenuText(QString text) {
    return text.replace(u'&', QStringLiteral("&&"));
}

void FillMenu(QMenu& menu, const TVxlButtonBar& bar) {
    menu.clear();
    for (TVxlSpeedButton* key : bar.Keys()) {
        if (key->Break() == btTop || key->Break() == btBoth) menu.addSeparator();
        // The value stands at the right edge.
        QAction* const item = menu.addAction(MenuText(key->Caption()) + u'\t' + MenuText(key->SubCaption()));
        item->setEnabled(key->isEnabled());
        item->setCheckable(key->IsCheckable());
        item->setChecked(key->Checked());
        QObject::connect(item, &QAction::triggered, key, Guarded([key] { key->Execute(); }));
        if (key->Break() == btBottom || key->Break() == btBoth) menu.addSeparator();
    }
}

}  // namespace

void BuildMainMenu(TMainModule& main) {
    for (TVxlSpeedButton* opener : main.MainFrm.Keys.Bar(QStringLiteral("bbMain")).Keys()) {
        QMenu* const menu = main.MainFrm.menuBar()->addMenu(MenuText(opener->Caption()));
        QObject::connect(menu, &QMenu::aboutToShow, opener,
                         Guarded([menu, opener] { FillMenu(*menu, *opener->Link()); }));
    }
}
