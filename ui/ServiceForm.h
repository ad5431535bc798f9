#pragma once

#include <QDialog>
#include <QGroupBox>
#include <functional>
#include <utility>
#include <vector>

#include "foundation/NumericHelpers.h"

class QBoxLayout;
class QGridLayout;
class QPushButton;
class QScrollArea;
class TNumberBox;

// A form for the constants of the hardware, for service only: its texts are not translated. The controls show the
// fields of a settings struct. Choices are written there at once, texts by ReadValues().
class TServiceForm : public QDialog {
public:
    TServiceForm(QWidget* owner, const QString& name, const QString& caption);

    // Where the controls go. They scroll when the screen is small; the buttons below stay in sight.
    QBoxLayout* Contents;

    QPushButton* AddButton(const QString& name, const QString& caption, std::function<void()> work);

    void AddText(TNumberBox& box, std::function<QString()> show, std::function<bool(const QString&)> read);
    void AddChoice(std::function<void()> show) { FChoices.push_back(std::move(show)); }

    void ShowValues() const;
    // False when there is a text that makes no sense: it is reported and has the focus.
    bool ReadValues() const;

protected:
    QPushButton* CreateButton(const QString& name, const QString& caption, std::function<void()> work);
    void showEvent(QShowEvent* event) override;

private:
    struct TText {
        TNumberBox* Box;
        std::function<QString()> Show;
        std::function<bool(const QString&)> Read;
    };

    QBoxLayout* FButtons;
    QWidget* FPage;
    QScrollArea* FScroll;
    std::vector<TText> FTexts;
    std::vector<std::function<void()>> FChoices;
};

// A box of such controls, so many in a row. The values must outlive the form's use.
class TServiceGroup : public QGroupBox {
public:
    TServiceGroup(TServiceForm& form, const QString& caption, int columns = 1);

    // `unit` of the text in that of the field.
    TNumberBox& AddNumber(const QString& name, const QString& caption, double& value, double unit = 1);
    void AddInteger(const QString& name, const QString& caption, int& value);
    // Some bits of a word, as zeros and ones.
    template <class T>
    void AddBits(const QString& name, const QString& caption, T& word, int first, int count) {
        AddBitText(
            name, caption, count, [&word, first, count] { return BitsToText(uint32_t(word), first, count); },
            [&word, first, count](const QString& text) {
                word = static_cast<T>(TextToBits(text, uint32_t(word), first, count));
            });
    }
    void AddSwitch(const QString& name, const QString& caption, bool& value);
    void AddSwitch(const QString& name, const QString& caption, int& word, int bit);
    void AddList(const QString& name, const QString& caption, const QStringList& items, int& value);
    // Radio buttons: name and caption of each, in the order of the values from 0.
    template <class T>
    void AddRadio(const std::vector<std::pair<QString, QString>>& items, T& value) {
        AddRadioButtons(
            items, [&value] { return static_cast<int>(value); }, [&value](int item) { value = static_cast<T>(item); });
    }

private:
    void Place(const QString& caption, QWidget& control);
    void AddBitText(const QString& name, const QString& caption, int count, std::function<QString()> show,
                    std::function<void(const QString&)> read);
    void AddCheckBox(const QString& name, const QString& caption, std::function<bool()> get,
                     std::function<void(bool)> set);
    void AddRadioButtons(const std::vector<std::pair<QString, QString>>& items, std::function<int()> get,
                         std::function<void(int)> set);

    TServiceForm& FForm;
    QGridLayout* FGrid;
    int FColumns;
    int FCount = 0;
};
