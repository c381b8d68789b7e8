#pragma once

#include "application/engine/hosting/camera_services.h"

#include <QWizardPage>

#include <set>

class QListWidget;

namespace Ostrel {

/// The page of the new camera group wizard with two lists: the cameras in the group, and all others.
class GroupMembersPage : public QWizardPage {
    Q_OBJECT

public:
    explicit GroupMembersPage(const std::set<CameraKey>& members);

    std::set<CameraKey> members() const;

private:
    QListWidget* const m_others;
    QListWidget* const m_members;
};

} // namespace Ostrel
