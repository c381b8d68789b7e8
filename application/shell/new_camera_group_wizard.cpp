/*
 * Collects a name and a set of cameras on two wizard pages, and creates the group only after the
 * wizard is accepted. The camera manager proposes the name and also tells whether an entered one
 * is taken. exec() reads both pages after the dialog has closed, which works because m_wizard
 * keeps them alive.
 */
#include "application/shell/new_camera_group_wizard.h"

#include "application/engine/application.h"
#include "application/engine/cameras/camera_manager.h"
#include "application/engine/questions.h"
#include "application/shell/group_members_page.h"
#include "application/shell/name_page.h"
#include "application/shell/video_window.h"
#include "application/shell/wizard_window.h"

namespace Ostrel {

class NewCameraGroupWizard::Wizard : public WizardWindow {
public:
    explicit Wizard(const std::set<CameraKey>& members)
        : WizardWindow("New Camera Group Wizard"), m_members(new GroupMembersPage(members)) {
        const CameraManager* cameras = theApplication->cameraManager();
        // The two callbacks keep the plain manager pointer, so the manager must outlive the
        // wizard.
        m_name = new NamePage(
            {.title = "Camera Group Name",
             .subtitle = "Please enter a name for your camera group",
             .toolTip = "Camera group name",
             .isTaken = "A camera group with this name already exists! Please enter a different name"},
            [cameras] { return cameras->newCameraGroupName(); },
            [cameras](const QString& name) { return cameras->findCameraGroup(name).has_value(); });
        addPage(m_name);
        addPage(m_members);
    }

    QString name() const { return m_name->name(); }
    std::set<CameraKey> members() const { return m_members->members(); }

private:
    NamePage* m_name;
    GroupMembersPage* m_members;
};

// The selection is read once, at construction, not when exec() is called.
NewCameraGroupWizard::NewCameraGroupWizard(VideoWindow* window)
    : m_wizard(new Wizard(window->cameras()->selectedCameras())) {}

NewCameraGroupWizard::~NewCameraGroupWizard() = default;

bool NewCameraGroupWizard::exec() {
    if (m_wizard->exec() != QDialog::Accepted)
        return false;
    const std::set<CameraKey> members = m_wizard->members();
    // The wizard has already closed here, so an empty selection ends the attempt: the user has to
    // start again with a new wizard.
    if (members.empty()) {
        Questions::instance().warn("Warning",
                                   "Empty camera groups are not allowed. Please enter at least one camera.");
        return false;
    }
    const WaitCursor wait;
    theApplication->cameraManager()->addCameraGroup(m_wizard->name(), members);
    return true;
}

} // namespace Ostrel
