#pragma once

#include <QAbstractButton>
#include <QPointer>
#include <QString>

#include "controls/VxlButtonBar.h"

// What the top key and the keys of a bar share: a caption, the present value under it, and a bar to go to. Text, check
// mark and toggling of the base class stay unused. Every setter does nothing when the value is the same, so that a
// refresh of hundreds of keys costs nothing where nothing changed.
class TSoftKey : public QAbstractButton {
    Q_OBJECT
public:
    const QString& Caption() const noexcept { return FCaption; }
    const QString& SubCaption() const noexcept { return FSubCaption; }
    TVxlButtonBar* Link() const noexcept { return FLink; }

    void SetCaption(const QString& caption);
    void SetSubCaption(const QString& subCaption);
    void SetLink(TVxlButtonBar* bar);
    void SetEnabled(bool enabled);
    void SetWarning(bool warning);  // draws the value in the warning colour

    // As a press with the pointer; nothing while the key is hidden or disabled.
    void Click();

    QSize sizeHint() const override;
    static int KeyHeight(const QFont& font);

protected:
    static constexpr int TextMargin = 12;

    explicit TSoftKey(QWidget* parent);

    // What a completed press does.
    virtual void Press() = 0;
    // A text of the key is another one.
    virtual void TextChanged();
    // The caption as it is read out, without the value.
    virtual QString SpokenCaption() const;
    virtual QFont CaptionFont() const { return font(); }

    bool event(QEvent* event) override;
    void DrawTexts(QPainter& painter, const QColor& caption, const QColor& value) const;
    void DrawChevron(QPainter& painter, bool left, const QColor& color) const;

private:
    QStringList CaptionLines() const;

    QString FCaption;
    QString FSubCaption;
    QPointer<TVxlButtonBar> FLink;
    bool FWarning = false;
};
