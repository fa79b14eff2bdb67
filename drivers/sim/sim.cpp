/*
 * Passes what tests ask of a camera or a world on to the state that the driver module works with.
 * Settings for images go through ChangeWishes, flaws, lens and registers to the electronics, and
 * faults in requests to the camera's own state. Plugging and triggers go through the world
 * instead, because they also concern the session that is open on the camera. A World makes its
 * state the current one while it lives and owns the Camera handles that it gives out.
 */
#include "drivers/sim/sim.h"

#include "drivers/sim/camera.h"
#include "drivers/sim/world.h"

#include <utility>

namespace sim {

Camera::Camera(std::shared_ptr<WorldState> world, std::shared_ptr<CameraState> state)
    : m_world(std::move(world)), m_state(std::move(state))
{
}

Camera::~Camera() = default;

void Camera::FramePeriod(std::chrono::microseconds period)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.period = period; });
}

void Camera::Pattern(sim::Pattern pattern)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.pattern = pattern; });
}

void Camera::Noise(double deviation)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.noise = deviation; });
}

void Camera::LoseNext(uint32_t frames)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.lost = frames; });
}

void Camera::FailNext(uint8_t code)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.failure = code; });
}

void Camera::SendChecksums(bool on)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.checksums = on; });
}

void Camera::DamageNext()
{
    m_state->ChangeWishes([](ImageWishes& wishes) { wishes.damaged = true; });
}

void Camera::Silent(bool silent)
{
    m_state->ChangeWishes([&](ImageWishes& wishes) { wishes.silent = silent; });
}

void Camera::Trigger()
{
    m_world->Trigger(*m_state);
}

uint32_t Camera::Delivered() const
{
    return m_state->delivered;
}

std::optional<Output> Camera::Programmed() const
{
    return m_state->electronics.Programmed();
}

void Camera::HotPixels(std::vector<Pixel> pixels)
{
    m_state->electronics.SetHotPixels(std::move(pixels));
}

void Camera::ColumnPattern(double strength)
{
    m_state->electronics.SetColumnPattern(strength);
}

void Camera::SharpestAt(double position)
{
    m_state->electronics.SharpestAt(position);
}

double Camera::LensPosition() const
{
    return m_state->electronics.LensPosition();
}

void Camera::FailRequest(uint32_t n, uint32_t status)
{
    // Only kStatusIoError stands for a lost request, whose repetition has to fail too; with
    // another status the last argument is false.
    m_state->FailRequest(n, status, status == kStatusIoError);
}

void Camera::LoseRequest(uint32_t n)
{
    // The same status as a lost request in FailRequest, but with false, so that the repetition
    // gets through.
    m_state->FailRequest(n, kStatusIoError, false);
}

void Camera::LoseAnswer(uint32_t n)
{
    m_state->LoseAnswer(n);
}

void Camera::FailInARow(uint32_t requests)
{
    m_state->FailInARow(requests);
}

std::vector<Request> Camera::Requests() const
{
    return m_state->Requests();
}

void Camera::ForgetRequests()
{
    m_state->ForgetRequests();
}

void Camera::Answer(uint32_t code, std::function<uint32_t(std::span<uint8_t>)> answer)
{
    m_state->Override(code, std::move(answer));
}

uint32_t Camera::Register(uint32_t device, uint32_t address) const
{
    return m_state->electronics.Register(device, address);
}

std::map<std::pair<uint32_t, uint32_t>, uint32_t> Camera::Registers() const
{
    return m_state->electronics.AllRegisters();
}

void Camera::SetRegister(uint32_t device, uint32_t address, uint32_t value)
{
    m_state->electronics.FixRegister(device, address, value);
}

void Camera::WriteMemory(uint32_t kind, uint32_t address, std::span<const uint8_t> data)
{
    std::vector<uint8_t> copy(data.begin(), data.end());
    // Memory takes one buffer for both directions and the caller's data is const, so it gets a
    // copy.
    m_state->Memory(kind, address, copy, true);
}

std::vector<uint8_t> Camera::ReadMemory(uint32_t kind, uint32_t address, uint32_t size) const
{
    std::vector<uint8_t> data(size);
    m_state->Memory(kind, address, data, false);
    return data;
}

void Camera::Unplug()
{
    m_world->PullOut(*m_state);
}

void Camera::Replug()
{
    m_world->Replug(*m_state);
}

void Camera::Replug(UsbPort port)
{
    // The port changes while the camera is out, so that it comes back on the new one. Replug pulls
    // out once more by itself, so the library is signalled for both steps.
    Unplug();
    m_state->MoveTo(port);
    Replug();
}

bool Camera::InUse() const
{
    return m_state->InUse();
}

uint32_t Camera::DeviceId() const
{
    constexpr uint32_t firstGigE = 1000;
    // Indices count from 1 for USB and GigE separately; the offset keeps them apart, as index 2
    // gives 2 on USB and 1002 on GigE.
    return m_state->index + (m_state->gigE ? firstGigE : 0);
}

World::World() : m_state(std::make_shared<WorldState>(true))
{
    EnterWorld(m_state);
}

World::~World()
{
    // The cameras go while this world is still the current one; only then does the library get
    // back the world that it sees without tests.
    m_state->End();
    EnterWorld(nullptr);
}

Camera& World::Plug(const CameraOptions& options)
{
    // The vector holds pointers, so the returned reference stays valid when later cameras make the
    // vector grow.
    return *m_cameras.emplace_back(std::make_unique<Camera>(m_state, m_state->Plug(options, false)));
}

Camera& World::PlugGigE(const CameraOptions& options)
{
    return *m_cameras.emplace_back(std::make_unique<Camera>(m_state, m_state->Plug(options, true)));
}

void World::PlugAll(const std::string& list)
{
    for (auto& camera : m_state->Plug(list))
        m_cameras.push_back(std::make_unique<Camera>(m_state, std::move(camera)));
}

void World::Answer(uint32_t code, std::function<uint32_t(std::span<uint8_t>)> answer)
{
    m_state->Override(code, std::move(answer));
}

std::vector<Request> World::Requests() const
{
    return m_state->Requests();
}

}
