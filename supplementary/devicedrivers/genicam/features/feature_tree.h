#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QElapsedTimer>
#include <QTreeWidget>

/// Shows the features in a category. When the user types text, the next feature whose display name or name
/// begins with this text is selected, even if its category is collapsed.
class FeatureTree : public QTreeWidget {
    Q_OBJECT

public:
    explicit FeatureTree(GenApi::INode& root);

    /// Returns null if there is no feature with this name.
    QTreeWidgetItem* find(const QString& feature) const;
    /// Selects `item` and expands the categories that contain it.
    void open(QTreeWidgetItem* item);
    static QString featureOf(const QTreeWidgetItem& item) { return item.data(0, Qt::UserRole).toString(); }

    void keyboardSearch(const QString& typed) override;

private:
    void resizeColumns();

    QString m_typed;
    QElapsedTimer m_sinceTyped;
};
