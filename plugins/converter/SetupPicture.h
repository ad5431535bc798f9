#pragma once

#include <QWidget>

struct TVariant;

// Shows how the two converters are connected to the analyzer.
class TSetupPicture : public QWidget {
public:
    TSetupPicture(const TVariant& variant, const QString& analyzer, QWidget* parent = nullptr);

    QSize sizeHint() const override;
    QSize minimumSizeHint() const override { return sizeHint(); }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    const TVariant& FVariant;
    QString FAnalyzer;
};
