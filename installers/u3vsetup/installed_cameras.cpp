#include "installers/u3vsetup/installed_cameras.h"

#include "installers/common/attempt.h"
#include "installers/common/kernel_limit.h"
#include "installers/u3vsetup/usb_devices.h"

#include <QRegularExpression>
#include <QSettings>

#include <algorithm>
#include <stdexcept>

namespace {

const QString listFile = "/etc/xdg/Ventrock/GenICam.conf", entryKey = "USB3_Device";

/// With the kernel's default of 16 MB, there isn't enough memory for large frames.
const KernelLimit usbMemory{"/sys/module/usbcore/parameters/usbfs_memory_mb", 1000,
                            "/etc/tmpfiles.d/ostrel-usb3-cameras.conf",
                            "w /sys/module/usbcore/parameters/usbfs_memory_mb - - - - %1"};

QString ruleName(const UsbModel& model) {
    // The number must be less than 73, because rule file 73 is the one that handles the tag "uaccess".
    return "70-ostrel-" + UsbModel::fourDigits(model.vendor) + '-' + UsbModel::fourDigits(model.product) +
           ".rules";
}

QString ruleFile(const UsbModel& model) {
    return "/etc/udev/rules.d/" + ruleName(model);
}

QByteArray ruleText(const UsbModel& model) {
    return QString("SUBSYSTEM==\"usb\", ENV{DEVTYPE}==\"usb_device\", ATTR{idVendor}==\"%1\", "
                   "ATTR{idProduct}==\"%2\", MODE=\"0660\", GROUP=\"video\", TAG+=\"uaccess\"\n")
        .arg(UsbModel::fourDigits(model.vendor), UsbModel::fourDigits(model.product))
        .toLatin1();
}

QString modelName(const UsbModel& model, QChar separator) {
    const auto number = [](std::uint16_t value) { return QString::number(value, 16).toUpper(); };
    return "VID_" + number(model.vendor) + separator + "PID_" + number(model.product);
}

struct ListFile : QSettings {
    explicit ListFile(const Computer& computer) : QSettings(computer.path(listFile), IniFormat) {
        setIniCodec("UTF-8");
    }
    /// Writes the changes to the file. Ignores format errors, because lines that can't be parsed do no harm.
    void store() {
        sync();
        if (status() == AccessError)
            throw std::runtime_error(fileName().toStdString() + " can't be written.");
    }
};

void addToList(Computer& computer, const UsbModel& model) {
    QString description = "USB3 Vision camera";
    for (const UsbDevice& device : findUsbDevices(computer))
        if (device.model == model)
            description = device.description;
    // Create the file here, because only its owner could read a file created by `QSettings`.
    if (!computer.has(listFile))
        computer.write(listFile, {});
    ListFile settings(computer);
    settings.setValue(modelName(model, '-') + '/' + entryKey,
                      ruleName(model) + '/' + modelName(model, '&') + '[' + description + ']');
    settings.store();
}

void removeFromList(Computer& computer, const UsbModel& model) {
    if (computer.has(listFile)) {
        ListFile settings(computer);
        settings.remove(modelName(model, '-'));
        settings.store();
    }
    if (InstalledCameras::list(computer).empty()) {
        computer.remove(listFile);
        usbMemory.restore(computer);
    }
}

/// Makes udev apply the changed rules, also to cameras that are already plugged in.
void applyRules(Computer& computer, const UsbModel& model) {
    computer.run("udevadm", {"control", "--reload"});
    computer.run("udevadm", {"trigger", "--subsystem-match=usb",
                             "--attr-match=idVendor=" + UsbModel::fourDigits(model.vendor),
                             "--attr-match=idProduct=" + UsbModel::fourDigits(model.product)});
    computer.run("udevadm", {"settle"});
}

} // namespace

QString InstalledCameras::Entry::description() const {
    const int start = text.indexOf('[') + 1;
    return text.mid(start, text.lastIndexOf(']') - start);
}

std::vector<InstalledCameras::Entry> InstalledCameras::list(const Computer& computer) {
    static const QRegularExpression group("\\AVID_(\\w+)-PID_(\\w+)\\z");
    std::vector<Entry> entries;
    if (!computer.has(listFile))
        return entries;
    ListFile settings(computer);
    for (const QString& name : settings.childGroups()) {
        const QRegularExpressionMatch match = group.match(name);
        if (const auto model = UsbModel::fromText(match.captured(1) + ':' + match.captured(2)))
            entries.push_back({*model, settings.value(name + '/' + entryKey).toString()});
    }
    return entries;
}

bool InstalledCameras::contains(const Computer& computer, const UsbModel& model) {
    const std::vector<Entry> entries = list(computer);
    return std::any_of(entries.begin(), entries.end(),
                       [&](const Entry& entry) { return entry.model == model; });
}

void InstalledCameras::install(Computer& computer, const UsbModel& model) {
    const bool wasThere = contains(computer, model);
    try {
        usbMemory.raise(computer);
        computer.write(ruleFile(model), ruleText(model));
        addToList(computer, model);
        applyRules(computer, model);
    } catch (const std::exception&) {
        if (!wasThere)
            attemptAll({[&] { uninstall(computer, model); }});
        throw;
    }
}

void InstalledCameras::uninstall(Computer& computer, const UsbModel& model) {
    computer.remove(ruleFile(model));
    removeFromList(computer, model);
    applyRules(computer, model);
}
