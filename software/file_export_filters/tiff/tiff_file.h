#pragma once

#include "common/system/timestamp.h"
#include "common/video_processor/pixel_rows.h"
#include "software/file_export_filters/tiff/pending_page.h"

#include <memory>

struct tiff;

/// A TIFF file that grows image by image. Each one reaches the drive whole or not at all, so
/// that those before it stay readable whatever happens.
class TiffFile {
public:
    struct Image {
        std::uint32_t width;
        std::uint32_t height;
        std::uint16_t samplesPerPixel;
        std::uint16_t bitsPerSample;
        Common::VideoProcessor::PixelRows rows;
        Common::Timestamp time;
        bool compress;

        std::uint64_t bytes() const {
            return std::uint64_t(width) * height * samplesPerPixel * bitsPerSample / 8;
        }
    };

    ~TiffFile() { close(); }

    /// For one image.
    bool open(const QString& path);
    /// For several. The mode says what becomes of an existing file. A big one may grow beyond 4 GiB,
    /// but not all programs read it.
    bool openForPages(const QString& path, QIODevice::OpenMode mode, bool big);
    /// The same for pages behind those of a finished file, which the first one names.
    bool openContinuation(const QString& previous, const QString& path, bool big);
    static bool isContinuation(const QString& previous, const QString& path);
    bool isOpen() const { return m_file.isOpen(); }
    void close();
    /// Closes it once all of it is on the drive. False when that failed.
    bool finish();

    /// The only image of the file.
    bool write(const Image& image) { return write(image, false); }
    /// One of several.
    bool writePage(const Image& image) { return write(image, true); }
    std::uint64_t pageCount() const { return m_pageCount; }
    std::uint64_t size() const { return m_file.size(); }

    /// Why the last call failed.
    QString errorString() const { return m_error; }

private:
    struct Close {
        void operator()(tiff* handle) const;
    };

    bool begin(bool isOpen, bool big);
    bool write(const Image& image, bool isPage);
    std::unique_ptr<tiff, Close> openHandle();
    bool writeImage(const Image& image, bool isPage);

    OutputFile m_file;
    PendingPage m_page{m_file};
    bool m_isBig = false;
    std::uint64_t m_pageCount = 0;
    /// What the first page says of the file before this one.
    QByteArray m_continuationMark;
    QString m_error;
    /// Empty before the first image, and after one that failed.
    std::unique_ptr<tiff, Close> m_handle;
};
