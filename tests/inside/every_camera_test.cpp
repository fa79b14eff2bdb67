// What every camera can do, tried with each sensor of the simulator's rows and seen in its images.
#include "base/sensor_family.h"
#include "tests/inside/camera_steps.h"

#include <cctype>
#include <fstream>
#include <map>
#include <set>

namespace {

// One test: a sensor, the index of a board in its model's list, and whether CameraSteps is to use
// the whole image.
struct Case
{
    sim::Sensor sensor;
    size_t board; // in its row
    bool takesWholeImage;

    friend void PrintTo(const Case& tried, std::ostream* out) { *out << tried.sensor.id; }
};

// Each sensor on the usual USB and GigE boards of its row. The other boards go round among the row's sensors.
std::vector<Case> Cases()
{
    std::vector<Case> cases;
    // Counts the sensors met so far of each model, so `turn` is a sensor's place in its row, from
    // 0.
    std::map<const sim::Model*, size_t> turns;
    for (const sim::Sensor& sensor : sim::Sensors()) {
        const std::vector<sim::Board>& boards = sensor.model->boards;
        const size_t sensors = sensor.model->monoIds.size() + sensor.model->colourIds.size();
        const size_t turn = turns[sensor.model]++;
        std::set<bool> kinds;
        for (size_t n = 0; n < boards.size(); ++n) {
            const bool isUsual = kinds.insert(boards[n].IsGigE()).second;
            // With two sensors and five boards, where 0 is USB and 1 is GigE, both sensors get 0
            // and 1, the first also 2 and 4, the second also 3. The whole image is taken on board
            // 0 by sensors with an even turn, and on the first board of the other kind by those
            // with an odd one.
            if (isUsual || n % sensors == turn)
                cases.push_back({sensor, n, isUsual && (n == 0) == (turn % 2 == 0)});
        }
    }
    return cases;
}

// imx249_550_board2_60
std::string NameOf(const testing::TestParamInfo<Case>& info)
{
    const auto& [sensor, board, whole] = info.param;
    std::ostringstream text;
    // The type is widened to int because a byte would print as a character. std::hex comes last so
    // that id and board stay decimal.
    text << sensor.model->name << '_' << sensor.id << "_board" << board << '_' << std::hex
         << int{sensor.model->boards[board].type};
    std::string name = text.str();
    // GoogleTest allows only letters, digits and underscores in these names. The unsigned char
    // keeps isalnum within its defined range.
    std::ranges::replace_if(
        name, [](unsigned char letter) { return !std::isalnum(letter); }, '_');
    return name;
}

struct EveryCamera : CameraSteps, testing::WithParamInterface<Case>
{
    // GetParam is static, so it may be called here before the WithParamInterface base is built.
    EveryCamera()
        : CameraSteps({*GetParam().sensor.model, GetParam().sensor.colour, GetParam().takesWholeImage})
    {
    }
};

TEST_P(EveryCamera, Works)
{
    const Case& tried = GetParam();
    ASSERT_NO_FATAL_FAILURE(OpenSensor({.sensorId = tried.sensor.id, .board = model.boards[tried.board]}));
    double off = 0; // a sensor that controls its exposure itself does so from the start
    for (const int32_t function :
         {VY_AUTO_SET_SENSOR_BOTH, VY_AUTO_SET_SENSOR_EXPOSURE, VY_AUTO_SET_SENSOR_GAIN})
        vy_SetAutoParameter(handle, function, &off, nullptr);
    // A model that skips all steps is still opened and closed.
    if (model.skips != sim::step::All)
        RunAll();
    Close();
    EXPECT_FALSE(camera->InUse());
}

INSTANTIATE_TEST_SUITE_P(, EveryCamera, testing::ValuesIn(Cases()), NameOf);

TEST(SimulatorRows, HaveAllThatASensorNeeds)
{
    std::ifstream file(VYRA_README);
    const std::string readme(std::istreambuf_iterator<char>(file), {});
    for (const sim::Sensor& sensor : sim::Sensors()) {
        const std::string name = sensor.model->name;
        SCOPED_TRACE(name + ", id " + std::to_string(sensor.id));
        EXPECT_FALSE(sensor.model->boards.empty());
        EXPECT_NE(FamilyOf(sensor.id), SensorFamily::None) << "no model below src/camera has this id";
        // The backticks keep a name from being found inside a longer one. If the file can't be
        // read, the text is empty and every row fails here.
        EXPECT_TRUE(readme.find('`' + name + '`') != std::string::npos) << "README.md doesn't list it";
    }
}

TEST(SimulatorRows, AreNamedWhenANameIsWrong)
{
    sim::World world;
    try {
        world.PlugAll("imx942");
        // Reached only if nothing was thrown. The message has to list the names that would have
        // worked.
        FAIL();
    } catch (const std::invalid_argument& error) {
        EXPECT_NE(std::string(error.what()).find("imx249-color, imx249-mono"), std::string::npos);
    }
}

}
