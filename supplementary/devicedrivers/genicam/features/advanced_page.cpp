#include "supplementary/devicedrivers/genicam/features/advanced_page.h"

#include "common/common_qt/qt_helper.h"
#include "supplementary/devicedrivers/genicam/features/feature_tree.h"

#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QVBoxLayout>

#include <utility>

using namespace GenApi;

AdvancedPage::AdvancedPage(const FeaturePageContext& context) : m_context(context) {
    new QVBoxLayout(this);
    setEnabled(!context.isReadOnly);
}

AdvancedPage::~AdvancedPage() = default;

void AdvancedPage::onShown() {
    NodeMap* const nodes = m_context.camera->nodeMap();
    if (m_tree)
        refresh();
    else if (INode* const root = nodes ? nodes->GetNode("Root") : nullptr)
        listFeatures(*root);
}

void AdvancedPage::listFeatures(INode& root) {
    auto* box = new QGroupBox("Selected Property");
    m_selected = new QFormLayout(box);
    m_selected->setRowWrapPolicy(QFormLayout::WrapLongRows);
    m_problem = CommonQt::plainLabel();
    m_problem->setWordWrap(true);
    m_problem->setStyleSheet("QLabel { color: red }");
    m_problem->hide();
    m_selected->addRow(m_problem);
    m_tree = new FeatureTree(root);
    layout()->addWidget(box);
    layout()->addWidget(m_tree);

    QTreeWidgetItem* const last = m_tree->find(m_context.manager.lastSelectedFeature());
    connect(m_tree, &QTreeWidget::currentItemChanged, this, [this](const QTreeWidgetItem* item) {
        if (item)
            choose(*item);
    });
    m_tree->open(last ? last : m_tree->topLevelItem(0));
}

void AdvancedPage::choose(const QTreeWidgetItem& item) {
    const QString name = FeatureTree::featureOf(item);
    INode* const node = m_context.camera->nodeMap()->GetNode(name.toStdString());
    if (!node)
        return;
    m_context.manager.setLastSelectedFeature(name);
    removeEditor();
    m_problem->hide();
    m_editor = makeFeatureEditor(m_context, node, QString::fromStdString(node->GetDisplayName()), nullptr);
    if (!m_editor) {
        if (node->GetPrincipalInterfaceType() != intfICategory)
            showProblem("This kind of feature can't be edited.");
        return;
    }
    if (!m_editor->isValid()) {
        showProblem(m_editor->problem());
        m_editor.reset();
        return;
    }
    m_formatBefore = pictureFormat();
    if (m_editor->hasSeparateLabel())
        m_selected->insertRow(0, CommonQt::plainLabel(m_editor->label()), m_editor->editorWidget());
    else
        m_selected->insertRow(0, m_editor->editorWidget());
    connect(m_editor.get(), &GenApiWidget::error, this, [this](const QString& text) {
        showProblem(text);
        m_context.manager.logToHost(CameraServices::Warning, "Camera settings", text);
    });
    connect(m_editor.get(), &GenApiWidget::valueChanged, m_editor.get(), &GenApiWidget::apply);
    connect(m_editor.get(), &GenApiWidget::written, this, &AdvancedPage::onWritten);
}

void AdvancedPage::removeEditor() {
    if (!m_editor)
        return;
    if (!m_editor->isCommandPending()) {
        m_selected->removeRow(m_editor->editorWidget());
        return m_editor.reset();
    }
    // The command is still running. Keep the hidden editor until it ends, because its signals are still
    // needed.
    GenApiWidget* const ending = m_editor.release();
    delete m_selected->takeRow(ending->editorWidget()).fieldItem;
    ending->editorWidget()->hide();
    ending->setParent(this);
    connect(ending, &GenApiWidget::written, ending, &QObject::deleteLater);
    connect(ending, &GenApiWidget::error, ending, &QObject::deleteLater);
}

void AdvancedPage::refresh() {
    if (m_editor)
        m_editor->refresh(m_context.isLive);
}

void AdvancedPage::onCameraLiveChanged() {
    if (m_editor)
        m_editor->setCameraLive(m_context.isLive);
}

void AdvancedPage::onWritten(GenApiWidget* editor) {
    m_problem->hide();
    if (changesUserSet(editor->featureName())) {
        m_context.camera->nodeMap()->InvalidateNodes();
        return emit userSetChanged();
    }
    // Some other features, such as decimation, also change the format.
    const auto before = std::exchange(m_formatBefore, pictureFormat());
    if (isFormatFeature(editor->featureName()) || m_formatBefore != before)
        emit formatApplied();
}

std::vector<std::int64_t> AdvancedPage::pictureFormat() const {
    try {
        return {m_context.camera->width(), m_context.camera->height(), m_context.camera->pixelFormat()};
    } catch (const std::exception&) {
        return {};
    }
}

void AdvancedPage::showProblem(const QString& text) {
    m_problem->setText(text);
    m_problem->show();
}
