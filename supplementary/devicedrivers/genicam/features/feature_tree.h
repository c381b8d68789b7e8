#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QElapsedTimer>
#include <QTreeWidget>

/// The features below a category. Typing goes to the next one whose display name or name begins so,
/// also in closed categories.
class FeatureTree : public QTreeWidget {
    Q_OBJECT

public:
    explicit FeatureTree(GenApi::INode& root);

    /// Null: there is none of that name.
    QTreeWidgetItem* find(const QString& feature) const;
    /// Makes it the current one, and its categories show it.
    void open(QTreeWidgetItem* item);
    static QString featureOf(const QTreeWidgetItem& item) { return item.data(0, Qt::UserRole).toString(); }

    void keyboardSearch(const QString& typed) override;

private:
    void resizeColumns();

    QString m_typed;
    QElapsedTimer m_sinceTyped;
};
