#pragma once

#include "supplementary/devicedrivers/genapi/node_map/formula.h"
#include "supplementary/devicedrivers/genapi/node_map/node.h"

#include <map>

namespace GenApi {

/// A node whose value is calculated from other nodes.
class FormulaNode : public Node {
public:
    using Node::Node;

    Number value() const override { return evaluate(Element::Formula); }

protected:
    EAccessMode sourceAccess(Locks locks) const override;
    /// Returns the result of `formula`, in which the variable `name` has the given `value`.
    Number evaluate(Element formula, const std::string& name = {}, Number value = 0.) const;

private:
    Number evaluate(const Property& formula, const std::string& name, Number value) const;
    std::optional<Number> valueOf(const std::string& name) const;

    mutable std::map<const Property*, Formula> m_formulas; ///< parsed when first needed
};

/// Converts the value of another node, for example into a different unit, for reading and writing.
class ConverterNode : public FormulaNode {
public:
    using FormulaNode::FormulaNode;

    Number value() const override;
    void assign(Number value) override;
    Number minimum() const override { return std::min(fromLimit(false), fromLimit(true)); }
    Number maximum() const override { return std::max(fromLimit(false), fromLimit(true)); }

protected:
    EAccessMode sourceAccess(Locks locks) const override;

private:
    NodeFamily::Visit sourceNode() const { return node(textOf(Element::pValue)); }
    /// Returns the converted minimum or maximum of the other node.
    Number fromLimit(bool isMaximum) const;
};

} // namespace GenApi
