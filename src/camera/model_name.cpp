#include "camera/model_name.h"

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
    {0x40, "KA", "KP", false},         {0x41, "KC", nullptr, false}, {0x60, "KA", nullptr, true},
    {0x62, "KB", nullptr, true},       {0x64, "KG", nullptr, true},  {0x65, "KE", nullptr, true},
    {0x81, "KA", "KP", false},         {0x82, "KB", nullptr, false}, {0x84, "KG", nullptr, false},
    {0x86, "KA PoE", "KP PoE", false}, {0x87, "KQ", nullptr, false}, {0x88, "KR", nullptr, false},
    {0x8A, "KH", nullptr, false},      {0x8B, "KA", nullptr, false}, {0x8C, "KG", nullptr, false},
};

}

std::string ModelName(const CDrvQueueMgr& board, ModelCode code, Spectrum spectrum, const char* suffix)
{
    BoardName found{0, board.IsGigEBoard() ? "KD" : "", nullptr, false};
    for (const BoardName& row : kBoards)
        if (board.IsBoardType(row.type))
            found = row;

    std::string name = board.IsGigEBoard() ? code.gige : code.usb;
    name += found.newerSensor && board.IsSensorFamily(0x500) ? found.newerSensor : found.name;
    name += spectrum == Spectrum::Color ? "-C" : spectrum == Spectrum::Mono ? "-M" : "-NIR";
    name += suffix;
    // The third character tells the interface: 1 is USB 2, 3 is USB 3.
    if (found.usb3 && name.size() > 3 && name[2] == '1')
        name[2] = '3';
    return name;
}
