#pragma once

#include "supplementary/devicedrivers/genapi/nodes.h"

#include <QPointer>
#include <QWidget>

#include <cstdint>
#include <functional>
#include <memory>

class GenicamCamera;

/// What all editors are made with.
struct GenApiWidgetOptions {
    /// Keeps the node alive as long as the editor. Null: whoever made the editor does that.
    std::shared_ptr<GenicamCamera> camera = {};
    QString label = {};
    /// Never to be edited.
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
/// changes are only reported, with each keystroke, until `apply` writes them.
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
    /// False: the feature couldn't be read, so there is nothing to show.
    bool isValid() const { return m_isValid; }
    /// False: the editor bears its label.
    virtual bool hasSeparateLabel() const { return true; }
    /// Writes what the editor shows.
    void apply();
    /// As it was told last.
    void refreshCurrent() { refresh(m_isLive); }
    /// Shows the value again, without asking the camera for what is remembered of it.
    void enableControl(bool enable);
    /// Leaves the editor as it is.
    void readValues();
    /// The editor shows another value than the camera has.
    virtual bool isChangePending() { return false; }
    /// Now: asks the camera.
    bool isWritable();
    /// The camera is still at what it was told: `written` or `error` follows.
    virtual bool isCommandPending() const { return false; }

    /// What went wrong when the camera was asked last; empty: nothing.
    const QString& problem() const { return m_problem; }
    /// False: it didn't answer then, and others will ask it in vain, too.
    bool hasCameraResponded() const { return m_hasCameraResponded; }
    /// Off at once if it can't be edited then, before anything is read.
    void setCameraLive(bool isLive);

    void setDeferredApply(bool isDeferred);
    /// Shows other values once this one is written.
    void setDependentWidget(GenApiWidget* widget) { m_dependent = widget; }
    /// `valueChanged` then also tells that a refresh has put another integer into the editor.
    void setReportRefreshChanges(bool isReporting) { m_isReportingRefresh = isReporting; }

public slots:
    /// Reads the camera anew, not what is remembered of it.
    void refresh(bool cameraLiveOrRecord);
    /// The editor has changed.
    virtual void updateNode();

signals:
    /// An edit that wasn't written.
    void valueChanged(GenApiWidget* widget);
    /// The camera has taken a new value, or has done what it was told.
    void written(GenApiWidget* widget);
    void error(QString text);
    /// The last thing that the constructor does.
    void ready();

protected:
    GenApiWidget(GenApi::INode* node, const GenApiWidgetOptions& options, QWidget* parent);
    /// For the constructors of the kinds, at their end.
    void begin(QWidget* editor);

    // What the kinds differ in. The first three raise what the camera does.

    virtual void readFeature() = 0;
    virtual void writeFeature() = 0;
    /// What only the first reading brings.
    virtual void readTexts() {}
    /// Puts what was read into the editor, whose signals are blocked.
    virtual void showFeature() = 0;
    /// To notice when a refresh shows another one.
    virtual std::int64_t shownNumber() const { return 0; }
    /// False: there is nothing to write.
    virtual bool isEdited() const { return true; }
    virtual bool isEditable() const;
    /// Writes, and shows what the camera made of it.
    virtual void write();
    virtual QString readingProblem() const { return m_label + ": " + m_problem; }
    virtual QString writingProblem() const { return m_label + ": " + m_problem; }
    /// Empty: none.
    virtual QString lockedProblem() const { return "Command cannot be sent to camera"; }

    /// False: it went wrong, and `problem` tells how.
    bool attempt(const std::function<void()>& action);
    void showKnown();
    /// May ask the camera.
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
