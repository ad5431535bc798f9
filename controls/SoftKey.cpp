#include "controls/SoftKey.h"

#include <QHelpEvent>
#include <QPainter>
#include <QToolTip>
#include <algorithm>

#include "controls/ControlLook.h"
#include "controls/SoftKeyAccessible.h"
#include "foundation/Errors.h"

TSoftKey::TSoftKey(QWidget* parent) : QAbstractButton(parent) {
    InstallSoftKeyAccessibility();
    setAttribute(Qt::WA_Hover);
    connect(this, &QAbstractButton::clicked, this, Guarded([this] { Press(); }));
}

void TSoftKey::SetCaption(const QString& caption) {
    if (caption == FCaption) return;
    FCaption = caption;
    TextChanged();
}

void TSoftKey::SetSubCaption(const QString& subCaption) {
    if (subCaption == FSubCaption) return;
    FSubCaption = subCaption;
    TextChanged();
}

void TSoftKey::SetLink(TVxlButtonBar* bar) {
    if (bar == FLink) return;
    FLink = bar;
    update();
}

void TSoftKey::SetEnabled(bool enabled) {
    setEnabled(enabled);
}

void TSoftKey::SetWarning(bool warning) {
    if (warning == FWarning) return;
    FWarning = warning;
    update();
}

void TSoftKey::Click() {
    if (isVisible() && isEnabled()) GuardedEvent([this] { Press(); });
}

void TSoftKey::TextChanged() {
    QString name = SpokenCaption();
    if (!FSubCaption.isEmpty()) name += QStringLiteral(": ") + FSubCaption;
    setAccessibleName(name);
    update();
}

QString TSoftKey::SpokenCaption() const {
    return ReadableCaption(FCaption);
}

QSize TSoftKey::sizeHint() const {
    const QFontMetrics metrics(font());
    const int text = std::max(metrics.horizontalAdvance(FCaption), metrics.horizontalAdvance(FSubCaption));
    return {text + 2 * TextMargin + 16, KeyHeight(font())};
}

int TSoftKey::KeyHeight(const QFont& font) {
    return std::max(50, 2 * LineHeight(font) + 18);
}

bool TSoftKey::event(QEvent* event) {
    if (event->type() == QEvent::ToolTip && toolTip().isEmpty()) {
        const qreal room = width() - 2 * TextMargin;
        QStringList cut;
        const QStringList lines = CaptionLines();
        const auto isCut = [&](const QString& line) { return !FitsWhole(line, CaptionFont(), room); };
        if (std::any_of(lines.begin(), lines.end(), isCut)) cut << FCaption;
        if (!FitsWhole(FSubCaption, font(), room)) cut << FSubCaption;
        QToolTip::showText(static_cast<QHelpEvent*>(event)->globalPos(), cut.join(u'\n'), this);
        return true;
    }
    return QAbstractButton::event(event);
}

QStringList TSoftKey::CaptionLines() const {
    return FSubCaption.isEmpty() ? WrapCaption(FCaption, CaptionFont(), width() - 2 * TextMargin)
                                 : QStringList{FCaption};
}

void TSoftKey::DrawTexts(QPainter& painter, const QColor& caption, const QColor& value) const {
    const int lineHeight = LineHeight(font());
    const QRectF column(TextMargin, 0, width() - 2 * TextMargin, lineHeight);
    const QStringList lines = CaptionLines();
    const qsizetype count = lines.size() + (FSubCaption.isEmpty() ? 0 : 1);
    qreal top = (height() - static_cast<int>(count) * lineHeight) / 2;
    painter.setPen(caption);
    for (const QString& line : lines) {
        DrawCaption(painter, column.translated(0, top), line, CaptionFont());
        top += lineHeight;
    }
    painter.setPen(FWarning ? PanelPalette().color(QPalette::ToolTipBase) : value);
    DrawFitted(painter, column.translated(0, top), FSubCaption, font(), Qt::AlignCenter);
}

void TSoftKey::DrawChevron(QPainter& painter, bool left, const QColor& color) const {
    const int lineHeight = LineHeight(font());
    const qreal half = std::clamp(0.28 * lineHeight, 4.0, 6.0);
    const qreal stroke = std::max(1.6, 0.08 * lineHeight);
    const qreal tip = left ? 6 : width() - 6;
    const qreal back = left ? TextMargin - 1 : width() - TextMargin + 1;
    const qreal middle = height() / 2.0;
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setBrush(Qt::NoBrush);
    painter.setPen(QPen(color, stroke, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
    painter.drawPolyline(QPolygonF{{back, middle - half}, {tip, middle}, {back, middle + half}});
    painter.restore();
}
