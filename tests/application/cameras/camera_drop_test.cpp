/*
 * Tests what dropping a dragged camera does: it changes the order of all cameras, adds the camera
 * to a group, moves it between groups, takes it out of one, or is refused. The helper packs a
 * camera and the group it comes from into MIME data, and builds a drop from this data and the
 * target. Performed drops change the running program, so the steps of the first test build on each
 * other.
 */
#include "application/cameras/camera_drop.h"
#include "tests/application/shell/running_program.h"

#include <gmock/gmock.h>

#include <QMimeData>

using namespace Ostrel;
using testing::ElementsAre;

namespace {

using Group = std::optional<std::uint64_t>;

// An empty `from` or `to` means the list of all cameras, and 0 for `onto` means no particular
// entry. The data is deleted on return, so the result relies on the constructor having read it.
CameraDrop drop(const RunningProgram& program, CameraKey camera, Group from, Group to, CameraKey onto) {
    const std::unique_ptr<QMimeData> data(cameraDragData(camera, from));
    return {data.get(), program.control().cameras(), to, onto};
}

} // namespace

TEST(CameraDrop, ReordersCamerasAndMovesThemBetweenGroups) {
    RunningProgram program;
    const CameraKey a = program.addCamera("A");
    const CameraKey b = program.addCamera("B");
    const CameraKey c = program.addCamera("C");
    const std::uint64_t left = program.cameras().addCameraGroup("Left", {a, b});
    const std::uint64_t right = program.cameras().addCameraGroup("Right", {c});
    const auto members = [&](std::uint64_t group) {
        return program.cameras().cameraGroup(group)->cameraKeys();
    };
    const VideoWindow& window = program.control();

    // From the list of all cameras: onto the camera itself, another entry, and the list
    EXPECT_FALSE(drop(program, a, {}, {}, a).isAccepted());
    // Dragged down onto c, a takes the last place: a, b, c becomes b, c, a. Dropped on the list
    // itself, c then goes to the front.
    EXPECT_TRUE(drop(program, a, {}, {}, c).perform());
    EXPECT_THAT(window.cameras()->cameraOrder(), ElementsAre(b, c, a));
    EXPECT_TRUE(drop(program, c, {}, {}, 0).perform());
    EXPECT_THAT(window.cameras()->cameraOrder(), ElementsAre(c, b, a));
    // Onto a group, twice
    EXPECT_TRUE(drop(program, a, {}, right, 0).perform());
    // Refused because a is already a member, even though c is named as the target.
    EXPECT_FALSE(drop(program, a, {}, right, c).perform());
    EXPECT_THAT(members(right), ElementsAre(a, c));
    // From a group: onto another member, another group, and the list
    EXPECT_FALSE(drop(program, a, left, left, b).isAccepted());
    // Between groups, the camera is moved, not copied. It appears between a and c although it was
    // added last.
    EXPECT_TRUE(drop(program, b, left, right, 0).perform());
    EXPECT_THAT(members(left), ElementsAre(a));
    EXPECT_THAT(members(right), ElementsAre(a, b, c));
    // This takes c out of the group. The order of all cameras stays as it was, although a is the
    // target.
    EXPECT_TRUE(drop(program, c, right, {}, a).perform());
    EXPECT_THAT(members(right), ElementsAre(a, b));
    EXPECT_THAT(window.cameras()->cameraOrder(), ElementsAre(c, b, a));
}

TEST(CameraDrop, RejectsUnknownCamerasAndMalformedData) {
    RunningProgram program;
    const CameraKey camera = program.addCamera("A");
    const std::uint64_t group = program.cameras().addCameraGroup("Group", {camera});
    EXPECT_TRUE(drop(program, camera, group, {}, 0).isAccepted());
    // Neither the next key nor the next group number has been given out.
    EXPECT_FALSE(drop(program, camera + 1, {}, {}, 0).isAccepted());
    EXPECT_FALSE(drop(program, camera, group + 1, {}, 0).isAccepted());

    const std::unique_ptr<QMimeData> whole(cameraDragData(camera, {}));
    const QString type = whole->formats().constFirst();
    const QByteArray bytes = whole->data(type);
    // Without a group, the data is the key as eight bytes, most significant first. Key 5 would be
    // 0000000000000005.
    EXPECT_EQ(bytes.toHex(), QByteArray::number(qulonglong(camera), 16).rightJustified(16, '0'));
    // These are 0, 7, 9 and 17 bytes long, so none has the length of one or two eight-byte
    // numbers.
    for (const QByteArray& wrong : {QByteArray(), bytes.left(7), bytes + '0', bytes + bytes + '0'}) {
        QMimeData data;
        data.setData(type, wrong);
        EXPECT_FALSE(CameraDrop(&data, program.control().cameras(), {}, 0).isAccepted()) << wrong.size();
    }
    theApplication->setPerspective(Application::ReviewPerspective, false);
    EXPECT_FALSE(drop(program, camera, {}, {}, 0).isAccepted());
}
