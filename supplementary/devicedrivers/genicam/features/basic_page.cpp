#include "supplementary/devicedrivers/genicam/features/basic_page.h"

#include "common/common_qt/qt_helper.h"
#include "common/common_qt/wheel_filter.h"
#include "supplementary/devicedrivers/genapi/editors/genapi_controls.h"

#include <QApplication>
#include <QComboBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

#include <algorithm>
#include <chrono>
#include <map>
#include <string>

using namespace GenApi;

struct BasicPage::Feature {
    Group group;
    const char* label;
    const char* name;
    EInterfaceType kind;
    /// Passed to `GenApiWidget::setDeferredApply`. If true, an enumeration is disabled while the camera is
    /// live.
    bool isDeferred = false;
    enum Source { Any, Genicam, Pylon } source = Any;
};

namespace {

/// Returns true if the camera has this feature. Returns false if the camera reports an error or doesn't
/// respond, because it may be disconnected at any time.
bool exists(const INode& node) {
    try {
        return node.GetAccessMode() != NI;
    } catch (const std::exception&) {
        return false;
    }
}

const char* const red = "QLabel { color: red }";

/// Creates a text with space for two lines, for example next to a button.
QLabel* makeHint(const QString& text) {
    auto* label = CommonQt::plainLabel(text);
    label->setWordWrap(true);
    label->setMinimumHeight(2 * label->fontMetrics().lineSpacing());
    return label;
}

} // namespace

BasicPage::BasicPage(const FeaturePageContext& context)
    : m_context(context),
      m_problem(makeHint({})),
      m_apply(new QPushButton("Apply")),
      m_applyHint(makeHint("Click Apply to save format and resolution changes ")) {
    auto* refresh = new QPushButton("Refresh");
    refresh->setToolTip("Refresh the values of the controls");
    refresh->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(refresh, &QPushButton::clicked, this, &BasicPage::refreshRequested, Qt::QueuedConnection);
    m_problem->setStyleSheet(red);
    m_problem->hide();

    auto* column = new QVBoxLayout(this);
    auto* row = new QHBoxLayout;
    row->addWidget(refresh);
    row->addWidget(makeHint("Hide the camera window to change disabled settings"), 1);
    column->addLayout(row);
    column->addWidget(m_problem);

    m_refreshing.setInterval(0);
    connect(&m_refreshing, &QTimer::timeout, this, &BasicPage::refreshNext);
    addGroups();
    addEditors();
    column->addStretch();
}

void BasicPage::addGroups() {
    m_apply->setToolTip("Apply format and resolution changes");
    m_apply->setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
    connect(m_apply, &QPushButton::clicked, this, &BasicPage::apply, Qt::QueuedConnection);
    m_applyHint->setStyleSheet(red);

    const char* const titles[] = {"Format and Resolution", "Display and Acquisition", "User Set",
                                  "Bandwidth"};
    for (int group = 0; group < groupCount; ++group) {
        auto* box = new QGroupBox(titles[group]);
        box->setEnabled(!m_context.isReadOnly);
        m_groups[group] = new QFormLayout(box);
        // In the left pane, some names are so long that there is no space next to them.
        const bool hasLongNames = group == UserSet || group == Bandwidth;
        m_groups[group]->setRowWrapPolicy(hasLongNames ? QFormLayout::WrapAllRows
                                                       : QFormLayout::DontWrapRows);
        m_groups[group]->setFieldGrowthPolicy(QFormLayout::AllNonFixedFieldsGrow);
        layout()->addWidget(box);
    }
    auto* row = new QHBoxLayout;
    row->addWidget(m_apply);
    row->addWidget(m_applyHint, 1);
    m_groups[Format]->addRow(row);
    updateApply();
}

void BasicPage::addEditors() {
    static const Feature features[] = {
        {Format, "Pixel Format", "PixelFormat", intfIEnumeration, true},
        {Format, "Width", "Width", intfIInteger, true},
        {Format, "Height", "Height", intfIInteger, true},
        {Format, "Binning Horizontal", "BinningHorizontal", intfIInteger, true, Feature::Genicam},
        {Format, "Binning Vertical", "BinningVertical", intfIInteger, true, Feature::Genicam},
        {Format, "Digitization Taps", "SensorDigitizationTaps", intfIEnumeration, true},

        {Display, "Test Pattern", "TestPattern", intfIEnumeration},
        {Display, "Auto Exposure", "ExposureAuto", intfIEnumeration},
        {Display, "Exposure Mode", "ExposureMode", intfIEnumeration},
        {Display, "Exposure Time", "ExposureTime", intfIFloat},
        {Display, "Exposure Time", "ExposureTime", intfIInteger, false, Feature::Genicam},
        {Display, "Exposure Time", "ExposureTimeAbs", intfIFloat},
        {Display, "Exposure Time", "ExposureTimeRaw", intfIInteger},
        {Display, "Acquisition Mode", "AcquisitionMode", intfIEnumeration, true},
        {Display, "Gain", "GainRaw", intfIInteger},
        {Display, "Select Gain", "GainSelector", intfIEnumeration},

        {UserSet, "Power Up User Set", "UserSetDefaultSelector", intfIEnumeration, true},
        {UserSet, "Power Up User Set", "UserSetDefault", intfIEnumeration, true},
        {UserSet, "User Set To Load/Save", "UserSetSelector", intfIEnumeration, true},
        {UserSet, "Load", "UserSetLoad", intfICommand, true},
        {UserSet, "Save", "UserSetSave", intfICommand, true},

        {Bandwidth, "Device Link Throughput Limit Mode", "DeviceLinkThroughputLimitMode", intfIEnumeration,
         false, Feature::Genicam},
        {Bandwidth, "Device Link Throughput Limit", "DeviceLinkThroughputLimit", intfIInteger, false,
         Feature::Genicam},
        {Bandwidth, "Device Link Through Put Limit Mode", "DeviceLinkThroughputLimitMode", intfIEnumeration,
         false, Feature::Pylon},
        {Bandwidth, "Device Link Through Put Limit", "DeviceLinkThroughputLimit", intfIInteger, false,
         Feature::Pylon},
    };
    const bool isPylon = m_context.manager.isPylon();
    std::map<std::string, GenApiWidget*> made;
    GenApiWidget* exposure = nullptr;
    // As an integer, "ExposureTime" is imprecise. Most cameras with this feature also have one of the others.
    bool isCoarse = true;
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::seconds timeout{10};
    const auto begin = Clock::now();
    for (const Feature& feature : features) {
        const std::string name = feature.name;
        const bool isExposure = name.starts_with("ExposureTime");
        const bool isElsewhere = feature.source == (isPylon ? Feature::Genicam : Feature::Pylon);
        const bool isCovered = isElsewhere || (isExposure && exposure && !isCoarse) ||
                               (name == "UserSetDefault" && made.contains("UserSetDefaultSelector")) ||
                               (name == "GainSelector" && !made.contains("GainRaw"));
        INode* const node =
            m_context.camera->nodeMap() ? m_context.camera->nodeMap()->GetNode(name) : nullptr;
        if (isCovered || !node || node->GetPrincipalInterfaceType() != feature.kind)
            continue;
        // Stop after `timeout`, because the main thread is waiting for the camera.
        if (Clock::now() - begin > timeout) {
            showProblem("The camera answers slowly. What is missing here is on the page \"Advanced\".");
            break;
        }
        GenApiWidget* const editor = addEditor(feature, *node);
        if (editor && !editor->hasCameraResponded())
            break;
        if (!editor)
            continue;
        made[name] = editor;
        if (isExposure) {
            exposure = editor;
            isCoarse = name == "ExposureTime" && feature.kind == intfIInteger;
        }
    }
    const auto link = [&](const char* name, GenApiWidget* dependent) {
        if (const auto found = made.find(name); found != made.end())
            found->second->setDependentWidget(dependent);
    };
    link("ExposureAuto", exposure);
    link("ExposureMode", exposure);
    link("GainSelector", made["GainRaw"]);
    // The settings of a pylon camera can't store a startup user set.
    const auto* selector = qobject_cast<GenApiEnumerationControl*>(made["UserSetSelector"]);
    if (selector && !isPylon)
        addStartupUserSets(*selector);
    for (const Group group : {UserSet, Bandwidth})
        m_groups[group]->parentWidget()->setHidden(m_groups[group]->rowCount() == 0);
}

BasicPage::~BasicPage() {
    // Delete the editors while this object still exists, because they may emit signals when an entry ends.
    qDeleteAll(m_editors);
}

/// Adds an editor for a feature. Returns null if the camera doesn't have this feature or can't read its
/// value. If the camera doesn't respond, returns an editor that isn't shown.
GenApiWidget* BasicPage::addEditor(const Feature& feature, INode& node) {
    QFormLayout& form = *m_groups[feature.group];
    std::unique_ptr<GenApiWidget> made =
        makeFeatureEditor(m_context, &node, feature.label, form.parentWidget());
    if (made->isValid() ? !exists(node) : made->hasCameraResponded())
        return nullptr;
    GenApiWidget* const editor = made.release();
    m_editors.append(editor);
    if (!editor->isValid()) {
        showProblem(editor->problem());
        return editor;
    }
    if (editor->hasSeparateLabel())
        form.addRow(editor->label(), editor->editorWidget());
    else
        form.addRow(editor->editorWidget());
    editor->setDeferredApply(feature.isDeferred);
    connect(editor, &GenApiWidget::error, this, &BasicPage::showProblem);
    connect(editor, &GenApiWidget::written, this, &BasicPage::onWritten);
    if (feature.group == Format) {
        editor->setReportRefreshChanges(true);
        m_formatEditors.append(editor);
        connect(editor, &GenApiWidget::valueChanged, this, &BasicPage::onFormatEdited);
    } else {
        connect(editor, &GenApiWidget::valueChanged, this, [](GenApiWidget* edited) {
            QApplication::setOverrideCursor(Qt::WaitCursor);
            edited->apply();
            QApplication::restoreOverrideCursor();
        });
    }
    return editor;
}

void BasicPage::addStartupUserSets(const GenApiEnumerationControl& selector) {
    m_startupUserSet = new QComboBox;
    m_startupUserSet->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Preferred);
    m_startupUserSet->setMinimumWidth(selector.editorWidget()->minimumWidth());
    CommonQt::WheelFilter::install(m_startupUserSet);
    m_startupUserSet->addItem("Do not load on application startup", -1);
    for (const auto& [text, symbolic] : selector.entries())
        m_startupUserSet->addItem(text, qlonglong(selector.entryValue(symbolic)));
    m_startupUserSet->setCurrentIndex(
        std::max(0, m_startupUserSet->findData(qlonglong(m_context.manager.startupUserSet()))));
    m_startupUserSet->setEnabled(!m_context.isLive);
    m_groups[UserSet]->insertRow(0, "User Set Startup Selector", m_startupUserSet);
    connect(m_startupUserSet, qOverload<int>(&QComboBox::currentIndexChanged), this, [this] {
        m_context.manager.setStartupUserSet(m_startupUserSet->currentData().toLongLong());
        emit startupUserSetChanged();
    });
}

// Reading

void BasicPage::refresh() {
    m_nextToRefresh = 0;
    m_refreshing.start();
}

void BasicPage::refreshNext() {
    if (m_nextToRefresh < m_editors.size()) {
        GenApiWidget* const editor = m_editors[m_nextToRefresh++];
        // An invalid editor isn't on the page. It only exists if the camera didn't respond when the page was
        // created.
        if (editor->isValid())
            editor->refresh(m_context.isLive);
        if (editor->hasCameraResponded())
            return;
    }
    m_refreshing.stop();
}

void BasicPage::onCameraLiveChanged() {
    for (GenApiWidget* editor : m_editors)
        if (editor->isValid())
            editor->setCameraLive(m_context.isLive);
    if (m_startupUserSet)
        m_startupUserSet->setEnabled(!m_context.isLive);
    if (m_context.isLive && m_isFormatPending) {
        m_isFormatPending = false;
        m_context.manager.logToHost(CameraServices::Warning, "Settings have not been saved.",
                                    "Device has begun streaming without applying modified settings.");
    }
    updateApply();
    refresh();
}

// Writing

void BasicPage::onFormatEdited(GenApiWidget* editor) {
    m_isFormatPending = isFormatPending();
    updateApply();
    if (qobject_cast<GenApiEnumerationControl*>(editor))
        apply();
}

bool BasicPage::isFormatPending() {
    for (GenApiWidget* editor : m_formatEditors)
        // If the camera doesn't respond, `apply` reports that.
        if ((editor->isWritable() && editor->isChangePending()) || !editor->hasCameraResponded())
            return true;
    return false;
}

void BasicPage::apply() {
    if (!m_isFormatPending)
        return;
    m_isFormatPending = m_isFormatWritten = false;
    m_problem->hide();
    for (GenApiWidget* editor : m_formatEditors) {
        if (editor->isWritable() && editor->isChangePending())
            editor->apply();
        else if (!editor->hasCameraResponded())
            showProblem(editor->problem());
        if (!editor->hasCameraResponded())
            break;
    }
    updateApply();
    if (!m_isFormatWritten)
        return;
    // The limits of these features depend on each other.
    refresh();
    emit formatApplied();
}

void BasicPage::onWritten(GenApiWidget* editor) {
    if (m_formatEditors.contains(editor)) {
        m_isFormatWritten = true;
        return;
    }
    m_problem->hide();
    if (!changesUserSet(editor->featureName()))
        return;
    m_isFormatPending = false;
    updateApply();
    m_context.camera->nodeMap()->InvalidateNodes();
    refresh();
    emit userSetChanged();
}

void BasicPage::updateApply() {
    const bool isOffered = m_isFormatPending && !m_context.isLive && !m_context.camera->isReadOnly();
    m_apply->setEnabled(isOffered);
    m_applyHint->setVisible(isOffered);
}

void BasicPage::showProblem(const QString& text) {
    m_problem->setText(text);
    m_problem->setMinimumHeight(m_problem->heightForWidth(contentsRect().width()));
    m_problem->show();
    m_context.manager.logToHost(CameraServices::Warning, "Camera settings", text);
}
