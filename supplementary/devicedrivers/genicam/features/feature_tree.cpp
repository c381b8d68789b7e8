#include "supplementary/devicedrivers/genicam/features/feature_tree.h"

#include "common/common_qt/qt_helper.h"

#include <QApplication>
#include <QTreeWidgetItemIterator>

#include <algorithm>
#include <vector>

using namespace GenApi;

namespace {

QTreeWidgetItem* makeItem(const INode& node, std::vector<const INode*>& path) {
    const QString description = QString::fromStdString(node.GetDescription());
    const QString toolTip = QString::fromStdString(node.GetToolTip());
    auto* item = new QTreeWidgetItem({QString::fromStdString(node.GetDisplayName()), description});
    for (const int column : {0, 1})
        item->setToolTip(column, CommonQt::plainToolTip(toolTip.isEmpty() ? description : toolTip));
    item->setData(0, Qt::UserRole, QString::fromStdString(node.GetName()));
    if (node.GetPrincipalInterfaceType() != intfICategory)
        return item;
    path.push_back(&node);
    for (const INode* child : node.GetChildren())
        // Don't add a category inside itself, because the description may contain such cycles.
        if (child->GetVisibility() != Invisible && std::find(path.begin(), path.end(), child) == path.end())
            item->addChild(makeItem(*child, path));
    path.pop_back();
    return item;
}

} // namespace

FeatureTree::FeatureTree(INode& root) {
    setColumnCount(2);
    setHeaderLabels({"Property", "Description"});
    setUniformRowHeights(true);
    std::vector<const INode*> path;
    auto* top = makeItem(root, path);
    addTopLevelItem(top);
    // Items can be sorted only after they have been added to the tree.
    sortItems(0, Qt::AscendingOrder);
    top->setExpanded(true);
    resizeColumnToContents(0);
    connect(this, &QTreeWidget::itemExpanded, this, &FeatureTree::resizeColumns);
    connect(this, &QTreeWidget::itemCollapsed, this, &FeatureTree::resizeColumns);
}

void FeatureTree::resizeColumns() {
    resizeColumnToContents(0);
    resizeColumnToContents(1);
}

QTreeWidgetItem* FeatureTree::find(const QString& feature) const {
    for (QTreeWidgetItemIterator item(const_cast<FeatureTree*>(this)); *item; ++item)
        if (featureOf(**item) == feature)
            return *item;
    return nullptr;
}

void FeatureTree::open(QTreeWidgetItem* item) {
    for (QTreeWidgetItem* category = item->parent(); category; category = category->parent())
        category->setExpanded(true);
    setCurrentItem(item);
    scrollToItem(item);
}

void FeatureTree::keyboardSearch(const QString& typed) {
    const bool isContinued =
        m_sinceTyped.isValid() && m_sinceTyped.elapsed() <= QApplication::keyboardInputInterval();
    m_typed = isContinued ? m_typed + typed : typed;
    m_sinceTyped.start();
    const auto fits = [this](const QTreeWidgetItem& item) {
        return item.text(0).startsWith(m_typed, Qt::CaseInsensitive) ||
               featureOf(item).startsWith(m_typed, Qt::CaseInsensitive);
    };
    QTreeWidgetItem* const current = currentItem();
    if (isContinued && current && fits(*current))
        return;
    // Search from the current item to the end, and then from the beginning.
    QTreeWidgetItem* before = nullptr;
    bool isAfterCurrent = !current;
    for (QTreeWidgetItemIterator item(this); *item; ++item) {
        if (fits(**item)) {
            if (isAfterCurrent) {
                open(*item);
                return;
            }
            if (!before)
                before = *item;
        }
        isAfterCurrent = isAfterCurrent || *item == current;
    }
    if (before)
        open(before);
}
