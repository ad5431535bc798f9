#include <gtest/gtest.h>

#include <QDialog>
#include <QtTest>
#include <random>

#include "controls/VxlButtonBar.h"
#include "controls/VxlSpeedButton.h"
#include "display/ChannelWindow.h"
#include "display/DrawingPlane.h"
#include "tests/ui/Program.h"

using namespace Qt::StringLiterals;

// Somebody presses, drags and types at random while remote clients add and delete what the open editors work on. Most
// useful with the sanitizers; RANDOM_STEPS in the environment makes it play longer.
class RandomUse : public testing::TestWithParam<int> {};

TEST_P(RandomUse, LeavesTheProgramAlive) {
    TRunningProgram program(GetParam());
    std::mt19937 random(static_cast<unsigned>(GetParam()) + 1);
    const auto upTo = [&random](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    std::vector<TVxlSpeedButton*> keys;
    for (const TVxlButtonBar* bar : program.Window.SoftKeyBar->findChildren<TVxlButtonBar*>()) {
        const QStringList restarting{u"bbExit"_s, u"bbAutodetect"_s, u"bbLanguage"_s};
        if (restarting.contains(bar->objectName())) continue;
        for (TVxlSpeedButton* key : bar->Keys())
            if (key->objectName() != u"btDemoMode") keys.push_back(key);
    }
    QTimer closer;
    QObject::connect(&closer, &QTimer::timeout, [] {
        if (auto* const dialog = qobject_cast<QDialog*>(QApplication::activeModalWidget())) dialog->reject();
    });
    closer.start(20);

    const auto client = [&] {
        TRangeView& view = *program.Channels.ChannelView(upTo(3));
        TMeasureList& traces = view.TraceList();
        const std::function<void()> actions[] = {
            [&] { traces.DeleteActive(); },
            [&] { traces.AddTrace(TMeasMode::S11, 0, 0, static_cast<TTraceFormat>(upTo(16))); },
            [&] { traces.SetActiveIndex(upTo(8)); },
            [&] { traces.Active().Markers().AddMarker(); },
            [&] { traces.Active().Markers().DeleteAll(); },
            [&] { traces.Active().Memories().MemorizeData(); },
            [&] { traces.Active().Memories().DeleteAll(); },
            [&] { traces.Active().SetTransformOn(upTo(2) == 1); },
            [&] { view.SetTraceLayout(upTo(11)); },
            [&] { view.Range().SetSweepMode(static_cast<TSweepMode>(upTo(6))); },
            [&] { program.Channels.SetChannelLayout(upTo(3)); },
            [&] { program.Channels.SetActiveChannel(upTo(3)); },
        };
        actions[upTo(static_cast<int>(std::size(actions)))]();
    };
    const auto drag = [&] {
        TChannelWindow& window = *program.Window.ChannelWindow(upTo(3));
        if (!window.isVisible()) return;
        QWidget& chart = window.DrawingPlane().PaintBox();
        // Anywhere, on the strip below, or on a field of the active trace.
        QPoint from(upTo(chart.width()), upTo(2) == 1 ? upTo(chart.height()) : chart.height() - 5);
        const QRect field = window.View().TraceList().Active().TitleZones()[static_cast<size_t>(upTo(7))]->Rect;
        if (upTo(2) == 1 && !field.isEmpty()) from = field.center();
        const QPoint to = from + QPoint(upTo(100) - 50, upTo(100) - 50);
        QTest::mouseMove(&chart, from);
        QTest::mousePress(&chart, upTo(4) == 0 ? Qt::RightButton : Qt::LeftButton, {}, from);
        if (upTo(4) == 0) client();
        if (upTo(2) == 0) QTest::mouseMove(&chart, to);
        QTest::mouseRelease(&chart, Qt::LeftButton, {}, upTo(2) == 0 ? from : to);
    };
    const auto type = [&] {
        const QStringList texts{u"5"_s, u"-3\r"_s, u"1.5G"_s, u"0"_s, u"1e99\r"_s, u"100k"_s, u"\x1b"_s, u"\r"_s};
        if (QWidget* const focus = QApplication::focusWidget()) QTest::keyClicks(focus, texts[upTo(8)]);
    };
    const int steps = qEnvironmentVariableIsSet("RANDOM_STEPS") ? qEnvironmentVariableIntValue("RANDOM_STEPS") : 600;
    for (int i = 0; i < steps; ++i) {
        const int what = upTo(10);
        if (what < 3)
            drag();
        else if (what < 5)
            keys[static_cast<size_t>(upTo(static_cast<int>(keys.size())))]->Execute();
        else if (what < 7)
            type();
        else if (what < 9)
            client();
        else
            QTest::qWait(upTo(20));
        QApplication::processEvents();
        if (QWidget* const list = QApplication::activePopupWidget()) {
            QTest::keyClicks(QApplication::focusWidget(), u"\r"_s);
            if (QApplication::activePopupWidget() == list) list->close();
        }
    }
    EXPECT_TRUE(program.Window.isVisible());
}

INSTANTIATE_TEST_SUITE_P(EveryKind, RandomUse, testing::Values(0, 3, 7));
