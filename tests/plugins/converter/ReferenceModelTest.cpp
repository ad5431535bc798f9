#include "plugins/converter/ReferenceModel.h"

#include <gmock/gmock.h>

#include <QDir>
#include <QFile>
#include <QTemporaryDir>

#include "foundation/Errors.h"
#include "foundation/Files.h"
#include "plugins/converter/ModelFile.h"
#include "plugins/converter/NetworkFile.h"
#include "plugins/converter/Variant.h"
#include "tests/support/Support.h"

using namespace Qt::StringLiterals;

namespace {

TReferenceModel TableModel(std::vector<TTableData> rows) {
    SortTable(rows);
    return {.Kind = TModelKind::Table, .Table = std::move(rows)};
}

QStringList NetworkLines(std::span<const TTableData> response, bool turned = false) {
    const QTemporaryDir folder;
    const QString path = folder.filePath(u"REF.s2p"_s);
    WriteRefTouchstone(path, response, turned);
    const QString text = QString::fromUtf8(ReadRegularFile(path));
    EXPECT_TRUE(text.endsWith(u"\r\n"));
    return text.chopped(2).split(u"\r\n"_s);
}

class ModelFiles : public testing::Test {
protected:
    QString Write(const QByteArray& text) {
        const QString path = Folder.filePath(u"model.ini"_s);
        WriteWholeFile(path, text);
        return path;
    }
    const QTemporaryDir Folder;
};

}  // namespace

TEST(ReferenceModel, CalculatesTheResponse) {
    struct {
        const char* What;
        TReferenceModel Model;
        double Frequency;
        double Magnitude;
        double Phase;
    } const cases[] = {
        {"Kavik's formula", Kavik.DefaultModel(), 1e9, -9.70303541, -84.5262310},
        {"Lumen's formula", Lumen.DefaultModel(), 650e6, -40.4283907, 78.8375650},
        {"a delay of 1 ns", {.Coefficients = {1, 1}}, 750e6, 0, 90},
        {"an inverting gain", {.Coefficients = {-10}}, 1e9, 20, 180},
        {"a gain of 0", {}, 1e9, -200, 0},
        {"a constant", {.Kind = TModelKind::ConstantLoss, .ConstantLoss = -9.4}, 1e9, -9.4, 0},
        {"a constant above the limit", {.Kind = TModelKind::ConstantLoss, .ConstantLoss = 1e9}, 1e9, 200, 0},
        {"an empty table", TableModel({}), 1e9, 0, 0},
        {"one row", TableModel({{5e9, -3, 20}}), 1e9, -3, 20},
        {"below the rows", TableModel({{2e9, -6, -170}, {1e9, -3, 170}}), 500e6, -1.81610219, 160},
        {"between the rows, across 180 degrees", TableModel({{2e9, -6, -170}, {1e9, -3, 170}}), 1.25e9, -3.65853232,
         175},
        {"above the rows", TableModel({{2e9, -6, -170}, {1e9, -3, 170}}), 2.5e9, -8.00653066, -160},
        {"at a frequency with two rows", TableModel({{1e9, -3, 0}, {1e9, -6, 0}, {2e9, -6, 0}}), 1e9, -6, 0},
    };
    for (const auto& c : cases) {
        const std::vector<TTableData> response = EvaluateRefModel(c.Model, std::array{c.Frequency});
        ASSERT_EQ(response.size(), 1U) << c.What;
        EXPECT_EQ(response[0].Frequency, c.Frequency) << c.What;
        EXPECT_NEAR(response[0].Magnitude, c.Magnitude, 1e-7) << c.What;
        EXPECT_NEAR(response[0].Phase, c.Phase, 1e-6) << c.What;
    }
}

TEST(ReferenceNetwork, HoldsTheResponseAndItsInverse) {
    const std::vector<TTableData> response = EvaluateRefModel(Kavik.DefaultModel(), std::array{1e9, 2e9});
    const QStringList lines = NetworkLines(response);
    ASSERT_EQ(lines.size(), 5);
    EXPECT_TRUE(lines[0].startsWith(u"! Date: "));
    EXPECT_TRUE(lines[1].startsWith(u"! Frequency     \tS11: dB/Ang"_s + QString(20, u' ') + u"\tS21: dB/Ang"_s));
    EXPECT_EQ(lines[2], u"# Hz S DB R 50");
    const QString reflection = u"-2.00000000E+02\t 0.00000000E+00"_s;
    const QString forward = u"-9.70303541E+00\t-8.45262310E+01"_s;
    const QString inverse = u" 9.70303541E+00\t 8.45262310E+01"_s;
    const auto line = [&](const QString& s21, const QString& s12) {
        return QStringList{u"1.00000000E+09"_s, reflection, s21, s12, reflection}.join(u'\t');
    };
    EXPECT_EQ(lines[3], line(forward, inverse));
    EXPECT_EQ(NetworkLines(response, true)[3], line(inverse, forward));
}

TEST(ReferenceNetwork, HasTwoFrequenciesEvenIfTheSweepHasOne) {
    const std::vector<TTableData> response(3, {1e9, -9.4, 180});
    const QStringList lines = NetworkLines(response);
    ASSERT_EQ(lines.size(), 3 + 3 + 1);
    EXPECT_TRUE(lines.last().startsWith(u"1.00100000E+09\t")) << "a network needs at least two frequencies";
    EXPECT_EQ(lines.last().section(u'\t', 1), lines[3].section(u'\t', 1));
    EXPECT_FALSE(lines.last().contains(u"-1.80000000E+02")) << "the inverse of 180 degrees is 180 degrees";
}

TEST_F(ModelFiles, RestoreTheSavedModel) {
    for (const TVariant* variant : {&Kavik, &Lumen}) {
        TReferenceModel model = variant->DefaultModel();
        model.Kind = TModelKind::ConstantLoss;
        model.Table = {{2e9, -3.25, 10}, {1e9, 1e-7, -180}};
        const QString path = Folder.filePath(variant->Name + u" 2.4GHz.txt"_s);
        SaveModel(path, *variant, model);
        model.Table.pop_back();
        SaveModel(path, *variant, model);
        EXPECT_EQ(LoadModel(path, *variant), model) << "no row of the previous table must be left";
    }
    EXPECT_FALSE(LoadModel(Folder.filePath(u"none.ini"_s), Kavik));
}

TEST_F(ModelFiles, KeepTheirFormat) {
    TReferenceModel model = Lumen.DefaultModel();
    model.Table = {{1e9, -3, 0.5}};
    const QString path = Folder.filePath(u"new.ini"_s);
    SaveModel(path, Lumen, model);
    EXPECT_EQ(ReadRegularFile(path),
              "[Lumen]\r\nA=0.0097856\r\nB=10.323\r\nC=0.024162\r\nD=1.6015\r\nE=-61.393\r\nF=0.000067218\r\n"
              "G=-0.0023049\r\nH=0.86953\r\nI=48.52\r\nConstant=-40\r\nActivePage=0\r\nTableSize=1\r\n"
              "FREQ0=1000000000\r\nMAG0=-3\r\nPHASE0=0.5\r\n\r\n");
    SaveModel(path, Kavik, Kavik.DefaultModel());
    EXPECT_TRUE(ReadRegularFile(path).endsWith("TableSize=0\r\n\r\n[Lumen]\r\nModel=0\r\n\r\n"));
}

TEST_F(ModelFiles, AreCheckedForInvalidValues) {
    const auto model = LoadModel(Write("[Lumen]\nA=x\nB=2\nActivePage=7\nTableSize=2\nFREQ0=5\n"), Lumen);
    ASSERT_TRUE(model);
    EXPECT_EQ(model->Kind, TModelKind::ConstantLoss);
    EXPECT_THAT(model->Coefficients, testing::ElementsAre(0, 2, 0, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(model->Table, testing::ElementsAre(TTableData{5, 0, 0}, TTableData{}));
    EXPECT_EQ(LoadModel(Write("[Lumen]\nActivePage=-5\nTableSize=-3\n"), Lumen)->Kind, TModelKind::None);

    EXPECT_THROW(LoadModel(Write("[Lumen]\nTableSize=2000000000\n"), Lumen), TFileError);
    EXPECT_THROW(LoadModel(Write("[Main]\nA=1\n"), Lumen), TFileError);
    SaveModel(Folder.filePath(u"model.ini"_s), Kavik, Kavik.DefaultModel());
    EXPECT_THROW(LoadModel(Folder.filePath(u"model.ini"_s), Lumen), TFileError)
        << "the file belongs to the other plug-in";
}
