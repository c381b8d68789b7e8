#pragma once

#include "common/data/archive.h"
#include "common/data/buffer.h"

#include <sstream>
#include <string>

/// What the tests do in several modules at the same time. Each module has its own copy of this code.
class DataModule {
public:
    virtual ~DataModule() = default;

    virtual Common::DataTypeHandle makeDataType() {
        return Common::VideoDataType::create(8, 640, 640, 480, Common::VideoFormat::BayerGrbg);
    }

    virtual Common::BufferHandle makeBuffer(std::uint64_t size) { return Common::Buffer::create(size); }

    virtual std::string store(Common::DataTypeHandle type) {
        std::ostringstream text;
        boost::archive::text_oarchive(text) << type;
        return text.str();
    }

    virtual Common::DataTypeHandle load(const std::string& text) {
        std::istringstream stream(text);
        Common::DataTypeHandle type;
        boost::archive::text_iarchive(stream) >> type;
        return type;
    }
};
