/*
 * Lets the user sort cameras into two lists with buttons or double clicks. The list that holds an
 * item is the only record of the choice: an item is in exactly one list, and its camera key
 * travels with it as item data. `members` collects the keys from the member list when it is
 * called, so there is no separate set to keep in step.
 */
#include "application/shell/group_members_page.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/widgets/info_tip.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>

namespace Ostrel {

namespace {

void moveItems(const QList<QListWidgetItem*>& items, QListWidget* to) {
    for (QListWidgetItem* item : items) {
        QListWidget* from = item->listWidget();
        // An item must be taken out of its list before another list can own it. The row is looked
        // up anew for each item, because each removal shifts the rows behind it: once row 1 is
        // taken, the item from row 2 is at row 1.
        to->addItem(from->takeItem(from->row(item)));
    }
}

} // namespace

GroupMembersPage::GroupMembersPage(const std::set<CameraKey>& members)
    : m_others(new QListWidget), m_members(new QListWidget) {
    setTitle("Cameras in Group");
    setSubTitle("Please choose the cameras that should be added to the new camera group");
    // A key in `members` that matches none of these cameras gets no item, so it is missing from
    // the result of `members()`.
    for (const auto& [key, camera] : theApplication->cameraManager()->cameras(false)) {
        auto* item = new QListWidgetItem(camera->name(), members.contains(key) ? m_members : m_others);
        item->setData(Qt::UserRole, qulonglong(key));
    }

    auto* lists = new QHBoxLayout;
    const auto addList = [&](const QString& label, QListWidget* list) {
        list->setSelectionMode(QAbstractItemView::ExtendedSelection);
        auto* column = new QVBoxLayout;
        column->addWidget(new QLabel(label));
        column->addWidget(list);
        lists->addLayout(column);
    };
    auto* buttons = new QVBoxLayout;
    const auto addButton = [&](const QString& text, QListWidget* from, QListWidget* to) {
        auto* button = new QPushButton(text);
        // `selectedItems` returns a list of its own, so the loop isn't disturbed when taking items
        // changes the selection.
        connect(button, &QPushButton::clicked, this, [from, to] { moveItems(from->selectedItems(), to); });
        connect(from, &QListWidget::itemDoubleClicked, this,
                [to](QListWidgetItem* item) { moveItems({item}, to); });
        buttons->addWidget(button);
    };
    addList("Cameras not in Group", m_others);
    buttons->addStretch();
    addButton(">>", m_others, m_members);
    addButton("<<", m_members, m_others);
    buttons->addStretch();
    lists->addLayout(buttons);
    addList("Cameras in Group", m_members);

    auto* layout = new QVBoxLayout(this);
    layout->addLayout(lists, 1);
    layout->addWidget(new InfoTip(
        "After the group is created, add and remove cameras to the group as follows:\n"
        "1. Add: Left-click on the camera in the Cameras list and use the first arrow button or double click "
        "to "
        "move it to the group.\n"
        "2. Remove: Left-click on the camera in the group and use the second arrow button or double click to "
        "move it to the Cameras list."));
}

std::set<CameraKey> GroupMembersPage::members() const {
    std::set<CameraKey> keys;
    for (int row = 0; row < m_members->count(); ++row)
        keys.insert(m_members->item(row)->data(Qt::UserRole).toULongLong());
    return keys;
}

} // namespace Ostrel
