#include "supplementary/devicedrivers/genicam/feature_pages.h"

#include "supplementary/devicedrivers/genicam/features/advanced_page.h"
#include "supplementary/devicedrivers/genicam/features/basic_page.h"

struct FeaturePages::Impl {
    FeaturePageContext context;
    QPointer<BasicPage> basic = new BasicPage(context);
    QPointer<AdvancedPage> advanced = new AdvancedPage(context);
};

FeaturePages::FeaturePages(GenicamCameraManager& manager, GenicamCameraHandle camera, bool isLive,
                           bool isReadOnly)
    : m_impl(new Impl{{manager, std::move(camera), isLive, isReadOnly}}) {
    // Queue these signals. The pages may be deleted while they are emitted, and a control must not be deleted
    // while it is still processing an event.
    const auto pass = [this](auto* page, auto signal, auto own) {
        connect(page, signal, this, own, Qt::QueuedConnection);
    };
    pass(m_impl->basic.data(), &BasicPage::refreshRequested, &FeaturePages::refreshRequested);
    pass(m_impl->basic.data(), &BasicPage::formatApplied, &FeaturePages::formatApplied);
    pass(m_impl->basic.data(), &BasicPage::userSetChanged, &FeaturePages::userSetChanged);
    pass(m_impl->basic.data(), &BasicPage::startupUserSetChanged, &FeaturePages::startupUserSetChanged);
    pass(m_impl->advanced.data(), &AdvancedPage::formatApplied, &FeaturePages::formatApplied);
    pass(m_impl->advanced.data(), &AdvancedPage::userSetChanged, &FeaturePages::userSetChanged);
}

FeaturePages::~FeaturePages() {
    delete m_impl->basic;
    delete m_impl->advanced;
}

const GenicamCameraHandle& FeaturePages::camera() const {
    return m_impl->context.camera;
}
QWidget* FeaturePages::basicPage() const {
    return m_impl->basic;
}
QWidget* FeaturePages::advancedPage() const {
    return m_impl->advanced;
}

void FeaturePages::onPageShown(const QWidget* page) {
    if (page && page == m_impl->basic)
        m_impl->basic->refresh();
    else if (page && page == m_impl->advanced)
        m_impl->advanced->onShown();
}

void FeaturePages::refresh() {
    m_impl->basic->refresh();
    m_impl->advanced->refresh();
}

void FeaturePages::setCameraLive(bool isLive) {
    m_impl->context.isLive = isLive;
    // First disable everything that is now locked. Only then start reading features, which can be slow.
    m_impl->advanced->onCameraLiveChanged();
    m_impl->basic->onCameraLiveChanged();
    m_impl->advanced->refresh();
}
