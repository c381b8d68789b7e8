#include "supplementary/devicedrivers/genapi/enumeration_entries.h"

namespace GenApi {

EnumerationEntries listEntries(const IEnumeration& enumeration, const QVector<std::int64_t>& supported) {
    EnumerationEntries entries;
    for (INode* child : enumeration.GetEntries()) {
        const CEnumEntryPtr entry(child);
        const EAccessMode mode = child->GetAccessMode();
        if (!entry || mode == NI || mode == NA)
            continue;
        // Also where all are supported: whoever gets the entries may count on their values.
        const std::int64_t value = entry->GetValue();
        QString text = QString::fromStdString(child->GetDisplayName());
        if (!supported.isEmpty() && !supported.contains(value))
            text += " [NOT SUPPORTED]";
        entries.append({text, QString::fromStdString(entry->GetSymbolic())});
    }
    return entries;
}

} // namespace GenApi
