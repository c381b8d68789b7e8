#pragma once

#include "common/system/timestamp.h"
#include "common/video_processor/pixel_rows.h"
#include "software/file_export_filters/tiff/pending_page.h"

#include <memory>

struct tiff;

/// A TIFF file that grows image by image. Each image is written completely or not at all, so the ones before
/// it always stay readable.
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

    /// Opens a file for a single image.
    bool open(const QString& path);
    /// Opens a file for several images. `mode` determines what happens to an existing file. If `big` is true,
    /// the file can grow beyond 4 GiB, but not all programs can read it.
    bool openForPages(const QString& path, QIODevice::OpenMode mode, bool big);
    /// Opens a file for the pages after those of `previous`, a finished file. The first page written to the
    /// new file identifies `previous`.
    bool openContinuation(const QString& previous, const QString& path, bool big);
    static bool isContinuation(const QString& previous, const QString& path);
    bool isOpen() const { return m_file.isOpen(); }
    void close();
    /// Closes the file after all of it is stored on the drive. Returns false if this failed.
    bool finish();

    /// Writes the only image of the file.
    bool write(const Image& image) { return write(image, false); }
    /// Writes one of several images.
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
    /// The text in the first page that identifies the file before this one.
    QByteArray m_continuationMark;
    QString m_error;
    /// Null before the first image and after a failed one.
    std::unique_ptr<tiff, Close> m_handle;
};
