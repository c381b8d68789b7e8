#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace GenApi {

/// The elements of a camera's description that the node map supports, with the same names as there. All other
/// elements are skipped.
enum class Element {
    Unknown,

    // Nodes
    Group,
    Category,
    Integer,
    IntReg,
    MaskedIntReg,
    StructReg,
    StructEntry,
    Float,
    FloatReg,
    String,
    StringReg,
    Register,
    Boolean,
    Command,
    Enumeration,
    EnumEntry,
    Converter,
    IntConverter,
    SwissKnife,
    IntSwissKnife,
    Port,

    // Their properties: a text or a number
    ToolTip,
    Description,
    DisplayName,
    Visibility,
    ImposedAccessMode,
    EventID,
    Value,
    ValueIndexed,
    ValueDefault,
    Min,
    Max,
    Inc,
    Unit,
    Representation,
    DisplayPrecision,
    Symbolic,
    OnValue,
    OffValue,
    CommandValue,
    Address,
    Length,
    AccessMode,
    Cachable,
    Sign,
    Endianess,
    LSB,
    MSB,
    Bit,
    Constant,
    Expression,
    Formula,
    FormulaTo,
    FormulaFrom,
    Slope,

    // The name of another node, on which this one's value or state depends
    pIsImplemented,
    pIsAvailable,
    pIsLocked,
    pValue,
    pValueCopy,
    pValueIndexed,
    pValueDefault,
    pIndex,
    pMin,
    pMax,
    pInc,
    pCommandValue,
    pAddress,
    pLength,
    pPort,
    pVariable,

    // The name of another node, for other purposes
    pFeature,
    pInvalidator,
    pSelected,
};

Element elementNamed(std::u16string_view name);

inline bool isNode(Element element) {
    return element >= Element::Group && element <= Element::Port;
}
inline bool isRegister(Element element) {
    return element == Element::IntReg || element == Element::MaskedIntReg || element == Element::StructReg ||
           element == Element::FloatReg || element == Element::StringReg || element == Element::Register;
}
inline bool isDependence(Element element) {
    return element >= Element::pIsImplemented && element <= Element::pVariable;
}

struct Property {
    Element element;
    std::string text;
    /// The attribute of this element: `Name`, `Index`, `Offset` or `pOffset`.
    std::string attribute;
};

struct NodeDescription {
    Element kind;
    std::string name;
    std::vector<Property> properties;
    /// The entries of an Enumeration or StructReg.
    std::vector<NodeDescription> entries;
};

} // namespace GenApi
