#include "software/conversion_filters/spectralsplit/calibration.h"

#include "common/system/raise.h"

#include <QFile>
#include <QFileInfo>

#include <cmath>

namespace Common::ConversionFilter {

Calibration readCalibration(const std::string& path) {
    Calibration calibration{};
    for (std::size_t channel = 0; channel < 4; ++channel)
        calibration[4 * channel][channel] = calibrationUnit;
    if (path.empty())
        return calibration;

    QFile file(QString::fromStdString(path));
    // The path may come from a recording and lead to something that isn't a file. Reading this could block
    // forever.
    if (file.exists() && !QFileInfo(file).isFile())
        raise(text("The calibration file \"", path, "\" can't be read. It isn't a file."));
    if (!file.open(QIODevice::ReadOnly | QIODevice::Text))
        raise(text("The calibration file \"", path, "\" can't be read. ", file.errorString().toStdString()));
    constexpr qint64 maxLineLength = 255; // the rest counts as the next line
    for (std::size_t pixel = 0; pixel < calibration.size() && !file.atEnd(); ++pixel) {
        std::size_t channel = 0;
        for (const QByteArray& field : file.readLine(maxLineLength).split(',')) {
            const QByteArray number = field.trimmed();
            if (number.isEmpty() || channel == 4)
                continue;
            constexpr double maxWeight = 1e8; // sums of sixteen products stay exact
            bool isNumber = false;
            const double weight = number.toDouble(&isNumber);
            if (!isNumber || !(std::abs(weight) <= maxWeight))
                raise(text("The calibration file \"", path, "\" has \"", number.constData(), "\" in line ",
                           pixel + 1, " where a weight belongs."));
            calibration[pixel][channel++] = static_cast<std::int64_t>(weight * calibrationUnit);
        }
    }
    return calibration;
}

} // namespace Common::ConversionFilter
