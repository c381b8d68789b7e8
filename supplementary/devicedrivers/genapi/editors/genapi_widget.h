#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QPointer>
#include <QWidget>

#include <cstdint>
#include <functional>
#include <memory>

class GenicamCamera;

/// Options that all kinds of features have in common.
struct GenApiWidgetOptions {
    /// The camera to which the feature belongs. It is kept alive as long as the control. If this is null, the
    /// caller must keep the node alive.
    std::shared_ptr<GenicamCamera> camera = {};
    QString label = {};
    /// If true, the user can never edit the feature.
    bool isReadOnly = false;
    bool isEditableWhileLive = true;
};

/// Connects one feature of a camera to the control in which the user edits it. That control is
/// `editorWidget()`, which the caller adds to a form. The `GenApiWidget` itself is never visible. Deleting it
/// also deletes the control.
///
/// This class decides when the camera is read and written. The calling thread waits for the camera each time.
/// The feature is read when the `GenApiWidget` is created, after each write, and on request, for example in
/// `refresh`. A change is written as soon as the user finishes the entry. After `setDeferredApply(true)`,
/// changes are only reported until `apply` writes them. Numbers are then reported with each keystroke.
///
/// Each kind of feature has a derived class in genapi_controls.h, which is implemented in
/// genapi_<kind>_control.cpp.
class GenApiWidget : public QWidget {
    Q_OBJECT

public:
    ~GenApiWidget() override;

    QWidget* editorWidget() const { return m_editor; }
    QString label() const { return m_label; }
    std::string featureName() const { return m_node->GetName(); }
    /// Returns false if the feature couldn't be read when this object was created. There is nothing to show
    /// then.
    bool isValid() const { return m_isValid; }
    /// Returns false if the control shows the label itself.
    virtual bool hasSeparateLabel() const { return true; }
    /// Writes the value in the control to the camera.
    void apply();
    /// Calls `refresh` with the last known state of the camera.
    void refreshCurrent() { refresh(m_isLive); }
    /// Enables or disables the control and updates its value. Cached values aren't read from the camera
    /// again.
    void enableControl(bool enable);
    /// Reads the feature without updating the control.
    void readValues();
    /// Returns true if the control shows a different value than the camera has. Only integers and
    /// enumerations support this. All other features return false.
    virtual bool isChangePending() { return false; }
    /// Returns true if the feature can be written now. May read from the camera.
    bool isWritable();
    /// Returns true while the camera is executing a command. When it ends, `written` or `error` is emitted.
    virtual bool isCommandPending() const { return false; }

    /// Describes the error of the last access to the camera. Empty if the access succeeded.
    const QString& problem() const { return m_problem; }
    /// Returns false if the camera didn't respond to the last access. Other controls shouldn't access it
    /// then, because they would get no response either.
    bool hasCameraResponded() const { return m_hasCameraResponded; }
    /// Sets whether the camera is live. If the feature can't be edited while it is live, immediately disables
    /// the control, without reading from the camera first.
    void setCameraLive(bool isLive);

    void setDeferredApply(bool isDeferred);
    /// Refreshes `widget` whenever this feature has been written, because its value depends on this one.
    void setDependentWidget(GenApiWidget* widget) { m_dependent = widget; }
    /// If `isReporting` is true, `valueChanged` is also emitted when a refresh changes the integer in the
    /// control.
    void setReportRefreshChanges(bool isReporting) { m_isReportingRefresh = isReporting; }

public slots:
    /// Discards cached values, reads the feature from the camera again and shows it.
    void refresh(bool cameraLiveOrRecord);
    /// Called when the value in the control has changed. Writes it to the camera, or only emits
    /// `valueChanged` if writing is deferred or not possible.
    virtual void updateNode();

signals:
    /// The value in the control has changed, but hasn't been written to the camera.
    void valueChanged(GenApiWidget* widget);
    /// The camera has accepted a new value, or has finished a command.
    void written(GenApiWidget* widget);
    void error(QString text);
    /// Emitted once, at the end of `begin`.
    void ready();

protected:
    GenApiWidget(GenApi::INode* node, const GenApiWidgetOptions& options, QWidget* parent);
    /// Reads the feature for the first time and shows it in `editor`. Derived classes call this in their
    /// constructors, once their members exist, because it calls their virtual functions.
    void begin(QWidget* editor);

    // These functions differ for each kind of feature. The first three propagate exceptions from the camera.

    virtual void readFeature() = 0;
    virtual void writeFeature() = 0;
    /// Reads what is needed only once, when this object is created, such as the unit or the entries of an
    /// enumeration.
    virtual void readTexts() {}
    /// Updates the control with the values that `readFeature` has read. Called with the control's signals
    /// blocked.
    virtual void showFeature() = 0;
    /// Returns the integer in the control, for detecting whether a refresh has changed it.
    virtual std::int64_t shownNumber() const { return 0; }
    /// Returns false if there is nothing to write.
    virtual bool isEdited() const { return true; }
    virtual bool isEditable() const;
    /// Writes the value, then reads it again and shows it, because the camera may have changed it.
    virtual void write();
    virtual QString readingProblem() const { return m_label + ": " + m_problem; }
    virtual QString writingProblem() const { return m_label + ": " + m_problem; }
    /// Returns the error message for a feature that can't be written now, or an empty string if `apply`
    /// shouldn't report an error.
    virtual QString lockedProblem() const { return "Command cannot be sent to camera"; }

    /// Runs `action`. Returns false if it throws; `problem` then describes the error.
    bool attempt(const std::function<void()>& action);
    void showKnown();
    /// Returns true if the feature can be read now. May access the camera.
    bool isReadable() const { return GenApi::IsReadable(m_node); }
    GenicamCamera* camera() const { return m_camera.get(); }
    bool isLive() const { return m_isLive; }
    bool isDeferred() const { return m_isDeferred; }

private:
    bool checkAccess();
    void blockEditor(bool isBlocked);

    GenApi::INode* const m_node;
    const std::shared_ptr<GenicamCamera> m_camera;
    const QString m_label;
    const bool m_isReadOnly;
    const bool m_isEditableWhileLive;
    QPointer<QWidget> m_editor;
    QPointer<GenApiWidget> m_dependent;
    QString m_problem;
    bool m_isValid = false;
    bool m_hasCameraResponded = true;
    bool m_isWritable = false;
    bool m_isEnabled = true;
    bool m_isLive = false;
    bool m_isDeferred = false;
    bool m_isReportingRefresh = false;
};
