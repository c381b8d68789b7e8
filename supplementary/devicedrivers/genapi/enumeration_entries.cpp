#include "supplementary/devicedrivers/genapi/enumeration_entries.h"

namespace GenApi {

EnumerationEntries listEntries(const IEnumeration& enumeration, const QVector<std::int64_t>& supported) {
    EnumerationEntries entries;
    for (INode* child : enumeration.GetEntries()) {
        const CEnumEntryPtr entry(child);
        const EAccessMode mode = child->GetAccessMode();
        if (!entry || mode == NI || mode == NA)
            continue;
        // Read the value even if all entries are supported. This throws if the value is invalid, so callers
        // can rely on the values of the returned entries.
        const std::int64_t value = entry->GetValue();
        QString text = QString::fromStdString(child->GetDisplayName());
        if (!supported.isEmpty() && !supported.contains(value))
            text += " [NOT SUPPORTED]";
        entries.append({text, QString::fromStdString(entry->GetSymbolic())});
    }
    return entries;
}

} // namespace GenApi
