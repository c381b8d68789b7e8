#pragma once

#include "common/bastra/string.h"
#include "common/system/timestamp.h"

#include <boost/shared_ptr.hpp>

#include <cstdint>
#include <functional>
#include <memory>

namespace Common {

/// Passes each record to all outputs before `write` returns. Each record has a later time than the one
/// before, unless the clock is set back. Only the program sets the instance. In its modules, `instance`
/// returns null.
class Log {
public:
    enum Level : std::int32_t {
        Information = 0,
        Warning = 1,
        Error = 2,
    };

    struct Item {
        std::int32_t level = Information;
        Bastra::String file{};
        std::int32_t line = 0;
        /// If this is 0, `write` sets it to the current time.
        Timestamp timestamp{};
        Bastra::String message{};
    };

    class Output {
    public:
        virtual ~Output() = default;
        virtual void setName(const Bastra::String& logName) = 0;
        /// Never throws.
        virtual void write(const Item& item) = 0;
    };

    using Listener = std::function<void(const Item&)>;

    explicit Log(const Bastra::String& name);
    Log(const Log&) = delete;
    Log& operator=(const Log&) = delete;
    virtual ~Log();

    void addOutput(boost::shared_ptr<Output> output);
    void write(Item& item);
    /// Passes the item to the listener. Never throws.
    void notify(const Item& item);
    /// Sets the function that `notify` calls, on the same thread and while the log is locked. It must only
    /// forward the record, and never wait for another thread.
    void setListener(Listener listener);
    bool debugEnabled() const;

    static boost::shared_ptr<Log> instance();
    static void setInstance(boost::shared_ptr<Log> log);
    static Bastra::String levelName(std::int32_t level);

private:
    struct Impl;
    std::unique_ptr<Impl> m_impl;
};

} // namespace Common
