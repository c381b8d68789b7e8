/*
 * Compresses rows of pixels into a complete JPEG in memory with libjpeg. Errors jump back into
 * `compress` with `longjmp`, and the compressed bytes go straight into the caller's vector, which
 * is larger than the data until the library ends the output. The library reaches both helpers
 * through the compressor's `err` and `dest` pointers, so they have to outlive the compressor.
 */
#include "software/file_export_filters/jpeg/jpeg_image.h"

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

namespace {

/// Returns to the caller after an error. The library's own handler would terminate the process.
struct ErrorHandler : jpeg_error_mgr {
    ErrorHandler() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr compressor) {
            auto* self = static_cast<ErrorHandler*>(compressor->err);
            self->format_message(compressor, self->text);
            std::longjmp(self->caller, 1);
        };
        output_message = [](j_common_ptr) {};
    }
    std::jmp_buf caller;
    char text[JMSG_LENGTH_MAX] = "";
};

/// Appends the file to a vector.
struct Output : jpeg_destination_mgr {
    explicit Output(std::vector<unsigned char>& file) : jpeg_destination_mgr(), file(file) {
        init_destination = [](j_compress_ptr compressor) { of(compressor).grow(compressor); };
        empty_output_buffer = [](j_compress_ptr compressor) -> boolean {
            of(compressor).grow(compressor);
            return TRUE;
        };
        term_destination = [](j_compress_ptr compressor) {
            Output& self = of(compressor);
            self.file.resize(self.file.size() - self.free_in_buffer);
        };
    }

private:
    static Output& of(j_compress_ptr compressor) { return *static_cast<Output*>(compressor->dest); }

    // The error is raised here and not in the `catch` block, so that the jump doesn't leave an
    // exception half handled.
    void grow(j_compress_ptr compressor) {
        if (!doubleFile())
            ERREXIT1(compressor, JERR_OUT_OF_MEMORY, 0);
    }
    // Called at the start and whenever the buffer is full, so all `used` bytes are data by then.
    // The size goes from 0 to 65536, then to 131072 with the second half free. The pointer is set
    // anew because `resize` may move the data.
    bool doubleFile() {
        const std::size_t used = file.size();
        try {
            file.resize(used ? 2 * used : 64 * 1024);
        } catch (const std::exception&) {
            return false;
        }
        next_output_byte = file.data() + used;
        free_in_buffer = file.size() - used;
        return true;
    }

    std::vector<unsigned char>& file;
};

} // namespace

std::string JpegImage::compress(int quality, std::vector<unsigned char>& file) const {
    file.clear();
    ErrorHandler errors;
    Output output(file);
    jpeg_compress_struct compressor{};
    compressor.err = &errors;
    // Nothing from here to the end may need a destructor, because an error would skip it.
    if (setjmp(errors.caller) == 0) {
        jpeg_create_compress(&compressor);
        // Only possible now: `jpeg_create_compress` clears the structure except for a few members
        // such as `err`.
        compressor.dest = &output;
        compressor.image_width = width;
        compressor.image_height = height;
        compressor.input_components = isColor ? 3 : 1;
        compressor.in_color_space = isColor ? JCS_RGB : JCS_GRAYSCALE;
        // Needs `in_color_space`, and sets a quality of its own, so it must stand between the two.
        jpeg_set_defaults(&compressor);
        jpeg_set_quality(&compressor, quality, TRUE);
        jpeg_start_compress(&compressor, TRUE);
        while (compressor.next_scanline < height) {
            JSAMPROW row = rows.row(compressor.next_scanline);
            jpeg_write_scanlines(&compressor, &row, 1);
        }
        jpeg_finish_compress(&compressor);
    }
    jpeg_destroy_compress(&compressor);
    return errors.text;
}
