/*
 * Keeps the cameras of a world and hands out sessions on them. Plug numbers a camera and adds it
 * to a list that it never leaves: pulling out only changes the camera's state, so its numbers stay
 * taken. One mutex guards the list, the sessions, the overrides and the noted requests. It isn't
 * recursive, so methods let go of it before they signal the library, call a test's answer or use
 * another method that locks.
 */
#include "drivers/sim/world.h"

#include <algorithm>
#include <charconv>
#include <sstream>
#include <stdexcept>

namespace sim {
namespace {

// "gige" or "0x62"; the type is 0 when the text doesn't tell it.
std::pair<bool, uint8_t> KindOfCamera(const std::string& text)
{
    if (text == "gige")
        return {true, 0};
    Board board{.type = 0};
    const char* const end = text.data() + text.size();
    // from_chars reads hexadecimal digits without a prefix, hence the two characters skipped. It
    // has to stop at the end of the text: 0x62 gives type 98, while 0x6g stops at the g and
    // throws.
    if (!text.starts_with("0x") || std::from_chars(text.data() + 2, end, board.type, 16).ptr != end)
        throw std::invalid_argument("unknown kind of camera: " + text + "; say gige, or a board as 0x60");
    return {board.IsGigE(), board.type};
}

// A sensor that sits on network boards alone needs no word; USB cameras get the fast link if they can.
std::pair<CameraOptions, bool> DescribedCamera(const std::string& text)
{
    const size_t colon = text.find(':');
    auto [gigE, type] =
        colon == text.npos ? std::pair<bool, uint8_t>() : KindOfCamera(text.substr(colon + 1));
    const Sensor sensor = FindSensor(text.substr(0, colon), gigE);
    const std::vector<Board>& boards = sensor.model->boards;
    // all_of is true for an empty list, so without the check for empty a sensor with no boards
    // would become a GigE camera.
    if (colon == text.npos && !boards.empty())
        gigE = std::ranges::all_of(boards, &Board::IsGigE);
    // Without a board in the text, one board with a fast link is enough; with one, that very type
    // must have it.
    const bool fastLink = !gigE && std::ranges::any_of(boards, [wanted = type](const Board& board) {
        return board.fastLink && (wanted == 0 || board.type == wanted);
    });
    return {{.sensorId = sensor.id, .boardType = type, .fastLink = fastLink}, gigE};
}

}

std::shared_ptr<CameraState> WorldState::Plug(CameraOptions options, bool gigE)
{
    std::unique_lock lock(m_mutex);
    const auto isFree = [&](auto number) {
        return std::ranges::none_of(m_cameras, [&](const auto& camera) { return number(*camera); });
    };
    // Takes the lowest number that no camera has, so with 1 and 2 in use it ends at 3. A number
    // that the caller gave skips the loop and is taken as it is.
    for (uint32_t id = 1; options.cameraId == 0; ++id) {
        if (isFree([&](const CameraState& camera) { return camera.options.cameraId == id; }))
            options.cameraId = id;
    }
    // USB and GigE cameras are counted apart: the first of each kind has index 1.
    uint32_t index = 1;
    while (!isFree([&](const CameraState& camera) { return camera.gigE == gigE && camera.index == index; }))
        ++index;
    if (options.serial.empty())
        options.serial = std::to_string(4100000000u + options.cameraId);

    auto camera = std::make_shared<CameraState>(options, gigE, index, m_recording);
    camera->PlugIn();
    m_cameras.push_back(camera);
    // Whoever hears the signal may ask for the list, which needs the same mutex.
    lock.unlock();
    SignalDevicesChanged(gigE);
    return camera;
}

std::vector<std::shared_ptr<CameraState>> WorldState::Plug(const std::string& list)
{
    std::vector<std::shared_ptr<CameraState>> plugged;
    std::istringstream cameras(list);
    // An empty list plugs nothing. When a description throws, the cameras before it stay plugged
    // in.
    for (std::string camera; std::getline(cameras, camera, ',');) {
        const auto [options, gigE] = DescribedCamera(camera);
        plugged.push_back(Plug(options, gigE));
    }
    return plugged;
}

std::shared_ptr<Session> WorldState::SessionOf(const CameraState& camera) const
{
    const std::lock_guard lock(m_mutex);
    // The camera doesn't keep its session alive; the pointer returned here does, even after the
    // mutex is free.
    return camera.session.lock();
}

void WorldState::PullOut(CameraState& camera)
{
    camera.PullOut();
    if (const auto session = SessionOf(camera))
        session->PullOut();
    SignalDevicesChanged(camera.gigE);
}

void WorldState::Replug(CameraState& camera)
{
    // Also ends a session that is still open. Forgetting it below makes the camera free for Open,
    // even while the library holds on to the old session.
    PullOut(camera);
    {
        const std::lock_guard lock(m_mutex);
        camera.session.reset();
    }
    camera.PlugIn();
    SignalDevicesChanged(camera.gigE);
}

void WorldState::End()
{
    std::unique_lock lock(m_mutex);
    // PullOut locks the mutex through SessionOf, so the loop goes over a copy with the mutex free.
    const auto cameras = m_cameras;
    lock.unlock();
    for (const auto& camera : cameras)
        PullOut(*camera);
}

std::vector<CameraInfoRecord> WorldState::List(bool gigE) const
{
    const std::lock_guard lock(m_mutex);
    std::vector<CameraInfoRecord> list;
    for (const auto& camera : m_cameras) {
        if (const auto entry = camera->ListEntry(); entry && camera->gigE == gigE)
            list.push_back(*entry);
    }
    return list;
}

std::shared_ptr<CameraState> WorldState::Find(bool gigE, uint32_t index) const
{
    const std::lock_guard lock(m_mutex);
    const auto found = std::ranges::find_if(m_cameras, [&](const auto& camera) {
        return camera->gigE == gigE && camera->index == index && camera->IsPluggedIn();
    });
    return found == m_cameras.end() ? nullptr : *found;
}

std::shared_ptr<Session> WorldState::Open(bool gigE, uint32_t index)
{
    // Find locks the mutex itself and so has to come before the lock. The camera may be pulled out
    // in between, which is why the key is read again under the lock; 0 means that there is nothing
    // to open.
    const auto camera = Find(gigE, index);
    const std::lock_guard lock(m_mutex);
    const uint32_t key = camera ? camera->Key() : 0;
    // One session at a time: the camera is free again once the last owner has let go of the old
    // one.
    if (key == 0 || !camera->session.expired())
        return nullptr;
    auto session = std::make_shared<Session>(camera, key);
    camera->session = session;
    return session;
}

void WorldState::Trigger(const CameraState& camera)
{
    if (const auto session = SessionOf(camera))
        session->Trigger();
}

void WorldState::Override(uint32_t code, CameraState::OwnAnswer answer)
{
    const std::lock_guard lock(m_mutex);
    m_overrides[code] = std::move(answer);
}

std::optional<NtStatus> WorldState::TestAnswer(uint32_t code, std::span<uint8_t> buffer)
{
    std::unique_lock lock(m_mutex);
    // Noted before the answer runs, so the bytes are those that came in.
    if (m_recording)
        m_requests.push_back({code, {buffer.begin(), buffer.end()}});
    const auto own = m_overrides.find(code);
    // An empty function counts as no answer, so overriding a code with one takes the override
    // back.
    if (own == m_overrides.end() || !own->second)
        return std::nullopt;
    // A copy, because the answer runs without the mutex, when another thread may replace the
    // override.
    const CameraState::OwnAnswer answer = own->second;
    lock.unlock();
    return answer(buffer);
}

std::vector<Request> WorldState::Requests() const
{
    const std::lock_guard lock(m_mutex);
    return m_requests;
}

}
