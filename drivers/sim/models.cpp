/*
 * Builds one table of sensors from the rows of the chip groups, finds sensors in it and fits
 * boards to the options. Sensors collects the table at its first call, walking the groups from
 * ChipGroup::first. Both forms of FindSensor search it, and ChooseBoard starts from a board of the
 * model and lays the options over it.
 */
#include "drivers/sim/models.h"

#include "drivers/sim/chip.h"
#include "drivers/sim/sim.h"

#include <algorithm>
#include <charconv>
#include <list>
#include <set>
#include <stdexcept>
#include <string_view>

namespace sim {
namespace {

// A board tells its sensor by the id alone. With a shared one the build ends here, where it lists the tests.
void RefuseSharedIds(std::vector<Sensor> sensors)
{
    // The vector is a copy, so the caller's order stays as it was. Sorting brings equal ids
    // together, which adjacent_find needs.
    std::ranges::sort(sensors, {}, &Sensor::id);
    const auto first = std::ranges::adjacent_find(sensors, {}, &Sensor::id);
    if (first != sensors.end())
        throw std::logic_error("two rows have the sensor id " + std::to_string(first->id) + ": " +
                               first[0].FullName() + " and " + first[1].FullName());
}

std::vector<Sensor> CollectSensors()
{
    // A list doesn't move its elements as it grows, and this one is never deleted, so the model
    // pointers of the sensors stay valid.
    static auto& models = *new std::list<Model>;
    std::vector<Sensor> sensors;
    for (const ChipGroup* group = ChipGroup::first; group; group = group->next) {
        for (Model& row : group->rows()) {
            const Model& model = models.emplace_back(std::move(row));
            for (const uint16_t id : model.colourIds)
                sensors.push_back({id, true, &model});
            for (const uint16_t id : model.monoIds)
                sensors.push_back({id, false, &model});
        }
    }
    RefuseSharedIds(sensors);
    std::ranges::stable_sort(sensors, {},
                             [](const Sensor& sensor) { return std::string_view(sensor.model->name); });
    return sensors;
}

std::string AllNames()
{
    // A name that several ids share is told once.
    std::set<std::string> names;
    for (const Sensor& sensor : Sensors())
        names.insert(sensor.FullName());
    std::string text;
    for (const std::string& name : names)
        text += (text.empty() ? "" : ", ") + name;
    return text;
}

bool HasBoard(const Model& model, bool gigE)
{
    return std::ranges::find(model.boards, gigE, &Board::IsGigE) != model.boards.end();
}

// The row's board that comes closest; the first of equal ones.
Board ClosestBoard(const Model& model, const CameraOptions& options, bool gigE)
{
    constexpr uint8_t usualUsb = 0x60, usualGigE = 0x84;
    if (!HasBoard(model, gigE))
        return {.type = gigE ? usualGigE : usualUsb};
    // Tuples compare from the left: the kind of board outranks the type, and the type outranks the
    // fast link. HasBoard has ruled out an empty list.
    return *std::ranges::max_element(model.boards, {}, [&](const Board& board) {
        return std::tuple(board.IsGigE() == gigE, board.type == options.boardType,
                          options.fastLink && board.fastLink);
    });
}

}

std::span<const Sensor> Sensors()
{
    static const auto& sensors = *new std::vector<Sensor>(CollectSensors());
    return sensors;
}

Sensor FindSensor(uint16_t id)
{
    static const Model& unknown = *new Model;
    const auto known = std::ranges::find(Sensors(), id, &Sensor::id);
    // An id without a row gets the default Model; 7 would be a colour sensor, 8 a mono one.
    return known != Sensors().end() ? *known : Sensor{id, id % 2 == 1, &unknown};
}

Sensor FindSensor(const std::string& name, bool gigE)
{
    uint16_t id = 0;
    const char* end = name.data() + name.size();
    // Only digits up to the end make an id; a text such as "87x" is looked up as a name.
    if (std::from_chars(name.data(), end, id).ptr == end && !name.empty())
        return FindSensor(id);

    std::vector<Sensor> named;
    std::ranges::copy_if(Sensors(), std::back_inserter(named), [&](const Sensor& sensor) {
        return name == sensor.model->name || name == sensor.FullName();
    });
    if (named.empty())
        throw std::invalid_argument("unknown sensor: " + name + "; there are " + AllNames());
    // The id is negated so that the lowest wins: of 8, 11 and 13, all with a fitting board, 11 is
    // taken.
    return *std::ranges::max_element(named, {}, [&](const Sensor& sensor) {
        return std::tuple(HasBoard(*sensor.model, gigE), sensor.id % 2, -sensor.id);
    });
}

Board ChooseBoard(const Model& model, const CameraOptions& options, bool gigE)
{
    Board board = options.board.value_or(ClosestBoard(model, options, gigE));
    // Set after the choice, since the row may have no board of this type.
    if (options.boardType)
        board.type = options.boardType;
    if (options.fastLink && !board.fastLink) {
        const Board fast = FastBoard(board.type);
        board.fastLink = true;
        board.blockStatus = fast.blockStatus;
        board.blockFlags = fast.blockFlags;
    }
    // These come last and so override what the fast link has set. Given capabilities replace those
    // of board and model instead of adding to them.
    board.blockStatus = options.blockStatus.value_or(board.blockStatus);
    board.blockFlags = options.blockFlags.value_or(board.blockFlags);
    board.capabilities = options.capabilities.value_or(board.capabilities | model.capabilities);
    return board;
}

}
