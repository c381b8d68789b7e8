/*
 * Calculates a node's value by running its formula and finding each variable in the node's
 * description: as the given value, another expression, a constant or another node. A converter
 * applies one formula to the other node's value when reading, and a second one before it passes a
 * value on when writing. Its limits are the other node's limits, converted in the same way.
 */
#include "supplementary/devicedrivers/genapi/node_map/formula_node.h"

#include <algorithm>

namespace GenApi {

EAccessMode FormulaNode::sourceAccess(Locks) const {
    const std::vector<Property>& properties = description().properties;
    // One unreadable variable makes the whole result unavailable. Locks don't matter, since a
    // formula only reads.
    const bool isKnown = std::all_of(properties.begin(), properties.end(), [this](const Property& each) {
        return each.element != Element::pVariable || node(each.text)->isReadable();
    });
    return isKnown ? RO : NA;
}

Number FormulaNode::evaluate(Element formula, const std::string& name, Number value) const {
    if (const Property* const property = find(formula))
        return evaluate(*property, name, value);
    throw GenICam_3_1::LogicalErrorException(sentence("has no formula."));
}

Number FormulaNode::evaluate(const Property& property, const std::string& name, Number value) const {
    // The key is the property's address, so the properties must stay in place. Nested expressions
    // can add formulas during the evaluation, but a `std::map` keeps this reference valid.
    const Formula& formula = m_formulas.try_emplace(&property, property.text).first->second;
    const NodeFamily::Visit visit(const_cast<FormulaNode&>(*this), formula.size());
    return formula.evaluate(isWhole() ? Formula::Whole : Formula::Real,
                            [&](const std::string& variable) -> std::optional<Number> {
                                if (variable == name)
                                    return value;
                                for (const Property& each : description().properties)
                                    if (each.element == Element::Expression && each.attribute == variable)
                                        return evaluate(each, name, value);
                                // Expressions are evaluated with the same `name` and `value`, so
                                // they can use "FROM" and "TO" too.
                                return valueOf(variable);
                            });
}

std::optional<Number> FormulaNode::valueOf(const std::string& name) const {
    const std::vector<Property>& properties = description().properties;
    const auto named = [&](Element element, const std::string& name) {
        return std::find_if(properties.begin(), properties.end(), [&](const Property& each) {
            return each.element == element && each.attribute == name;
        });
    };
    if (const auto constant = named(Element::Constant, name); constant != properties.end())
        return parsed(constant->text);

    // "X.Max" is the maximum of the variable X. The description can list the variable as "X" or as "X.Max".
    const std::size_t dot = name.find('.');
    auto variable = named(Element::pVariable, name);
    if (variable == properties.end())
        variable = named(Element::pVariable, name.substr(0, dot));
    // Returning nothing lets `Formula` try its own constants, such as PI.
    if (variable == properties.end())
        return {};
    const NodeFamily::Visit other = node(variable->text);
    return dot == std::string::npos ? other->value() : other->aspect(name.substr(dot + 1));
}

EAccessMode ConverterNode::sourceAccess(Locks locks) const {
    // The variables must be readable even for writing, because `FormulaTo` can use them.
    return FormulaNode::sourceAccess(locks) == RO ? sourceNode()->access(locks) : NA;
}

Number ConverterNode::value() const {
    return evaluate(Element::FormulaFrom, "TO", sourceNode()->value());
}

void ConverterNode::assign(Number value) {
    sourceNode()->assign(evaluate(Element::FormulaTo, "FROM", value));
}

Number ConverterNode::fromLimit(bool isMaximum) const {
    const Number natural = isMaximum ? Node::maximum() : Node::minimum();
    // The extremes can lie between the limits in this case, so converting the limits wouldn't find
    // them.
    if (textOf(Element::Slope) == "Varying")
        return natural;
    const Number limit = isMaximum ? sourceNode()->maximum() : sourceNode()->minimum();
    // An integer limit at the end of the 64-bit range means "unlimited". Converting it could wrap
    // around: the largest integer times 2 is -2.
    if (isWhole() && !(limit < Node::maximum() && Node::minimum() < limit))
        return natural;
    try {
        return evaluate(Element::FormulaFrom, "TO", limit);
    } catch (const NoResult&) {
        // The result is unlimited if the formula divides by zero at this limit, such as "1000000 / TO" if TO
        // can be 0.
        return limit < Number(std::int64_t(0)) ? Node::minimum() : Node::maximum();
    }
}

} // namespace GenApi
