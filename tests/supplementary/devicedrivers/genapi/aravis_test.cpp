// Aravis reads the same descriptions. These tests check that both read and write the same values.

#include "aravis_map.h"
#include "every_kind.h"
#include "many_features.h"

#include "supplementary/devicedrivers/genapi/node_map/formula.h"

#include <random>

using namespace GenApi;

namespace {

/// Reads a description with our `NodeMap` and with Aravis. Each has its own memory with the same bytes.
class Pair {
public:
    // Aravis' side gets its port in the constructor, whereas our map is connected afterwards. Both
    // ports must be initialized before, which the order of the members below ensures.
    Pair(const QByteArray& description, std::size_t size)
        : m_size(size),
          m_ours(std::make_shared<MemoryPort>(size)),
          m_theirs(std::make_shared<MemoryPort>(size)),
          m_map(description),
          m_aravis(description, m_theirs) {
        m_map.connectPort(m_ours);
    }

    template <typename Value>
    void put(std::uint64_t address, Value value) {
        m_ours->set(address, value);
        m_theirs->set(address, value);
    }
    void expectSameBytes() const {
        // Compares eight bytes at a time and stops at the first difference, whose address is
        // printed. If the size isn't a multiple of 8, the last step reaches beyond it: with 12
        // bytes, it would read bytes 8 to 15.
        for (std::uint64_t address = 0; address < m_size; address += 8)
            ASSERT_EQ(m_ours->get<std::uint64_t>(address), m_theirs->get<std::uint64_t>(address)) << address;
    }

    void expectSameValue(const std::string& feature) const {
        SCOPED_TRACE(feature);
        // Each conversion to a pointer class gives null if the node is of another kind, so the
        // first one that fits selects the comparison. The right-hand sides are optionals. If
        // Aravis reports an error, they are empty and equal no value, so that counts as a
        // difference too.
        INode* const node = m_map.GetNode(feature);
        if (const CIntegerPtr integer = node) {
            EXPECT_EQ(integer->GetValue(), m_aravis.integer(feature));
        } else if (const CBooleanPtr boolean = node) {
            EXPECT_EQ(boolean->GetValue(), m_aravis.integer(feature));
        } else if (const CEnumerationPtr enumeration = node) {
            EXPECT_EQ(enumeration->GetIntValue(), m_aravis.integer(feature));
        } else if (const CFloatPtr real = node) {
            EXPECT_EQ(real->GetValue(), m_aravis.real(feature));
        } else {
            // Whatever is none of the kinds above is compared as text.
            EXPECT_EQ(CStringPtr(node)->ToString(), m_aravis.text(feature));
        }
    }

    void expectSameLimits(const std::string& feature) const {
        SCOPED_TRACE(feature);
        if (const CIntegerPtr integer = m_map.GetNode(feature)) {
            // Both lists have the order minimum, maximum, step. Real numbers are compared without
            // a step, and enumerations by their symbolic names, including the order of these.
            EXPECT_EQ(m_aravis.integerLimits(feature),
                      (std::vector{integer->GetMin(), integer->GetMax(), integer->GetInc()}));
        } else if (const CFloatPtr real = m_map.GetNode(feature)) {
            EXPECT_EQ(m_aravis.realLimits(feature), (std::vector{real->GetMin(), real->GetMax()}));
        } else {
            EXPECT_EQ(m_aravis.symbolics(feature), CEnumerationPtr(m_map.GetNode(feature))->GetSymbolics());
        }
    }

    // Makes the same change on both sides, each in its own memory. One whole number serves all
    // kinds of features: real numbers get an eighth of it, so 80 sets 10.0, and texts get its
    // decimal digits. Commands ignore it. Eighths are exact in binary, so rounding can't cause
    // differences here.
    void set(const std::string& feature, std::int64_t value) {
        SCOPED_TRACE(feature + " = " + std::to_string(value));
        INode* const node = m_map.GetNode(feature);
        if (const CIntegerPtr integer = node)
            integer->SetValue(value);
        else if (const CBooleanPtr boolean = node)
            boolean->SetValue(value);
        else if (const CEnumerationPtr enumeration = node)
            enumeration->SetIntValue(value);
        else if (const CFloatPtr real = node)
            real->SetValue(double(value) / 8);
        else if (const CStringPtr text = node)
            text->SetValue(std::to_string(value));
        else
            CCommandPtr(node)->Execute();
        // Our map reports a failure with an exception, which ends the test, but Aravis' result has
        // to be checked. `setInteger` covers integers, booleans and enumerations, so only the
        // other kinds are singled out.
        EXPECT_TRUE(CFloatPtr(node)     ? m_aravis.setReal(feature, double(value) / 8)
                    : CStringPtr(node)  ? m_aravis.setText(feature, std::to_string(value))
                    : CCommandPtr(node) ? m_aravis.execute(feature)
                                        : m_aravis.setInteger(feature, value));
    }

private:
    // The order matters: `m_aravis` is initialized with `m_theirs`, so the ports must come before
    // the maps.
    const std::size_t m_size;
    const std::shared_ptr<MemoryPort> m_ours, m_theirs;
    NodeMap m_map;
    AravisMap m_aravis;
};

struct Writable {
    const char* name;
    std::int64_t minimum, maximum, step; ///< in eighths for real numbers
};

} // namespace

TEST(NodeMap, AgreesWithAravisOnEveryKindOfFeature) {
    // The test sets values of the form minimum + n * step. PixelFormat's step is the whole
    // distance between its limits, so only these two formats are chosen. ExposureTime is in
    // eighths and so goes from 10 to 1,000,000 in steps of 1.
    constexpr Writable writables[] = {{"Width", 16, 512, 16},
                                      {"Height", 1, 1536, 1},
                                      {"BinningHorizontal", 1, 4, 1},
                                      {"ReverseX", 0, 1, 1},
                                      {"PixelFormat", 0x01080001, 0x01100005, 0x01100005 - 0x01080001},
                                      {"BlackLevel", -128, 127, 1},
                                      {"ExposureTime", 80, 8'000'000, 8},
                                      {"PixelClock", 1, 8, 1},
                                      {"GainSelector", 0, 2, 1},
                                      {"GainRaw", -1000, 1000, 1},
                                      {"Gain", -1'000'000, 1'000'000, 1},
                                      {"Gamma", -1000, 1000, 1},
                                      {"Offset", -1'000'000, 1'000'000, 1},
                                      {"DeviceUserID", 0, 999'999, 1},
                                      {"DeviceNote", 0, 999'999, 1},
                                      {"TextBase", 0x300, 0x340, 1},
                                      {"Start", 0, 0, 1},
                                      {"StartAddress", 0x404, 0x420, 4},
                                      {"TemperatureSelector", 0, 2, 1},
                                      {"Temperature", -40, 100, 1}};
    // These are only read. They show whether setting one of the features above has the same effect
    // on others.
    const char* const others[] = {"WidthReg",
                                  "WidthMax",
                                  "SensorWidth",
                                  "HeightReg",
                                  "BinningReg",
                                  "PixelFormatReg",
                                  "PayloadSize",
                                  "ReverseXReg",
                                  "IsColour",
                                  "ExposureTicks",
                                  "ExposureInMicroseconds",
                                  "FrameRate",
                                  "UserIDReg",
                                  "Streaming",
                                  "StartReg",
                                  "MagicNumber",
                                  "SensorTemperature",
                                  "BoardTemperature"};

    Pair pair(everyKind(), 4096);
    // The fixed seed makes each run use the same numbers, so a failure can be repeated.
    std::mt19937 random(1);
    // Fills the memory first, because the lines below replace some of the random bytes with values
    // that the comparison needs.
    for (std::uint64_t address = 0; address < 4096; ++address)
        pair.put(address, std::uint8_t(random()));
    pair.put(0x108, std::uint32_t(0x02A5A5A5)); // the binning isn't 0
    for (const std::uint64_t gain : {0x210, 0x218, 0x220})
        pair.put(gain, std::int64_t(random())); // Aravis calculates those with 53 bits
    // As floating-point numbers, random bytes could be NaN, which doesn't even equal itself.
    pair.put(0x240, 0.5f);
    pair.put(0x248, 0.5);
    pair.put(0x400, 0u); // not locked

    const auto compare = [&] {
        for (const Writable& feature : writables)
            if (feature.name != std::string("Start"))
                pair.expectSameValue(feature.name);
        for (const char* feature : others)
            pair.expectSameValue(feature);
    };
    // Compares before anything is set, so that differences in reading show up separately from
    // those in writing.
    compare();
    for (const char* feature :
         {"Width", "WidthReg", "Height", "HeightReg", "PixelFormat", "ExposureTicks", "GainRaw",
          "ExposureInMicroseconds", "ExposureTime", "Gamma", "Offset", "Temperature"})
        pair.expectSameLimits(feature);
    // Stops after the first failure. Once the two memories differ, all later steps would only
    // repeat that.
    for (int i = 0; i < 1000 && !HasFailure(); ++i) {
        const auto& [name, minimum, maximum, step] = writables[random() % std::size(writables)];
        // The division gives the number of steps, and adding 1 includes the maximum. For Width,
        // (512 - 16) / 16 + 1 = 32 values are possible, from 16 + 0 * 16 = 16 to 16 + 31 * 16 =
        // 512. For Start, the only one is 0.
        pair.set(name,
                 minimum + std::int64_t(random() % std::uint64_t((maximum - minimum) / step + 1)) * step);
        // Finds wrong writes even in registers that no listed feature reads. Then all features are
        // compared, since one setting can change the values of others.
        pair.expectSameBytes();
        compare();
    }
}

TEST(NodeMap, AgreesWithAravisOnAThousandFeatures) {
    const QByteArray description = manyFeatures(5000);
    // Serves only to list the features, whose number determines the size of the memories for the
    // pair. It must outlive `features`, which points to its nodes.
    const NodeMap names(description);
    const std::vector<INode*> features = names.GetNode("Root")->GetChildren();
    ASSERT_GT(features.size(), 1000u);
    Pair pair(description, firstFeature + featureSize * features.size());

    std::mt19937 random(1);
    for (std::uint64_t address = 0; address < firstFeature + featureSize * (features.size() - 1); ++address)
        pair.put(address, std::uint8_t(random()));
    // The second round reads what the first one has set, and not only the random bytes from the
    // beginning.
    for (int round = 0; round < 2; ++round) {
        for (const INode* feature : features)
            pair.expectSameValue(feature->GetName());
        // Sets 0 or 1, which becomes 0 or 0.125 for real numbers.
        for (const INode* feature : features)
            pair.set(feature->GetName(), random() % 2);
        pair.expectSameBytes();
    }
}

namespace {

// Builds a formula from the outside in: picks a form and replaces its placeholders with formulas
// of the next lower depth, down to a single operand. Most forms have no brackets, so operator
// precedence is tested too: "%1 * %2" with "X + 7" and "Y" becomes "X + 7 * Y".
QString randomFormula(std::mt19937& random, int depth) {
    const char* const operands[] = {"X", "Y", "7", "0x1F", "1"};
    const char* const forms[] = {"(%1)",    "-%1",       "~%1",       "(%1 ? %2:%3)", "(%1)**2",  "%1 + %2",
                                 "%1 - %2", "%1 * %2",   "%1 / %2",   "%1 % %2",      "%1 & %2",  "%1 | %2",
                                 "%1 ^ %2", "(%1 << 3)", "(%1 >> 2)", "%1 = %2",      "%1 <> %2", "%1 < %2",
                                 "%1 > %2", "%1 <= %2",  "%1 >= %2",  "%1 && %2",     "%1 || %2"};
    if (depth == 0)
        return operands[random() % std::size(operands)];
    QString formula = forms[random() % std::size(forms)];
    // An inserted formula has no placeholders left. The spaces around the operator in "%1 % %2"
    // matter here: without them, a remainder by 1 would look like the placeholder "%1".
    for (const char* part : {"%1", "%2", "%3"})
        formula.replace(part, randomFormula(random, depth - 1));
    return formula;
}

template <typename Value>
std::optional<Value> ourResult(const std::string& formula, Value x, Value y) {
    // The type of the variables selects the kind of arithmetic, as the overloads of
    // AravisMap::calculate do.
    constexpr bool isWhole = std::is_integral_v<Value>;
    try {
        const Number result =
            Formula(formula).evaluate(isWhole ? Formula::Whole : Formula::Real, [=](const std::string& name) {
                // Every name but X gets the value of Y, which is enough because random formulas
                // contain no other variables.
                return std::optional<Number>(name == "X" ? x : y);
            });
        return isWhole ? Value(result.whole()) : Value(result.real());
    } catch (const NoResult&) {
        return {};
    }
}

} // namespace

TEST(Formula, GivesTheSameResultsAsAravis) {
    std::mt19937 random(1);
    int compared = 0;
    for (int i = 0; i < 20'000 && !HasFailure(); ++i) {
        const std::string formula = randomFormula(random, 1 + int(random() % 4)).toStdString();
        // x is from -100 to 99 and y from 0 to 9. The conversion to a signed type must precede the
        // subtraction, or numbers below 100 would wrap around.
        const std::int64_t x = std::int64_t(random() % 200) - 100, y = std::int64_t(random() % 10);
        SCOPED_TRACE(formula + " with " + std::to_string(x) + " and " + std::to_string(y));
        const auto whole = AravisMap::calculate(formula, x, y);
        const auto real = AravisMap::calculate(formula, double(x), double(y));
        // Aravis calculates both sides of a choice, so it also reports errors from the side that isn't
        // needed.
        if (whole) {
            EXPECT_EQ(ourResult(formula, x, y), whole);
        }
        // Aravis considers 0.5 to be false, like 0.
        if (real && formula.find('/') == std::string::npos) {
            EXPECT_EQ(ourResult(formula, double(x), double(y)), real);
        }
        // Counts formulas for which both calculations have a result. The optionals are tested for
        // having a value, so a result of 0 counts too.
        compared += whole && real;
    }
    // Formulas without a result aren't compared. This ensures that they are in the minority and
    // that the test can't pass with hardly any comparisons.
    EXPECT_GT(compared, 10'000);
}
