#pragma once

#include <QByteArray>
#include <QTcpServer>
#include <QTcpSocket>

#include <atomic>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

/// A simulated network camera that replies to requests exactly as a test specifies. It never sends pictures.
/// For tests that need pictures, use `TestNetworkCamera`.
class ScriptedCamera {
public:
    /// Returns the reply to a request, which can be any bytes.
    using Script = std::function<QByteArray(const QByteArray& request)>;
    /// If a script returns this text, the camera closes the connection instead of replying.
    static constexpr char hangUp[] = "hang up";

    explicit ScriptedCamera(Script script = defaultResponse) : m_script(std::move(script)) {
        std::promise<int> port;
        auto listening = port.get_future();
        m_thread = std::thread([this, port = std::move(port)]() mutable { run(port); });
        m_port = listening.get();
    }
    ~ScriptedCamera() {
        m_isEnding = true;
        m_thread.join();
    }

    int port() const { return m_port; }
    QByteArray url(const QByteArray& user = {}) const {
        return "rtsp://" + (user.isEmpty() ? user : user + '@') + "127.0.0.1:" + QByteArray::number(m_port) +
               "/cam";
    }
    /// Returns how often a client has connected to the camera.
    int connectionCount() const { return m_connectionCount; }
    /// Returns the first line of each request.
    std::vector<std::string> requests() const {
        const std::lock_guard lock(m_mutex);
        return m_requests;
    }

    static QByteArray okResponse(const QByteArray& headers, const QByteArray& body = {}) {
        return "RTSP/1.0 200 OK\r\n" + headers + "Content-Length: " + QByteArray::number(body.size()) +
               "\r\n\r\n" + body;
    }
    /// Returns the reply of a camera that accepts every request.
    static QByteArray defaultResponse(const QByteArray& request) {
        if (request.startsWith("DESCRIBE"))
            return okResponse("Content-Type: application/sdp\r\n",
                              "v=0\r\nm=video 0 RTP/AVP 96\r\na=control:stream=0\r\n");
        return okResponse("Session: 42;timeout=60\r\nTransport: RTP/AVP;unicast;server_port=5000-5001;" +
                          request.mid(request.indexOf("client_port=")).split('\r').first() + "\r\n");
    }

private:
    void run(std::promise<int>& port) {
        QTcpServer server;
        server.listen(QHostAddress::LocalHost);
        port.set_value(server.serverPort());
        std::vector<std::unique_ptr<QTcpSocket>> connections;
        while (!m_isEnding) {
            if (server.waitForNewConnection(connections.empty() ? 50 : 1)) {
                connections.emplace_back(server.nextPendingConnection())->setParent(nullptr);
                ++m_connectionCount;
            }
            for (const auto& connection : connections)
                if (connection->waitForReadyRead(5))
                    serve(*connection);
        }
    }
    void serve(QTcpSocket& connection) {
        const QByteArray request = connection.readAll();
        {
            const std::lock_guard lock(m_mutex);
            m_requests.push_back(request.split('\r').first().toStdString());
        }
        const QByteArray response = m_script(request);
        if (response == hangUp)
            return connection.disconnectFromHost();
        connection.write(response);
        connection.flush();
    }

    const Script m_script;
    std::atomic<bool> m_isEnding = false;
    std::atomic<int> m_connectionCount = 0;
    int m_port = 0;
    mutable std::mutex m_mutex;
    std::vector<std::string> m_requests;
    std::thread m_thread;
};
