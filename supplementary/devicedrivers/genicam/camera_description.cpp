#include "supplementary/devicedrivers/genicam/camera_description.h"

#include "common/system/file.h"
#include "common/system/system.h"
#include "supplementary/devicedrivers/genicam/camera_timeouts.h"
#include "supplementary/devicedrivers/genicam/genicam_url.h"

#include <QFile>
#include <QFileInfo>
#include <QRegularExpression>
#include <QStandardPaths>
#include <QtEndian>

#include <algorithm>

namespace CameraDescription {

using GenApi::NodeMap;
using GenApi::Port;
using GenICam_3_1::LogicalErrorException;

namespace {

/// Maximum size of the file in the camera, in bytes. The largest known files have about 2 MiB.
constexpr std::uint64_t maxFileSize = 64 << 20;

constexpr char noDescription[] =
    "The camera has no usable GenICam description. Its maker may have newer firmware.";

void checkLength(std::uint64_t length) {
    if (length == 0 || length > maxFileSize)
        throw LogicalErrorException("The camera names a description of " + std::to_string(length) +
                                    " bytes.");
}

QByteArray readBytes(Port& port, std::uint64_t address, std::uint64_t length) {
    checkLength(length);
    QByteArray bytes(int(length), Qt::Uninitialized);
    port.read(bytes.data(), address, length);
    return bytes;
}

QString readText(Port& port, std::uint64_t address, std::uint64_t length) {
    return QString::fromLatin1(readBytes(port, address, length).constData());
}

std::uint32_t readBigEndian(Port& port, std::uint64_t address) {
    return qFromBigEndian<std::uint32_t>(readBytes(port, address, sizeof(std::uint32_t)).constData());
}

template <typename Number>
Number readLittleEndian(Port& port, std::uint64_t address) {
    return qFromLittleEndian<Number>(readBytes(port, address, sizeof(Number)).constData());
}

QString cachePath(const QString& fileName) {
    return QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/GenICam/xml/cache/" +
           fileName;
}

QByteArray contentOf(const QString& path) {
    QFile file(path);
    return file.open(QIODevice::ReadOnly) ? file.readAll() : QByteArray();
}

/// Stores a copy of the description. Errors are only logged, because the camera works without the copy.
void store(const QString& path, const QByteArray& description, CameraServices& services) {
    const std::string reason = Common::File::replaceContent(path.toStdString(), description.constData(),
                                                            std::uint64_t(description.size()));
    if (!reason.empty())
        services.logVerbose("VRQ: " + path + ": " + QString::fromStdString(reason));
}

/// Downloads the description from the camera. If a slow camera doesn't finish in time, the first part is
/// stored next to `path`, and the next call continues the download.
QByteArray fetchFile(Port& port, std::uint64_t address, std::uint64_t length, const QString& path,
                     CameraServices& services) {
    constexpr std::uint64_t maxPieceSize = 1 << 12;
    checkLength(length);
    const QString begun = path + ".part";
    QByteArray bytes = contentOf(begun);
    if (std::uint64_t(bytes.size()) >= length)
        bytes.clear();
    const auto end = std::chrono::steady_clock::now() + CameraTimeout::description;
    while (std::uint64_t(bytes.size()) < length) {
        if (std::chrono::steady_clock::now() >= end) {
            store(begun, bytes, services);
            throw UnfinishedException(
                "The camera is slow to send its description. The next attempt continues "
                "where this one stopped.");
        }
        const auto received = std::uint64_t(bytes.size());
        bytes += readBytes(port, address + received, std::min(length - received, maxPieceSize));
    }
    QFile::remove(begun);
    return bytes;
}

std::unique_ptr<NodeMap> fromFile(const QString& path) {
    QFile file(path);
    if (!file.open(QIODevice::ReadOnly))
        throw LogicalErrorException((path + ": " + file.errorString()).toStdString());
    return std::make_unique<NodeMap>(file.readAll());
}

std::unique_ptr<NodeMap> connected(std::unique_ptr<NodeMap> nodes, const std::shared_ptr<Port>& port) {
    nodes->connectPort(port);
    return nodes;
}

// GigE Vision

/// Returns the address of the register with the file's URL. If the camera has a manifest table, that table
/// contains the address. Otherwise, this is `standardRegister`.
std::uint32_t urlRegister(Port& port, std::uint32_t standardRegister) {
    constexpr std::uint32_t capabilities = 0x0934, hasManifest = 0x08000000;
    constexpr std::uint32_t manifest = 0x9000, firstEntry = manifest + 8, entrySize = 8;
    if (!(readBigEndian(port, capabilities) & hasManifest))
        return standardRegister;
    try {
        const std::uint32_t count = readBigEndian(port, manifest) >> 26;
        return count == 0 ? standardRegister : readBigEndian(port, firstEntry + (count - 1) * entrySize + 4);
    } catch (const GenICam_3_1::RequestRejectedException&) {
        return standardRegister;
    }
}

std::unique_ptr<NodeMap> fromGigeCamera(Port& port, std::uint32_t standardRegister,
                                        CameraServices& services) {
    constexpr std::uint32_t urlLength = 512;
    const QByteArray text = readBytes(port, urlRegister(port, standardRegister), urlLength);
    GenicamUrl url;
    if (!GenicamUrl::parse(url, text))
        throw LogicalErrorException(noDescription);
    const QString path = cachePath(url.fileName());
    if (QFileInfo(path).size() == url.length()) {
        try {
            return fromFile(path);
        } catch (const std::exception&) {
            // The stored file is damaged. Download it again.
        }
    }
    const QByteArray description = fetchFile(port, url.address(), url.length(), path, services);
    auto nodes = std::make_unique<NodeMap>(description);
    store(path, description, services);
    return nodes;
}

bool hasLocalGigeFile(const CameraServices& services) {
    const GenicamSettings& settings = services.settings();
    if (settings.downloadXml || settings.localXmlDeviceIds.isEmpty())
        return !settings.downloadXml;
    for (const QString& number : settings.localXmlDeviceIds.split(',')) {
        bool isNumber = false;
        if (number.toInt(&isNumber) == services.streamingDeviceId() && isNumber)
            return true;
    }
    return false;
}

std::unique_ptr<NodeMap> localGigeFile(const GenicamSettings& settings) {
    return fromFile(QString(Common::System::userFolder().c_str()) + "/Ventrock/GenICam/Config/gige" +
                    (settings.isLocalXmlUnzipped ? ".xml" : ".zip"));
}

} // namespace

std::unique_ptr<NodeMap> loadGige(const std::shared_ptr<Port>& port, CameraServices& services) {
    constexpr std::uint32_t firstUrl = 0x0200, secondUrl = 0x0400;
    if (hasLocalGigeFile(services))
        return connected(localGigeFile(services.settings()), port);
    try {
        return connected(fromGigeCamera(*port, firstUrl, services), port);
    } catch (const GenICam_3_1::NoResponseException&) {
        throw;
    } catch (const std::exception& problem) {
        services.logVerbose(QString("VRQ: ") + problem.what());
        return connected(fromGigeCamera(*port, secondUrl, services), port);
    }
}

// USB3 Vision

std::unique_ptr<NodeMap> loadUsb3(const std::shared_ptr<Port>& port, CameraServices& services) {
    constexpr std::uint64_t modelName = 0x0044, serialNumber = 0x0144, manifestAddress = 0x01D0;
    constexpr std::uint64_t textLength = 64;
    static const QRegularExpression unusual("[^a-zA-Z\\d\\s]");
    const QString model = readText(*port, modelName, textLength).remove(unusual).replace(' ', '_');
    const QString serial = readText(*port, serialNumber, textLength).remove(unusual);

    const auto manifest = readLittleEndian<std::uint64_t>(*port, manifestAddress);
    if (readLittleEndian<std::uint64_t>(*port, manifest) == 0)
        throw LogicalErrorException(noDescription);
    const std::uint64_t entry = manifest + 8;
    const bool isZipped = readLittleEndian<std::uint32_t>(*port, entry + 4) >> 10 & 0x3f;
    const auto address = readLittleEndian<std::uint64_t>(*port, entry + 8);
    const auto size = readLittleEndian<std::uint64_t>(*port, entry + 16);

    services.logVerbose(QString("VRQ: fetchXML: Read 6 xmlAddr(%1) xmlSize(%2)").arg(address).arg(size));

    const bool isFetched = services.settings().downloadXml;
    const QString path = cachePath(model + '-' + serial + (isFetched && isZipped ? ".zip" : ".xml"));
    services.logVerbose("VRQ: genicam xml filepath: " + path);
    if (!isFetched)
        return connected(fromFile(path), port);
    const QByteArray description = fetchFile(*port, address, size, path, services);
    store(path, description, services);
    return connected(std::make_unique<NodeMap>(description), port);
}

} // namespace CameraDescription
