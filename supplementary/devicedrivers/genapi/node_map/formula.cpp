/*
 * Compiles the text of a formula into a flat list of steps and runs them on a stack. The `Formula`
 * constructor runs the parser, which appends each operator after its operands, so "2 * 3 + 4"
 * becomes 2, 3, *, 4, +. Conditions and logical operators become jumps, whose targets are filled
 * in once they are known. The tables of operators and functions supply the function pointers
 * stored in the steps. Variables are stored by index and looked up only when `evaluate()` reaches
 * them.
 */
#include "supplementary/devicedrivers/genapi/node_map/formula.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <numbers>

namespace GenApi {

namespace {

using GenICam_3_1::LogicalErrorException;

std::int64_t truth(bool value) {
    return value;
}
// NaN counts as true, since it differs from 0.
bool isTrue(Number value) {
    return value.isWhole() ? value.whole() != 0 : value.real() != 0;
}
bool areWhole(Number a, Number b) {
    return a.isWhole() && b.isWhole();
}
// Drops the decimal places toward zero: 2.7 becomes 2 and -2.7 becomes -2.
std::int64_t truncated(Number value) {
    return value.isWhole() ? value.whole() : Number(std::trunc(value.real())).whole();
}

/// Applies `operation` to two numbers. Integers wrap around when they overflow, like the registers of a
/// camera.
template <typename Operation>
Number wrapping(Number a, Number b, Operation operation) {
    // Signed overflow is undefined in C++, so the calculation uses unsigned numbers: the largest
    // integer plus 1 becomes the smallest. If either number is real, both are treated as real.
    if (areWhole(a, b))
        return std::int64_t(operation(std::uint64_t(a.whole()), std::uint64_t(b.whole())));
    return operation(a.real(), b.real());
}

// Real divisors are checked too, so 1.0 / 0.0 throws instead of giving infinity.
// `ConverterNode::fromLimit()` catches this exception type to recognize an unlimited result.
void throwIfZero(Number divisor) {
    if (!isTrue(divisor))
        throw NoResult("A formula of the camera's description divides by zero.");
}
Number quotient(Number a, Number b) {
    throwIfZero(b);
    if (!areWhole(a, b))
        return a.real() / b.real();
    // The smallest integer divided by -1 doesn't fit into 64 bits and would be undefined, so -1 is
    // handled by an unsigned negation, which wraps around to the smallest integer again. Other
    // quotients are cut toward zero: -7 / 2 is -3.
    return b.whole() == -1 ? Number(std::int64_t(-std::uint64_t(a.whole()))) : a.whole() / b.whole();
}
Number remainder(Number a, Number b) {
    throwIfZero(b);
    if (!areWhole(a, b))
        return std::fmod(a.real(), b.real());
    // The smallest integer % -1 is undefined as well, although any remainder by -1 is 0. The sign
    // follows the dividend: -7 % 3 is -1.
    return b.whole() == -1 ? Number(std::int64_t(0)) : a.whole() % b.whole();
}
Number power(Number a, Number b) {
    // A negative exponent gives a fraction, so 2 ** -1 is 0.5 even among integers. It stays real
    // until `evaluate()` truncates the final result.
    if (!areWhole(a, b) || b.whole() < 0)
        return std::pow(a.real(), b.real());
    std::uint64_t result = 1, factor = std::uint64_t(a.whole());
    // Squares the factor for each bit of the exponent. For 3 ** 5, the bits 101 select the factors
    // 3 and 81, which gives 243. An exponent of 0 gives 1.
    for (std::uint64_t exponent = std::uint64_t(b.whole()); exponent; exponent >>= 1, factor *= factor)
        if (exponent & 1)
            result *= factor;
    return std::int64_t(result);
}
Number shiftedLeft(Number a, Number b) {
    const std::uint64_t bits = std::uint64_t(truncated(b));
    // Shifting by 64 or more is undefined, so it gives 0 here. A negative count becomes a huge
    // unsigned number and gives 0 too.
    return bits > 63 ? std::int64_t(0) : std::int64_t(std::uint64_t(truncated(a)) << bits);
}
Number shiftedRight(Number a, Number b) {
    // The shift keeps the sign, so 63 is as far as it can matter: 8 >> 100 is 0 and -8 >> 100 is
    // -1. Negative counts also end up as 63.
    return truncated(a) >> std::min<std::uint64_t>(std::uint64_t(truncated(b)), 63);
}
Number roundedTo(Number a, Number digits) {
    // With 2 digits, 3.14159 is scaled to 314.159, rounded to 314 and divided back to 3.14.
    // Negative digits round before the decimal point: 1234 with -2 becomes 1200.
    const double scale = std::pow(10., digits.real());
    return std::round(a.real() * scale) / scale;
}

// The function is a template argument, so that each instance is an ordinary function whose pointer
// fits into the table below.
template <double (*function)(double)>
Number real(Number value) {
    return function(value.real());
}
/// Applies `function`, which removes decimal places. Integers stay the same.
template <double (*function)(double)>
Number cut(Number value) {
    return value.isWhole() ? value : Number(function(value.real()));
}
// Unsigned negation avoids undefined overflow. The smallest integer stays as it is, because it has
// no positive counterpart; this also applies to `absolute()`.
Number negative(Number value) {
    return value.isWhole() ? Number(std::int64_t(-std::uint64_t(value.whole()))) : Number(-value.real());
}
Number absolute(Number value) {
    return value < Number(std::int64_t(0)) ? negative(value) : value;
}
// Subtracts two comparisons, which gives 1, 0 or -1 as an integer, also for real numbers.
Number sign(Number value) {
    return truth(Number(std::int64_t(0)) < value) - truth(value < Number(std::int64_t(0)));
}

// A higher precedence binds more tightly.
struct Operator {
    std::string_view text;
    int precedence;
    Number (*apply)(Number, Number); ///< null if the right side isn't always evaluated
};
// `unary` is above every precedence in the table, so a sign applies to its operand alone: -2 ** 2
// is (-2) ** 2, which is 4.
constexpr int logicalOr = 1, logicalAnd = 2, powers = 11, unary = 12;
// The parser uses the first operator that matches. So if two operators begin with the same characters, the
// longer one must come first.
const Operator operators[] = {
    {"||", logicalOr, nullptr},
    {"&&", logicalAnd, nullptr},
    {"|", 3, [](Number a, Number b) { return Number(truncated(a) | truncated(b)); }},
    {"^", 4, [](Number a, Number b) { return Number(truncated(a) ^ truncated(b)); }},
    {"&", 5, [](Number a, Number b) { return Number(truncated(a) & truncated(b)); }},
    {"<>", 6, [](Number a, Number b) { return Number(truth(a < b || b < a)); }},
    {"<<", 8, shiftedLeft},
    {">>", 8, shiftedRight},
    {"<=", 7, [](Number a, Number b) { return Number(truth(!(b < a))); }},
    {">=", 7, [](Number a, Number b) { return Number(truth(!(a < b))); }},
    {"<", 7, [](Number a, Number b) { return Number(truth(a < b)); }},
    {">", 7, [](Number a, Number b) { return Number(truth(b < a)); }},
    {"=", 6, [](Number a, Number b) { return Number(truth(!(a < b || b < a))); }},
    {"+", 9, [](Number a, Number b) { return wrapping(a, b, std::plus<>()); }},
    {"-", 9, [](Number a, Number b) { return wrapping(a, b, std::minus<>()); }},
    {"**", powers, power},
    {"*", 10, [](Number a, Number b) { return wrapping(a, b, std::multiplies<>()); }},
    {"/", 10, quotient},
    {"%", 10, remainder},
};

// Names must be in upper case here, because `call()` converts only the formula's spelling before
// it compares them. The second argument of ROUND is handled there as well.
const struct {
    std::string_view name;
    Number (*apply)(Number);
} functions[] = {
    {"SIN", real<std::sin>},   {"COS", real<std::cos>},    {"TAN", real<std::tan>},
    {"ASIN", real<std::asin>}, {"ACOS", real<std::acos>},  {"ATAN", real<std::atan>},
    {"EXP", real<std::exp>},   {"LN", real<std::log>},     {"LG", real<std::log10>},
    {"SQRT", real<std::sqrt>}, {"ABS", absolute},          {"SGN", sign},
    {"NEG", negative},         {"TRUNC", cut<std::trunc>}, {"FLOOR", cut<std::floor>},
    {"CEIL", cut<std::ceil>},  {"ROUND", cut<std::round>},
};

} // namespace

/// Parses a formula by precedence climbing, and adds its steps to the `Formula` while reading.
class FormulaParser {
public:
    // Does all the work. The text must be used up at the end, so that "1 2" is rejected instead of
    // being read as 1.
    FormulaParser(Formula& formula, std::string_view text) : m_formula(formula), m_text(text), m_rest(text) {
        constexpr std::size_t maxLength = 1 << 16;
        if (text.size() > maxLength)
            fail();
        expression();
        if (!next().empty())
            fail();
    }

private:
    using Step = Formula::Step;
    // Limits the recursion, so that deeply nested text causes an exception and not a stack
    // overflow. `expression()` and `operation()` both count, so a pair of parentheses takes at
    // least two levels.
    static constexpr int maxDepth = 500;

    [[noreturn]] void fail() const {
        constexpr std::size_t shown = 80;
        throw LogicalErrorException("The camera's description has a formula that makes no sense: " +
                                    std::string(m_text.substr(0, shown)) +
                                    (m_text.size() > shown ? "…" : ""));
    }

    // If only blanks are left, the search returns `npos`, which `std::min` turns into the
    // remaining length.
    std::string_view next() {
        m_rest.remove_prefix(std::min(m_rest.find_first_not_of(" \t\r\n"), m_rest.size()));
        return m_rest;
    }
    // Compares only the beginning of the rest, so callers must test a longer token before a
    // shorter one that it starts with. On failure, only blanks are skipped.
    bool take(std::string_view text) {
        if (!next().starts_with(text))
            return false;
        m_rest.remove_prefix(text.size());
        return true;
    }
    void expect(std::string_view text) {
        if (!take(text))
            fail();
    }

    std::size_t add(Step step) {
        m_formula.m_steps.push_back(step);
        return m_formula.m_steps.size() - 1;
    }
    void push(std::int64_t value) { add({.kind = Step::Push, .number = value}); }
    // The index 0 is a placeholder. Each jump needs a later `land()`, or else it would lead back
    // to the first step and repeat the formula endlessly.
    std::size_t jump(Step::Kind kind) { return add({.kind = kind, .index = 0}); }
    /// Makes `jump` lead to the next step that is added.
    void land(std::size_t jump) { m_formula.m_steps[jump].index = m_formula.m_steps.size(); }

    void expression() {
        if (++m_depth > maxDepth)
            fail();
        operation(logicalOr);
        if (take("?")) {
            // The steps for "c ? a : b" are: c, jump to b if zero, a, jump to the end, b. So only
            // the chosen branch is evaluated, and an unused branch may divide by zero.
            const std::size_t toElse = jump(Step::JumpIfZero);
            expression();
            const std::size_t toEnd = jump(Step::Jump);
            land(toElse);
            expect(":");
            expression();
            land(toEnd);
        }
        --m_depth;
    }

    /// Parses an operand and all following operators that have at least this precedence.
    void operation(int precedence) {
        // Signs need this check as well: "----1" recurses through `operand()` and this method
        // without reaching `expression()`.
        if (++m_depth > maxDepth)
            fail();
        operand();
        for (;;) {
            next();
            const auto found = std::find_if(std::begin(operators), std::end(operators),
                                            [this](auto& each) { return m_rest.starts_with(each.text); });
            // A weaker operator is left to the caller. In "2 * 3 + 4", the right side of * is
            // parsed with precedence 11, so it stops at the + and the product is complete before 4
            // is added.
            if (found == std::end(operators) || found->precedence < precedence)
                break;
            m_rest.remove_prefix(found->text.size());
            if (found->apply) {
                // Powers are evaluated from right to left: 2 ** 3 ** 2 is 2 ** 9.
                operation(found->precedence + (found->precedence != powers));
                // Added after both operands' steps, so that their values are on the stack by then.
                add({.kind = Step::Combine, .binary = found->apply});
            } else {
                logical(found->precedence);
            }
        }
        --m_depth;
    }

    /// Parses the right side of a logical operator. "a && b" means "a ? b <> 0 : 0".
    /// "a || b" means "a ? 1 : b <> 0".
    void logical(int precedence) {
        // The left side's value is already on the stack, and this jump removes it. Each path then
        // pushes exactly one value.
        const std::size_t toElse = jump(Step::JumpIfZero);
        // Adds the right side's steps at the point where it is called, and reduces their value to
        // 0 or 1: "5 && 3" is 1.
        const auto right = [&] {
            operation(precedence + 1);
            add({.kind = Step::Apply, .unary = [](Number value) { return Number(truth(isTrue(value))); }});
        };
        precedence == logicalAnd ? right() : push(1);
        const std::size_t toEnd = jump(Step::Jump);
        land(toElse);
        precedence == logicalAnd ? push(0) : right();
        land(toEnd);
    }

    // A sign is recognized only here, where an operand must begin. That keeps it apart from the
    // operator in `operation()`, as in "5 - -3".
    void operand() {
        if (take("(")) {
            expression();
            expect(")");
        } else if (take("-")) {
            operation(unary);
            add({.kind = Step::Apply, .unary = negative});
        } else if (take("~")) {
            operation(unary);
            add({.kind = Step::Apply, .unary = [](Number value) { return Number(~truncated(value)); }});
        } else if (take("+")) {
            operation(unary);
        } else if (next().empty()) {
            fail();
        } else if (std::isdigit(std::uint8_t(m_rest[0])) || m_rest[0] == '.') {
            number();
        } else {
            name();
        }
    }

    void number() {
        const char* const end = m_rest.data() + m_rest.size();
        std::from_chars_result result;
        if (take("0x") || take("0X")) {
            // Read as unsigned, so that all 64 bits can be used: 0xFFFFFFFFFFFFFFFF becomes -1.
            std::uint64_t value = 0;
            result = std::from_chars(m_rest.data(), end, value, 16);
            push(std::int64_t(value));
        } else {
            std::int64_t whole = 0;
            result = std::from_chars(m_rest.data(), end, whole);
            double real = 0;
            const std::from_chars_result asReal = std::from_chars(m_rest.data(), end, real);
            // The text is read both as an integer and as a real number, and the longer match wins:
            // "12" is an integer, while "1.5" and "1e3" are real. An integer that doesn't fit into
            // 64 bits becomes real too.
            if (result.ec != std::errc() || asReal.ptr > result.ptr) {
                result = asReal;
                add({.kind = Step::Push, .number = real});
            } else {
                push(whole);
            }
        }
        if (result.ec != std::errc())
            fail();
        m_rest.remove_prefix(std::size_t(result.ptr - m_rest.data()));
    }

    void name() {
        // Dots belong to the name, so "X.Max" is a single variable.
        const auto end = std::find_if_not(m_rest.begin(), m_rest.end(), [](char c) {
            return std::isalnum(std::uint8_t(c)) || c == '_' || c == '.';
        });
        const std::string_view name = m_rest.substr(0, std::size_t(end - m_rest.begin()));
        // Also catches characters that can't begin an operand, such as a stray ")".
        if (name.empty())
            fail();
        m_rest.remove_prefix(name.size());
        if (take("(")) {
            call(name);
            return;
        }
        std::vector<std::string>& names = m_formula.m_names;
        const auto known = std::find(names.begin(), names.end(), name);
        // For a new name, this index is the current size of the list, which is where the name is
        // added next. `emplace_back` must come last because it invalidates `known`.
        add({.kind = Step::PushName, .index = std::size_t(known - names.begin())});
        if (known == names.end())
            names.emplace_back(name);
    }

    void call(std::string_view name) {
        const auto function = std::find_if(std::begin(functions), std::end(functions), [name](auto& each) {
            return std::equal(name.begin(), name.end(), each.name.begin(), each.name.end(),
                              [](char a, char b) { return std::toupper(std::uint8_t(a)) == b; });
        });
        if (function == std::end(functions))
            fail();
        expression();
        if (function->name == "ROUND" && take(",")) {
            expression();
            add({.kind = Step::Combine, .binary = roundedTo});
        } else {
            add({.kind = Step::Apply, .unary = function->apply});
        }
        expect(")");
    }

    Formula& m_formula;
    const std::string_view m_text;
    std::string_view m_rest;
    int m_depth = 0;
};

Formula::Formula(std::string_view text) {
    FormulaParser(*this, text);
}

Number Formula::evaluate(Arithmetic arithmetic, const Names& names) const {
    // Remembers values for this evaluation only, so the next one asks for them again.
    std::vector<std::optional<Number>> known(m_names.size());
    const auto valueOf = [&](std::size_t index) {
        if (!known[index])
            known[index] = names(m_names[index]);
        // The constants are used only if `names` doesn't know the name, so a variable called "E"
        // takes priority.
        if (!known[index] && m_names[index] == "PI")
            known[index] = std::numbers::pi;
        if (!known[index] && m_names[index] == "E")
            known[index] = std::numbers::e;
        if (!known[index])
            throw LogicalErrorException("A formula of the camera's description uses \"" + m_names[index] +
                                        "\", which isn't explained.");
        return *known[index];
    };

    std::vector<Number> stack;
    const auto pop = [&stack] {
        const Number top = stack.back();
        stack.pop_back();
        return top;
    };
    // In real arithmetic, every value is converted before it is used, so 7 / 2 is 3.5. In whole
    // arithmetic it is 3, but real intermediate results keep their decimal places.
    const auto push = [&](Number value) {
        stack.push_back(arithmetic == Real ? Number(value.real()) : value);
    };
    for (std::size_t i = 0; i < m_steps.size(); ++i) {
        const Step& step = m_steps[i];
        switch (step.kind) {
        case Step::Push:
            push(step.number);
            break;
        case Step::PushName:
            push(valueOf(step.index));
            break;
        case Step::Apply:
            push(step.unary(pop()));
            break;
        case Step::Combine: {
            // The right operand was pushed last, so it comes off first. Swapping them would turn 5
            // - 3 into 3 - 5.
            const Number right = pop();
            push(step.binary(pop(), right));
            break;
        }
        case Step::JumpIfZero:
            if (isTrue(pop()))
                break;
            [[fallthrough]];
        case Step::Jump:
            // The loop adds 1 again. A target behind the last step ends the loop.
            i = step.index - 1;
            break;
        }
    }
    const Number result = pop();
    // Catches infinity and NaN, for example from LN(0) or SQRT(-1), before they are truncated to
    // an integer.
    if (!std::isfinite(result.real()))
        throw NoResult("A formula of the camera's description has no result.");
    return arithmetic == Real ? result : Number(truncated(result));
}

} // namespace GenApi
