#pragma once

#include <gtest/gtest.h>

#include <QFile>
#include <QMap>
#include <QProcess>
#include <QStringList>

/// A video as other programs see it.
class ProbedVideo {
public:
    explicit ProbedVideo(const QString& path) : m_path(path) {}

    /// Returns what `ffprobe` reports about the video: "duration", "nb_frames", "codec_name"…
    QMap<QString, QString> properties() const {
        QMap<QString, QString> all;
        for (const QString& line : probe("stream", "default=noprint_wrappers=1"))
            all[line.section('=', 0, 0)] = line.section('=', 1);
        return all;
    }
    QString operator[](const QString& property) const { return properties().value(property); }
    double duration() const { return (*this)["duration"].toDouble(); }
    int frames() const { return probe("packet=flags", "csv=p=0").size(); }

    /// Returns the times in seconds at which the frames are shown.
    QVector<double> times() const {
        QVector<double> times;
        for (const QString& time : probe("frame=pts_time", "csv=p=0"))
            times << time.section(',', 0, 0).toDouble();
        return times;
    }

    /// Returns the numbers of the frames at which playback can start. The first frame is 1.
    QVector<int> keyFrames() const {
        QVector<int> numbers;
        const QStringList packets = probe("packet=flags", "csv=p=0");
        for (int i = 0; i < packets.size(); ++i)
            if (packets[i].startsWith('K'))
                numbers << i + 1;
        return numbers;
    }

    /// Returns all frames with three bytes per pixel, as GStreamer shows them.
    QByteArray colors() const {
        const QString pixels = m_path + ".rgb";
        run("gst-launch-1.0", {"-q", "filesrc", "location=" + m_path, "!", "decodebin", "!", "videoconvert",
                               "!", "video/x-raw,format=RGB", "!", "filesink", "location=" + pixels});
        return read(pixels);
    }
    /// Returns all frames with one byte per pixel, as FFmpeg shows them, because GStreamer is less exact.
    QByteArray grays() const { return decoded("gray"); }
    /// Returns the luma of the first frame as it is stored in the video, followed by the chroma.
    QByteArray luma() const { return decoded("yuv420p"); }

private:
    QByteArray decoded(const QString& format) const {
        const QString pixels = m_path + '.' + format;
        run("ffmpeg", {"-v", "error", "-y", "-i", m_path, "-f", "rawvideo", "-pix_fmt", format, pixels});
        return read(pixels);
    }

    QStringList probe(const QString& entries, const QString& format) const {
        return run("ffprobe", {"-v", "error", "-show_entries", entries, "-of", format, m_path});
    }

    static QByteArray read(const QString& path) {
        QFile file(path);
        EXPECT_TRUE(file.open(QIODevice::ReadOnly)) << path.toStdString();
        return file.readAll();
    }

    static QStringList run(const QString& program, const QStringList& arguments) {
        QProcess process;
        process.start(program, arguments);
        EXPECT_TRUE(process.waitForFinished()) << program.toStdString();
        EXPECT_EQ(process.exitCode(), 0) << process.readAllStandardError().toStdString();
        return QString::fromUtf8(process.readAllStandardOutput()).split('\n', Qt::SkipEmptyParts);
    }

    const QString m_path;
};
