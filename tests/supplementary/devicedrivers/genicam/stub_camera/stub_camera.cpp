#include "tests/supplementary/devicedrivers/genicam/stub_camera/stub_camera.h"

#include "common/data/video_data_type.h"
#include "supplementary/devicedrivers/genapi/exceptions.h"
#include "supplementary/devicedrivers/genicam/driver/transports.h"
#include "supplementary/devicedrivers/genicam/genicam_grabber_thread.h"
#include "supplementary/devicedrivers/genicam/genicam_options_widget.h"

#include <QMap>

#include <chrono>

namespace {

constexpr std::chrono::milliseconds period{10};

QByteArray number(const char* name, int address) {
    return QString("<Integer Name=\"%1\"><pValue>%1Reg</pValue><Min>10</Min><Max>1000000</Max></Integer>"
                   "<IntReg Name=\"%1Reg\"><Address>%2</Address><Length>4</Length><AccessMode>RW</AccessMode>"
                   "<pPort>Device</pPort><Cachable>NoCache</Cachable><Sign>Unsigned</Sign>"
                   "<Endianess>LittleEndian</Endianess></IntReg>")
        .arg(name)
        .arg(address)
        .toLatin1();
}

QByteArray choice(const char* name, int address, const QMap<QString, int>& entries) {
    QString text = QString("<Enumeration Name=\"%1\">").arg(name);
    for (auto entry = entries.begin(); entry != entries.end(); ++entry)
        text += QString("<EnumEntry Name=\"%1\"><Value>%2</Value></EnumEntry>").arg(entry.key()).arg(*entry);
    text += QString("<pValue>%1Reg</pValue></Enumeration>").arg(name);
    // Use only the register, not the integer feature.
    const QByteArray reg = number(name, address);
    return text.toLatin1() + reg.mid(reg.indexOf("<IntReg"));
}

QByteArray command(const char* name, int address) {
    const QByteArray reg = number(name, address);
    return QString("<Command Name=\"%1\"><pValue>%1Reg</pValue><CommandValue>1</CommandValue></Command>")
               .arg(name)
               .toLatin1() +
           reg.mid(reg.indexOf("<IntReg"));
}

QByteArray description() {
    using Device = StubDevice;
    return "<RegisterDescription xmlns=\"http://www.genicam.org/GenApi/Version_1_1\"><Port "
           "Name=\"Device\"/>" +
           number("Width", Device::Width) + number("Height", Device::Height) +
           number("ExposureTime", Device::Exposure) +
           choice("PixelFormat", Device::PixelFormat, {{"Mono8", 0x01080001}}) +
           choice("UserSetSelector", Device::UserSetSelector, {{"Default", 0}, {"UserSet1", 1}}) +
           command("UserSetLoad", Device::UserSetLoad) + command("UserSetSave", Device::UserSetSave) +
           command("TimestampLatch", Device::TimestampLatch) +
           number("TimestampLatchValue", Device::Timestamp).replace("<Length>4", "<Length>8") +
           "</RegisterDescription>";
}

std::shared_ptr<StubDevice> findDevice(const QString& identifier) {
    const auto found = stubNetwork.devices.find(identifier);
    return found == stubNetwork.devices.end() || !found->second->isPluggedIn ? nullptr : found->second;
}

std::shared_ptr<StubDevice> idleDevice() {
    auto device = std::make_shared<StubDevice>();
    device->isSending = false;
    return device;
}

} // namespace

StubNetwork stubNetwork{{{"1", std::make_shared<StubDevice>()},
                         {"2", std::make_shared<StubDevice>()},
                         {"3", std::make_shared<StubDevice>(128, 96)},
                         {"4", idleDevice()}}};

StubDevice::StubDevice(std::uint32_t width, std::uint32_t height, std::uint32_t pixelFormat) {
    port->set<std::uint32_t>(Width, width);
    port->set<std::uint32_t>(Height, height);
    port->set<std::uint32_t>(PixelFormat, pixelFormat);
    port->set<std::uint32_t>(Exposure, 10'000);
}

// The stream

bool StubStream::start() {
    const std::lock_guard lock(m_mutex);
    m_isEnding = false;
    return true;
}

bool StubStream::processPackets() {
    {
        std::unique_lock lock(m_mutex);
        if (m_changed.wait_for(lock, period, [this] { return m_isEnding; }) || !m_device->isSending ||
            !m_device->isPluggedIn)
            return true;
    }
    const auto now = Common::Timestamp::now();
    if (isHandOverMode()) {
        const Common::BufferHandle buffer = Common::Buffer::create(bufferSize());
        buffer->getData()[0] = m_pictures++;
        pushHandedOver({.frame = Common::Frame::create(dataType(), buffer, now, 0)});
    } else {
        *static_cast<std::uint8_t*>(currentBuffer()) = m_pictures++;
        pushFilled(now.ticks());
        advanceRing();
    }
    return true;
}

bool StubStream::stopStreaming() {
    requestStop();
    const std::lock_guard lock(m_mutex);
    m_isEnding = true;
    m_changed.notify_all();
    return true;
}

// The camera

StubCamera::StubCamera(std::shared_ptr<StubDevice> device)
    : m_device(device),
      m_nodes(std::make_unique<GenApi::NodeMap>(description())),
      m_stream(std::make_shared<StubStream>(device)) {
    m_nodes->connectPort(device->port);
}

StubCamera::~StubCamera() {
    stopAcquisition();
}

bool StubCamera::releaseDevice(bool) {
    m_stream->abort();
    return true;
}

bool StubCamera::start() {
    m_grabber = std::make_unique<GenicamGrabberThread>(m_stream);
    return m_grabber->begin();
}

bool StubCamera::prepareRecord(void** hostBuffers, int count, int frameSize) {
    stopAcquisition();
    m_stream->setHostBuffers(hostBuffers, count, frameSize, frameSize);
    return start();
}

bool StubCamera::prepareRecordEx(const Common::DataTypeHandle& dataType) {
    stopAcquisition();
    m_stream->setDataType(dataType);
    return start();
}

void StubCamera::stopAcquisition() {
    if (!m_grabber)
        return;
    m_grabber->requestStop();
    m_grabber->wait();
    m_grabber.reset();
    m_stream->reset();
}

// Its manager

std::shared_ptr<GenicamCameraManager> makeCameraManager(const std::string&, CameraServices& services) {
    return std::make_shared<StubManager>(services);
}

StubManager::StubManager(CameraServices& services) : TransportManager(services) {
    latest = this;
}

StubManager::~StubManager() {
    release();
}

QStringList StubManager::deviceList(QStringList* displayNames, const SearchOptions&) {
    ++stubNetwork.searches;
    QStringList identifiers;
    for (const auto& [identifier, device] : stubNetwork.devices)
        if (device->isPluggedIn)
            identifiers += identifier;
    if (displayNames)
        *displayNames = identifiers;
    return identifiers;
}

GenicamCameraHandle StubManager::makeCamera(const QString& identifier) {
    const auto device = findDevice(identifier);
    if (!device || device->rejectsConnections)
        throw GenICam_3_1::RuntimeException("Another program uses the camera.");
    ++device->connections;
    m_disconnectsBefore = device->disconnects.load();
    return std::make_shared<StubCamera>(device);
}

void StubManager::settingsDialogCreated(bool) {
    connect(services().optionsWidget(), &GenICamOptionsWidget::sigCameraSettingsChanged, this,
            [this](const QString& identifier, bool restarts, bool isOther, void* settings) {
                ++settingsChanges;
                if (isUsb3Vision())
                    services().config().usb3 = *static_cast<const U3VConfig*>(settings);
                setConfigText(services().config().cameraIdentifier, identifier.toStdString());
                connectCamera(identifier, nullptr);
                services().notifyConfigChanged(restarts || isOther);
            });
}

bool StubManager::canStartStreaming() const {
    const auto camera = std::static_pointer_cast<StubCamera>(currentCamera());
    return camera && camera->device().isPluggedIn && camera->device().disconnects == m_disconnectsBefore;
}
