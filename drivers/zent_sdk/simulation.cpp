/*
 * Lets tests set up and inspect the simulated cameras, interfaces and SDK calls from outside the
 * SDK. Nodes works on a set of features, Camera adds the state of one camera, and World resets and
 * fills the global state that the SDK's side reads. Methods take the turn before they touch any of
 * it. Those that may affect a waiting thread hold a Change, which wakes all sleepers at its end,
 * while plain reads hold just a Turn.
 */
#include "drivers/zent_sdk/simulation.h"

#include "drivers/zent_sdk/sdk/calls.h"
#include "drivers/zent_sdk/sdk/discovery.h"

#include <algorithm>

namespace zent_sim {
namespace {

// The included list expands to one string per function. Names under ZENT_UNUSED expand to nothing,
// so Fail rejects them.
constexpr std::string_view kFunctions[] = {
#define ZENT_FUNCTION(name, arguments) #name,
#define ZENT_UNUSED(name)
#include "zent/sdk_functions.inc"
};

// A turn after which the streams look at their cameras again.
struct Change : Turn
{
    Change() {}
    // This body runs before the base's destructor, so the others are woken while the turn is still
    // held.
    ~Change() { WakeAll(); }
};

// "PixelFormat/Mono8" gives the feature PixelFormat and the symbol "Mono8"; without a slash the
// symbol is empty and the feature itself is meant. The feature is a reference, so callers change
// the original.
std::pair<Feature&, std::string> Split(const Features& features, const std::string& name)
{
    const size_t slash = name.find('/');
    return {features[name.substr(0, slash)], slash == std::string::npos ? "" : name.substr(slash + 1)};
}

}

Nodes::Nodes(std::shared_ptr<Features> features) : m_features(std::move(features)) {}

int64_t Nodes::Integer(const std::string& name, const std::string& selected) const
{
    const Turn turn;
    return m_features->Int(name, selected);
}

double Nodes::Float(const std::string& name, const std::string& selected) const
{
    const Turn turn;
    return m_features->Real(name, selected);
}

std::string Nodes::Text(const std::string& name, const std::string& selected) const
{
    const Turn turn;
    return m_features->Text(name, selected);
}

void Nodes::Set(const std::string& name, const Value& value, const std::string& selected)
{
    const Change change;
    m_features->Set(name, value, selected);
}

void Nodes::Add(const std::string& name, const Value& value)
{
    const Change change;
    // In the order of Value's alternatives: 1.5 has index 1 and becomes a float. A change to Value
    // must be repeated here.
    constexpr ZENT_NODE_TYPE kTypes[] = {ZENT_NODE_TYPE_INTEGER, ZENT_NODE_TYPE_FLOAT, ZENT_NODE_TYPE_STRING};
    m_features->Add(name, kTypes[value.index()], value);
}

void Nodes::Remove(const std::string& name)
{
    const Change change;
    const auto [feature, symbol] = Split(*m_features, name);
    // A whole feature is only marked as hidden, while an entry is really erased below.
    if (symbol.empty())
        feature.hidden = true;
    std::erase_if(feature.entries, [wanted = symbol](auto& entry) { return entry.symbol == wanted; });
}

void Nodes::SetAccess(const std::string& name, Access access)
{
    const Change change;
    const auto [feature, symbol] = Split(*m_features, name);
    if (symbol.empty())
        feature.forcedAccess = access;
    // A symbol that no entry has changes nothing.
    for (Feature::Entry& entry : feature.entries) {
        if (entry.symbol == symbol)
            entry.access = access;
    }
}

// Also empties the feature's list of valid values, which would otherwise outlast the new limits.
void Nodes::SetLimits(const std::string& name, double minimum, double maximum, double step)
{
    const Change change;
    (*m_features)[name].Within(minimum, maximum, step).validValues.clear();
}

void Nodes::SetEntries(const std::string& name, const std::vector<std::string>& symbols)
{
    const Change change;
    Feature& feature = (*m_features)[name];
    std::vector<Feature::Entry> entries;
    for (const std::string& symbol : symbols) {
        const Feature::Entry* known = feature.FindEntry(symbol);
        // Known entries keep their values. New ones count on from the old number of entries: with
        // A=0 and B=1 before, the list B, C gives B=1 and C=2+1=3. The old entries are needed for
        // this until the loop is done.
        entries.push_back({symbol, known ? known->value : std::ssize(feature.entries) + std::ssize(entries)});
    }
    feature.entries = entries;
    // When the present value is no longer among the entries, the first symbol takes its place, and
    // all stored values are dropped. For an empty list, at(0) throws.
    if (!feature.FindEntry(m_features->Text(name))) {
        feature.values.clear();
        feature.Initially([first = symbols.at(0)](auto&) { return first; });
    }
}

void Nodes::Refuse(const std::string& name, bool refuse)
{
    const Change change;
    (*m_features)[name].refuses = refuse;
}

std::vector<std::string> Nodes::Writes() const
{
    const Turn turn;
    // Throws unless a log has been begun with emplace(), as World does for its interfaces and for
    // each camera it plugs.
    return m_features->writes.value();
}

void Nodes::ForgetWrites()
{
    const Change change;
    m_features->writes.emplace();
}

// The pointer to the features shares ownership of the whole camera state, so they stay valid as
// long as either is held.
Camera::Camera(std::shared_ptr<CameraState> state) : Nodes({state, &state->features}), m_state(state) {}

void Camera::Show(Scene scene)
{
    const Change change;
    // An empty scene is stored as null. A new one gets its own object, so whoever still holds the
    // old pointer keeps the old scene.
    m_state->scene = scene ? std::make_shared<Scene>(std::move(scene)) : nullptr;
}

void Camera::AddHotPixel(int x, int y)
{
    const Change change;
    m_state->hotPixels.emplace_back(x, y);
}

void Camera::ClockRate(double rate)
{
    const Change change;
    m_state->clockRate = rate;
}

void Camera::FramePeriod(std::chrono::microseconds period)
{
    const Change change;
    m_state->fixedPeriod = period;
}

void Camera::WaitForBuffers(bool wait)
{
    const Change change;
    m_state->waitsForBuffers = wait;
}

void Camera::IncompleteNext(uint32_t frames)
{
    const Change change;
    // Fates are appended, so calls add up: IncompleteNext(2) and then DropNext(1) leave two
    // incomplete frames followed by a dropped one.
    m_state->nextFates.insert(m_state->nextFates.end(), frames, Fate::Incomplete);
}

void Camera::DropNext(uint32_t frames)
{
    const Change change;
    m_state->nextFates.insert(m_state->nextFates.end(), frames, Fate::Dropped);
}

void Camera::UnderrunNext(uint32_t frames)
{
    const Change change;
    m_state->nextFates.insert(m_state->nextFates.end(), frames, Fate::FindsNoBuffer);
}

void Camera::DelayNext(std::chrono::milliseconds delay)
{
    const Change change;
    // Unlike the fates, a second delay replaces the first.
    m_state->nextDelay = delay;
}

void Camera::Silent(bool silent)
{
    const Change change;
    m_state->silent = silent;
}

uint64_t Camera::Exposed() const
{
    const Turn turn;
    return m_state->Exposed();
}

bool Camera::IsAcquiring() const
{
    const Turn turn;
    return m_state->IsAcquiring();
}

void Camera::Trigger(const std::string& line, std::chrono::microseconds width)
{
    const Change change;
    m_state->signals.Pulse(line, width);
}

void Camera::MissTrigger()
{
    const Change change;
    m_state->signals.MissTrigger();
}

void Camera::SetLine(const std::string& line, bool high)
{
    const Change change;
    m_state->signals.SetInput(line, high);
}

uint64_t Camera::Flashes(const std::string& line) const
{
    const Turn turn;
    return m_state->signals.Flashes(line);
}

void Camera::SetI2cRegister(uint8_t chip, uint16_t address, uint8_t value)
{
    const Change change;
    m_state->i2cChips[chip][address] = value;
}

uint8_t Camera::I2cRegister(uint8_t chip, uint16_t address) const
{
    const Turn turn;
    // A chip that has no register yet makes at() throw.
    return m_state->i2cChips.at(chip)[address];
}

std::vector<uint8_t> Camera::File(const std::string& name) const
{
    const Turn turn;
    return m_state->files[name];
}

void Camera::Unplug()
{
    const Change change;
    m_state->PowerOff();
}

void Camera::Replug()
{
    const Change change;
    m_state->PowerOn();
}

void Camera::UseElsewhere(bool used)
{
    const Change change;
    m_state->usedElsewhere = used;
}

void Camera::SetIpAddress(uint32_t address)
{
    const Change change;
    m_state->ip = {address, kHostMask, "ForceIP"};
}

void Camera::Disconnect()
{
    const Change change;
    // The state changes first, because TellOfLink is given nothing else to tell the new link from.
    m_state->linked = false;
    Interface::TellOfLink(*m_state);
}

void Camera::Reconnect()
{
    const Change change;
    m_state->linked = true;
    Interface::TellOfLink(*m_state);
}

bool Camera::IsOpen() const
{
    const Turn turn;
    return m_state->open;
}

std::string Camera::Serial() const
{
    const Turn turn;
    return m_state->options.serial;
}

World::World()
{
    const Change change;
    WorldState& world = Global<WorldState>();
    world.Clear();
    // Set after Clear, so that clearing can't undo it.
    world.furnished = true;
    for (const auto& [transport, adapter] : world.adapters)
        adapter->features.writes.emplace();
    Global<CallBook>() = {};
}

World::~World()
{
    const Change change;
    Global<WorldState>().Clear();
    Global<CallBook>() = {};
}

void World::PlugAll(const std::string& list)
{
    // Each camera is plugged in a turn of its own, so other threads may see only some of them for
    // a moment.
    for (const CameraOptions& options : ParseCameraList(list))
        Plug(options);
}

Camera& World::Plug(const CameraOptions& options)
{
    const Turn turn;
    const std::shared_ptr<CameraState> state = Global<WorldState>().Plug(options);
    state->features.writes.emplace();
    // The vector holds pointers, so the returned reference survives later plugging and lasts as
    // long as the World.
    return *m_cameras.emplace_back(std::make_unique<Camera>(state));
}

Nodes World::Interface(Transport transport) const
{
    const Turn turn;
    const std::shared_ptr<Adapter> adapter = Global<WorldState>().adapters[transport];
    return Nodes({adapter, &adapter->features});
}

void World::SetInterfacePresent(Transport transport, bool present)
{
    const Change change;
    Adapter& adapter = *Global<WorldState>().adapters[transport];
    if (!present) {
        for (const auto& camera : adapter.Cameras())
            camera->PowerOn(); // it ends what is open, and waits behind the interface
        // Raised on leaving only. Coming back doesn't lower it, so a count noted earlier no longer
        // matches.
        ++adapter.life;
    }
    adapter.present = present;
}

void World::SetProducers(const std::vector<ProducerFile>& files)
{
    const Change change;
    Global<WorldState>().producers = files;
}

void World::SetVersion(uint32_t major, uint32_t minor, uint32_t subminor)
{
    const Change change;
    Global<WorldState>().version = {major, minor, subminor};
}

void World::Fail(const std::string& function, const Fault& fault)
{
    const Change change;
    // A misspelt name throws before anything is stored. A second fault for the same function
    // replaces the first.
    if (!function.empty() && !std::ranges::count(kFunctions, function))
        throw std::invalid_argument("Nobody calls a function " + function);
    Global<CallBook>().faults[function] = fault;
}

void World::StopFailing()
{
    const Change change;
    // The number of failures so far is kept.
    Global<CallBook>().faults.clear();
}

uint32_t World::Failures() const
{
    const Turn turn;
    return Global<CallBook>().failures;
}

std::map<std::string, uint64_t> World::Calls() const
{
    const Turn turn;
    const auto& counts = Global<CallBook>().counts;
    // A copy, which the caller can read after the turn has ended.
    return {counts.begin(), counts.end()};
}

void World::ForgetCalls()
{
    const Change change;
    Global<CallBook>().counts.clear();
}

std::vector<std::string> World::Leftovers() const
{
    const Turn turn;
    return Global<Registry>().Leftovers();
}

uint64_t World::Calls(const std::string& function) const
{
    // Looks into the temporary copy, so a function never called gives 0 and leaves the call book
    // as it is.
    return Calls()[function];
}

}
