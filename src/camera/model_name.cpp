/*
 * Builds a camera's name from the model code, the board's series, the kind of sensor and the
 * suffix, in that order. The series comes from a table searched by board type. On a USB 3 board
 * "VY122" with KB and a colour sensor first gives "VY122KB-C" and then "VY322KB-C".
 */
#include "camera/model_name.h"

#include "base/board_types.h"
#include "link/queue.h"

namespace {

struct BoardName
{
    uint8_t type;
    const char* name;
    const char* newerSensor; // for sensor ids from 0x500 to 0x5FF; null: the same
    bool usb3;
};

constexpr BoardName kBoards[]{
    {board::kUsb2KA, "KA", "KP", false},       {board::kUsb2KC, "KC", nullptr, false},
    {board::kUsb3KA, "KA", nullptr, true},     {board::kUsb3KB, "KB", nullptr, true},
    {board::kUsb3KG, "KG", nullptr, true},     {board::kUsb3KE, "KE", nullptr, true},
    {board::kGigEKA, "KA", "KP", false},       {board::kGigEKB, "KB", nullptr, false},
    {board::kGigEKG, "KG", nullptr, false},    {board::kGigEPoE, "KA PoE", "KP PoE", false},
    {board::kGigEKQ, "KQ", nullptr, false},    {board::kRobotic, "KR", nullptr, false},
    {board::kNewGigEKH, "KH", nullptr, false}, {board::kNewGigEKA, "KA", nullptr, false},
    {board::kNewGigEKG, "KG", nullptr, false},
};

}

std::string ModelName(const Board& board, ModelCode code, Spectrum spectrum, const char* suffix)
{
    // Stays in force when no row fits: a GigE board is then named KD, another board gets no
    // series.
    BoardName found{0, board.IsGigE() ? "KD" : "", nullptr, false};
    for (const BoardName& row : kBoards)
        if (board.Is(row.type))
            found = row;

    // The chosen code must not be null, since a string is built from it.
    std::string name = board.IsGigE() ? code.gige : code.usb;
    name += found.newerSensor && board.sensorId >> 8 == 5 ? found.newerSensor : found.name;
    name += spectrum == Spectrum::Color ? "-C" : spectrum == Spectrum::Mono ? "-M" : "-NIR";
    name += suffix;
    // The third character tells the interface: 1 is USB 2, 3 is USB 3.
    if (found.usb3 && name.size() > 3 && name[2] == '1')
        name[2] = '3';
    return name;
}
