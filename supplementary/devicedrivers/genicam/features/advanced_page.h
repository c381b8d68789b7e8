#pragma once

#include "supplementary/devicedrivers/genicam/features/feature_editor.h"

#include <QWidget>

#include <cstdint>
#include <memory>
#include <vector>

class QFormLayout;
class QLabel;
class QTreeWidgetItem;
class FeatureTree;

/// All features of the camera in a tree, and an editor for the one that is chosen.
class AdvancedPage : public QWidget {
    Q_OBJECT

public:
    explicit AdvancedPage(const FeaturePageContext& context);
    ~AdvancedPage() override;

    /// For the first time: lists the features.
    void onShown();
    void refresh();
    /// After `context` has changed.
    void onCameraLiveChanged();

signals:
    void formatApplied();
    void userSetChanged();

private:
    void listFeatures(GenApi::INode& root);
    void choose(const QTreeWidgetItem& item);
    void removeEditor();
    void onWritten(GenApiWidget* editor);
    void showProblem(const QString& text);
    /// Width, height and pixel format; none: the camera can't tell.
    std::vector<std::int64_t> pictureFormat() const;

    const FeaturePageContext& m_context;
    QFormLayout* m_selected = nullptr;
    QLabel* m_problem = nullptr;
    FeatureTree* m_tree = nullptr;
    /// Null: the feature has none.
    std::unique_ptr<GenApiWidget> m_editor;
    /// Before anything is written there.
    std::vector<std::int64_t> m_formatBefore;
};
