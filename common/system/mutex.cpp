#include "common/system/mutex.h"

namespace Common {

void Mutex::lock() const {
    if (m_kind == Plain)
        m_plain.lock();
    else
        m_recursive.lock();
}

void Mutex::unlock() const {
    if (m_kind == Plain)
        m_plain.unlock();
    else
        m_recursive.unlock();
}

} // namespace Common
