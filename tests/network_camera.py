#!/usr/bin/python3
"""A network camera on this computer: an RTSP server at a free port, which it prints as its first
line. It ends with its standard input."""

import argparse
import math
import sys
import threading
import time

import gi

gi.require_version("Gst", "1.0")
gi.require_version("GstRtspServer", "1.0")
from gi.repository import GLib, Gst, GstRtspServer

options = argparse.ArgumentParser(description=__doc__)
options.add_argument("--codec", choices=["h264", "jpeg"], default="h264")
options.add_argument("--size", default="640x480")
options.add_argument("--rate", type=int, default=25, help="pictures a second")
options.add_argument("--gop", type=int, default=50, help="pictures from one key frame to the next")
options.add_argument("--pattern", default="red", help="of videotestsrc, or a number: pictures with "
                     "their numbers from there on, as tests/clip_number.h reads them; \"clock\": "
                     "in place of these the milliseconds of the time at which each is sent")
options.add_argument("--moving", action="store_true", help="numbers over a scene that moves: as much "
                     "work for a decoder as a camera's pictures")
options.add_argument("--encoder", default="", help="further properties of x264enc")
options.add_argument("--payloader", default="", help="further properties of rtph264pay")
options.add_argument("--user", default="viewer")
options.add_argument("--password", default="", help="none: everybody may look")
options.add_argument("--authentication", choices=["basic", "digest"], default="digest")
options.add_argument("--expiry", type=int, default=0, help="seconds after which a session ends that "
                     "its client doesn't keep alive")
options.add_argument("--address", default="127.0.0.1", help="to listen at")
options.add_argument("--port", default="0")
options.add_argument("--path", default="/cam", help="of the stream")
options.add_argument("--streams", type=int, default=1, help="more than one: at path0, path1 ...")
options = options.parse_args()

Gst.init(None)
width, height = map(int, options.size.split("x"))
is_clock = options.pattern == "clock"
is_numbered = options.pattern.isdigit() or is_clock


# A scene wider than the picture, which passes by.
scene = [bytes(int(96 + 50 * math.sin(x * math.tau / 64) * math.sin(y / 11) + 30 * math.sin(y * x % 97))
               for x in range(64)) * (width // 64 + 2) for y in range(height)] if options.moving else []


def background(first, last, time):
    if not scene:
        return b"\x60" * width * (last - first)
    begin = 3 * time % 64
    return b"".join(row[begin:begin + width] for row in scene[first:last])


def picture(number, time):
    """In grey, with the squares of TestClip (supplementary/devicedrivers/virtcam/test_clip/clip_layout.h)."""
    row = bytearray(b"\x60" * width)
    for square in range(11):
        is_white = square == 0 if square < 2 else number >> (10 - square) & 1
        left, right = (((24 + 40 * (square + end)) * width + 639) // 640 for end in (0, 1))
        row[left:right] = (b"\xeb" if is_white else b"\x10") * (right - left)
    top, bottom = 360 * height // 480, 400 * height // 480
    return (background(0, top, time) + bytes(row) * (bottom - top) + background(bottom, height, time) +
            b"\x80" * (width * height // 2))


class Numbers:
    """Feeds one stream. The numbers go on where a client that comes back finds them."""

    pictures = []

    def __init__(self):
        self.next = 0 if is_clock else int(options.pattern)

    def configure(self, media):
        self.count = 0
        self.start = time.monotonic()
        media.get_element().get_child_by_name("numbers").connect("need-data", self.push)

    def push(self, source, _):
        if is_clock:
            time.sleep(max(0, self.start + self.count / options.rate - time.monotonic()))
            self.next = int(time.time() * 1000)
        buffer = Gst.Buffer.new_wrapped(picture(self.next % 300, self.count))
        buffer.pts = self.count * Gst.SECOND // options.rate
        buffer.duration = Gst.SECOND // options.rate
        self.next += 1
        self.count += 1
        source.emit("push-buffer", buffer)


caps = f"video/x-raw,format=I420,width={width},height={height},framerate={options.rate}/1"
source = (f"appsrc name=numbers format=time is-live=true block=true max-bytes=1 caps={caps}{'' if is_clock else ' ! identity sync=true'}"
          if is_numbered else f"videotestsrc is-live=true pattern={options.pattern} ! {caps}")
coder = (f"x264enc tune=zerolatency speed-preset=ultrafast key-int-max={options.gop} option-string=scenecut=0 {options.encoder} ! "
         f"rtph264pay name=pay0 pt=96 {options.payloader}" if options.codec == "h264" else
         "jpegenc ! rtpjpegpay name=pay0 pt=26")

server = GstRtspServer.RTSPServer()
server.set_address(options.address)
server.set_service(options.port)

if options.password:
    access = GstRtspServer.RTSPAuth()
    token = GstRtspServer.RTSPToken()
    token.set_string("media.factory.role", "user")
    access.set_supported_methods(1 if options.authentication == "basic" else 2)
    access.add_basic(GstRtspServer.RTSPAuth.make_basic(options.user, options.password), token)
    access.add_digest(options.user, options.password, token)
    server.set_auth(access)

for number in range(options.streams):
    factory = GstRtspServer.RTSPMediaFactory()
    factory.set_launch(f"( {source} ! {coder} )")
    factory.set_shared(True)
    if options.password:
        factory.add_role_from_structure(Gst.Structure.from_string(
            "user, media.factory.access=(boolean)true, media.factory.construct=(boolean)true")[0])
    if is_numbered:
        numbers = Numbers()
        factory.connect("media-configure", lambda _, media, numbers=numbers: numbers.configure(media))
    server.get_mount_points().add_factory(options.path + (str(number) if options.streams > 1 else ""), factory)

def set_expiry(session):
    session.set_timeout(options.expiry)
    session.set_property("extra-timeout", 0)


if options.expiry:
    server.connect("client-connected", lambda _, client: client.connect(
        "new-session", lambda _, session: set_expiry(session)))
    GLib.timeout_add_seconds(1, lambda: server.get_session_pool().cleanup() >= 0)

if not server.attach(None):
    sys.exit(f"Port {options.port} is taken.")
print(server.get_bound_port(), flush=True)

loop = GLib.MainLoop()
threading.Thread(target=lambda: (sys.stdin.read(), loop.quit()), daemon=True).start()
loop.run()
