#include "drivers/sim/world.h"

#include <algorithm>
#include <sstream>
#include <stdexcept>

namespace sim {

std::shared_ptr<CameraState> WorldState::Plug(CameraOptions options, bool gigE)
{
    std::unique_lock lock(m_mutex);
    const auto isFree = [&](auto number) {
        return std::ranges::none_of(m_cameras, [&](const auto& camera) { return number(*camera); });
    };
    for (uint32_t id = 1; options.cameraId == 0; ++id) {
        if (isFree([&](const CameraState& camera) { return camera.options.cameraId == id; }))
            options.cameraId = id;
    }
    uint32_t index = 1;
    while (!isFree([&](const CameraState& camera) { return camera.gigE == gigE && camera.index == index; }))
        ++index;
    if (options.serial.empty())
        options.serial = std::to_string(4100000000u + options.cameraId);

    auto camera = std::make_shared<CameraState>(options, gigE, index, m_recording);
    camera->PlugIn();
    m_cameras.push_back(camera);
    lock.unlock();
    SignalDevicesChanged(gigE);
    return camera;
}

std::vector<std::shared_ptr<CameraState>> WorldState::Plug(const std::string& list)
{
    std::vector<std::shared_ptr<CameraState>> plugged;
    std::istringstream cameras(list);
    for (std::string camera; std::getline(cameras, camera, ',');) {
        const size_t colon = camera.find(':');
        const bool gigE = colon != std::string::npos;
        if (gigE && camera.substr(colon) != ":gige")
            throw std::invalid_argument("unknown kind of camera: " + camera);
        CameraOptions options;
        const Sensor sensor = FindSensor(camera.substr(0, colon));
        options.sensorId = sensor.id;
        options.fastLink = sensor.hasFastLink && !gigE;
        plugged.push_back(Plug(options, gigE));
    }
    return plugged;
}

std::shared_ptr<Session> WorldState::SessionOf(const CameraState& camera) const
{
    const std::lock_guard lock(m_mutex);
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
        if (camera->gigE == gigE && camera->IsPluggedIn())
            list.push_back(camera->ListEntry());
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
    const auto camera = Find(gigE, index);
    const std::lock_guard lock(m_mutex);
    if (!camera || !camera->session.expired())
        return nullptr;
    auto session = std::make_shared<Session>(camera);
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
    if (m_recording)
        m_requests.push_back({code, {buffer.begin(), buffer.end()}});
    const auto own = m_overrides.find(code);
    if (own == m_overrides.end() || !own->second)
        return std::nullopt;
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
