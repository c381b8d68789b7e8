/*
 * Flattens the XML description of a camera into a list of nodes in a single pass. `nodes` walks
 * through the groups and hands each node to `readNode`, which collects the properties with
 * `readProperties`. Registers of a StructReg and address formulas nested in a register become
 * nodes of their own. Errors are kept in the stream reader, which ends the loops, and `nodes`
 * finally turns them into an exception.
 */
#include "supplementary/devicedrivers/genapi/node_map/description.h"

#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genapi/node_map/unzip.h"

#include <QXmlStreamReader>

namespace GenApi {

namespace {

// The result points into `text`, so it must be used before the XML reader moves on.
std::u16string_view view(const QStringRef& text) {
    return {reinterpret_cast<const char16_t*>(text.unicode()), std::size_t(text.size())};
}

class Reader {
public:
    explicit Reader(const QByteArray& xml) : m_xml(xml) {}

    std::vector<NodeDescription> nodes() {
        m_xml.readNextStartElement();
        if (!m_xml.hasError() && m_xml.name() != QLatin1String("RegisterDescription"))
            m_xml.raiseError("it isn't one of a camera");
        // Stop reading after the last element, because some cameras append padding to their files.
        for (int groups = 0; !m_xml.hasError();) {
            const QXmlStreamReader::TokenType token = m_xml.readNext();
            // Other elements are consumed whole, so an end seen here closes a group or the root.
            // Inside one group, `groups` is 1; the group's end makes it 0 and the root's end -1.
            if (token == QXmlStreamReader::EndElement && --groups < 0)
                break;
            if (token != QXmlStreamReader::StartElement)
                continue;
            const Element element = elementNamed(view(m_xml.name()));
            if (element == Element::Group)
                ++groups;
            else if (isNode(element))
                readNode(element);
            else
                m_xml.skipCurrentElement();
        }
        if (m_xml.hasError())
            throw GenICam_3_1::LogicalErrorException(
                "The camera's description can't be used: " + m_xml.errorString().toStdString() + " (line " +
                std::to_string(m_xml.lineNumber()) + ").");
        return std::move(m_nodes);
    }

private:
    std::string attribute(const char* name) {
        return m_xml.attributes().value(QLatin1String(name)).trimmed().toUtf8().toStdString();
    }

    void readNode(Element kind) {
        NodeDescription node = readProperties(kind, attribute("Name"));
        if (kind != Element::StructReg) {
            m_nodes.push_back(std::move(node));
            return;
        }
        // Each entry becomes a separate register, with a copy of the properties that all entries have in
        // common.
        std::size_t common = 0;
        for (const Property& property : node.properties)
            common += sizeof property + property.text.size() + property.attribute.size();
        // Check before copying, because the size is a product: 1000 entries that share 2000 bytes
        // take 2,000,000 bytes. The sum covers all StructRegs of the file.
        m_copied += common * node.entries.size();
        if (m_copied > maxDescriptionSize) {
            m_xml.raiseError("a StructReg is too long");
            return;
        }
        for (NodeDescription& entry : node.entries) {
            entry.kind = Element::MaskedIntReg;
            // The entry's own properties stay in front of the common ones. The StructReg itself
            // doesn't become a node.
            entry.properties.insert(entry.properties.end(), node.properties.begin(), node.properties.end());
            m_nodes.push_back(std::move(entry));
        }
    }

    NodeDescription readProperties(Element kind, std::string name) {
        NodeDescription node{kind, std::move(name), {}, {}};
        // Each branch must consume its child element up to the end tag, since this loop stops at
        // the first end tag it meets.
        while (m_xml.readNextStartElement()) {
            const Element element = elementNamed(view(m_xml.name()));
            if ((element == Element::EnumEntry && kind == Element::Enumeration) ||
                (element == Element::StructEntry && kind == Element::StructReg)) {
                node.entries.push_back(readProperties(element, attribute("Name")));
            } else if (element == Element::IntSwissKnife && isRegister(kind)) {
                // The result of this formula is added to the register's address. Make the formula a separate
                // node, to which only this register refers.
                std::string formula = attribute("Name");
                // The list grows with each formula, so its size gives every unnamed one a
                // different name.
                if (formula.empty())
                    formula = "address " + std::to_string(m_nodes.size());
                m_nodes.push_back(readProperties(element, formula));
                node.properties.push_back({Element::pAddress, std::move(formula), {}});
            } else if (element == Element::Unknown || isNode(element)) {
                m_xml.skipCurrentElement();
            } else {
                node.properties.push_back(readProperty(element));
            }
        }
        return node;
    }

    Property readProperty(Element element) {
        // Take the attribute first, because `readElementText` moves the reader past it. Only the
        // first attribute is kept, without its name.
        std::string attribute;
        if (!m_xml.attributes().isEmpty())
            attribute = m_xml.attributes().first().value().trimmed().toUtf8().toStdString();
        const QString text = m_xml.readElementText(QXmlStreamReader::SkipChildElements);
        return {element, QStringRef(&text).trimmed().toUtf8().toStdString(), std::move(attribute)};
    }

    QXmlStreamReader m_xml;
    std::vector<NodeDescription> m_nodes;
    /// Number of bytes copied so far because the common properties of a StructReg are repeated for each
    /// entry.
    std::size_t m_copied = 0;
};

} // namespace

std::vector<NodeDescription> readDescription(const QByteArray& file) {
    return Reader(isZip(file) ? unzipDescription(file) : file).nodes();
}

} // namespace GenApi
