/*
 * Converts between the temperature of a glowing body and its colour in one of five colour spaces.
 * TemperatureToRgb sums Planck's law over the visible wavelengths into XYZ, goes through the
 * inverse matrix of the space to linear RGB and applies the gamma. RgbToTemperature undoes gamma
 * and matrix, then looks in the CIE 1960 diagram for the two isotherms around the colour. The
 * first conversion from a temperature builds the wavelength weights, which later ones share.
 */
#include "device/automatic/light_color.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <limits>

namespace ColorTemperature {

namespace {

using Vector = std::array<double, 3>;
using Matrix = std::array<Vector, 3>; // by row

// Colour matching functions of the CIE 1931 standard observer (2 degrees): x, y and z from 360 to 830 nm.
constexpr int kFirstWavelength = 360, kLastWavelength = 829, kWavelengthStep = 5; // nm
// Row i belongs to 360 + 5 * i nm: row 39 is 555 nm, where y reaches its peak of 1.
// InterpolateObserver derives the wavelength from the position, so no row may be left out.
constexpr Vector kObserver[] = {
    {0.0001299, 3.917e-06, 0.0006061},
    {0.0002321, 6.965e-06, 0.001086},
    {0.0004149, 1.239e-05, 0.001946},
    {0.0007416, 2.202e-05, 0.003486},
    {0.001368, 3.9e-05, 0.006450001},
    {0.002236, 6.4e-05, 0.01054999},
    {0.004243, 0.00012, 0.02005001},
    {0.00765, 0.000217, 0.03621},
    {0.01431, 0.000396, 0.06785001},
    {0.02319, 0.00064, 0.1102},
    {0.04351, 0.00121, 0.2074},
    {0.07763, 0.00218, 0.3713},
    {0.13438, 0.004, 0.6456},
    {0.21477, 0.0073, 1.03905},
    {0.2839, 0.0116, 1.3856},
    {0.3285, 0.01684, 1.62296},
    {0.34828, 0.023, 1.74706},
    {0.34806, 0.0298, 1.7826},
    {0.3362, 0.038, 1.77211},
    {0.3187, 0.048, 1.7441},
    {0.2908, 0.06, 1.6692},
    {0.2511, 0.0739, 1.5281},
    {0.19536, 0.09098, 1.28764},
    {0.1421, 0.1126, 1.0419},
    {0.09564, 0.13902, 0.8129501},
    {0.05795001, 0.1693, 0.6162},
    {0.03201, 0.20802, 0.46518},
    {0.0147, 0.2586, 0.3533},
    {0.0049, 0.323, 0.272},
    {0.0024, 0.4073, 0.2123},
    {0.0093, 0.503, 0.1582},
    {0.0291, 0.6082, 0.1117},
    {0.06327, 0.71, 0.07824999},
    {0.1096, 0.7932, 0.05725001},
    {0.1655, 0.862, 0.04216},
    {0.2257499, 0.9148501, 0.02984},
    {0.2904, 0.954, 0.0203},
    {0.3597, 0.9803, 0.0134},
    {0.4334499, 0.9949501, 0.008749999},
    {0.5120501, 1, 0.005749999},
    {0.5945, 0.995, 0.0039},
    {0.6784, 0.9786, 0.002749999},
    {0.7621, 0.952, 0.0021},
    {0.8425, 0.9154, 0.0018},
    {0.9163, 0.87, 0.001650001},
    {0.9786, 0.8163, 0.0014},
    {1.0263, 0.757, 0.0011},
    {1.0567, 0.6949, 0.001},
    {1.0622, 0.631, 0.0008},
    {1.0456, 0.5668, 0.0006},
    {1.0026, 0.503, 0.00034},
    {0.9384, 0.4412, 0.00024},
    {0.8544499, 0.381, 0.00019},
    {0.7514, 0.321, 0.0001},
    {0.6424, 0.265, 4.999999e-05},
    {0.5419, 0.217, 3e-05},
    {0.4479, 0.175, 2e-05},
    {0.3608, 0.1382, 1e-05},
    {0.2835, 0.107, 0},
    {0.2187, 0.0816, 0},
    {0.1649, 0.061, 0},
    {0.1212, 0.04458, 0},
    {0.0874, 0.032, 0},
    {0.0636, 0.0232, 0},
    {0.04677, 0.017, 0},
    {0.0329, 0.01192, 0},
    {0.0227, 0.00821, 0},
    {0.01584, 0.005723, 0},
    {0.01135916, 0.004102, 0},
    {0.008110916, 0.002929, 0},
    {0.005790346, 0.002091, 0},
    {0.004109457, 0.001484, 0},
    {0.002899327, 0.001047, 0},
    {0.00204919, 0.00074, 0},
    {0.001439971, 0.00052, 0},
    {0.0009999493, 0.0003611, 0},
    {0.0006900786, 0.0002492, 0},
    {0.0004760213, 0.0001719, 0},
    {0.0003323011, 0.00012, 0},
    {0.0002348261, 8.48e-05, 0},
    {0.0001661505, 6e-05, 0},
    {0.000117413, 4.24e-05, 0},
    {8.307527e-05, 3e-05, 0},
    {5.870652e-05, 2.12e-05, 0},
    {4.150994e-05, 1.499e-05, 0},
    {2.935326e-05, 1.06e-05, 0},
    {2.067383e-05, 7.4657e-06, 0},
    {1.455977e-05, 5.2578e-06, 0},
    {1.025398e-05, 3.7029e-06, 0},
    {7.221456e-06, 2.6078e-06, 0},
    {5.085868e-06, 1.8366e-06, 0},
    {3.581652e-06, 1.2934e-06, 0},
    {2.522525e-06, 9.1093e-07, 0},
    {1.776509e-06, 6.4153e-07, 0},
    {1.251141e-06, 4.5181e-07, 0},
};

// Robertson's lines of equal temperature in the CIE 1960 diagram.
struct Isotherm
{
    // Equal steps in mired are far more even to the eye and in the diagram than equal steps in
    // kelvin, which is why the interpolation runs on this value.
    double mired; // 1e6 / kelvin
    // A point on the line and the line's rise, dv / du.
    double u, v, slope;
};

// Sorted from hot to cool, as the search compares neighbours: 0 mired is an infinite temperature,
// 600 mired about 1667 K. The spacing widens from 10 to 25 mired after 100.
constexpr Isotherm kIsotherms[] = {
    {0, 0.18006, 0.26352, -0.24341},   {10, 0.18066, 0.26589, -0.25479},  {20, 0.18133, 0.26846, -0.26876},
    {30, 0.18208, 0.27119, -0.28539},  {40, 0.18293, 0.27407, -0.30470},  {50, 0.18388, 0.27709, -0.32675},
    {60, 0.18494, 0.28021, -0.35156},  {70, 0.18611, 0.28342, -0.37915},  {80, 0.18740, 0.28668, -0.40955},
    {90, 0.18880, 0.28997, -0.44278},  {100, 0.19032, 0.29326, -0.47888}, {125, 0.19462, 0.30141, -0.58204},
    {150, 0.19962, 0.30921, -0.70471}, {175, 0.20525, 0.31647, -0.84901}, {200, 0.21142, 0.32312, -1.0182},
    {225, 0.21807, 0.32909, -1.2168},  {250, 0.22511, 0.33439, -1.4512},  {275, 0.23247, 0.33904, -1.7298},
    {300, 0.24010, 0.34308, -2.0637},  {325, 0.24792, 0.34655, -2.4681},  {350, 0.25591, 0.34951, -2.9641},
    {375, 0.26400, 0.35200, -3.5814},  {400, 0.27218, 0.35407, -4.3633},  {425, 0.28039, 0.35577, -5.3762},
    {450, 0.28863, 0.35714, -6.7262},  {475, 0.29685, 0.35823, -8.5955},  {500, 0.30505, 0.35907, -11.324},
    {525, 0.31320, 0.35968, -15.628},  {550, 0.32129, 0.36011, -23.325},  {575, 0.32931, 0.36038, -40.770},
    {600, 0.33724, 0.36051, -116.45},
};

// What leads from encoded RGB to XYZ: first the power function, then the matrix.
struct ColorSpace
{
    // Decoding raises a value to this power, encoding to its reciprocal. It is a plain power
    // without a linear part near black.
    double gamma;
    // Rows give X, Y and Z, columns the shares of linear red, green and blue.
    Matrix toXyz;
};

// SpaceOf picks entries by position, so a new space goes to the end or the indices there change
// with it.
constexpr ColorSpace kColorSpaces[] = {
    {2.2,
     {{{0.4360747, 0.3850649, 0.1430804},
       {0.2225045, 0.7168786, 0.0606169},
       {0.0139322, 0.0971045, 0.7141733}}}},
    {2.2,
     {{{0.4124564, 0.3575761, 0.1804375},
       {0.2126729, 0.7151522, 0.0721750},
       {0.0193339, 0.1191920, 0.9503041}}}},
    {2.2,
     {{{0.4887180, 0.3106803, 0.2006017},
       {0.1762044, 0.8129847, 0.0108109},
       {0.0000000, 0.0102048, 0.9897952}}}},
    {1.8,
     {{{0.6502043, 0.1780774, 0.1359384},
       {0.3202499, 0.6020711, 0.0776791},
       {0.0000000, 0.0678390, 0.7573710}}}},
    {2.2,
     {{{0.5767309, 0.1855540, 0.1881852},
       {0.2973769, 0.6273491, 0.0752741},
       {0.0270343, 0.0706872, 0.9911085}}}},
};

const ColorSpace& SpaceOf(ColorModel model)
{
    // The model comes from a cast and may be a value without a case of its own; such values get
    // the first space, as SrgbD50 does.
    switch (model) {
    case Srgb:
        return kColorSpaces[1];
    case CieRgb:
        return kColorSpaces[2];
    case EciRgb:
        return kColorSpaces[3];
    case AdobeRgb:
        return kColorSpaces[4];
    default:
        return kColorSpaces[0];
    }
}

Vector operator*(const Matrix& matrix, const Vector& vector)
{
    Vector product{};
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column)
            product[row] += matrix[row][column] * vector[column];
    return product;
}

// Divides the adjugate by the determinant. The matrix must not be singular, which holds for the
// ones in kColorSpaces.
Matrix Inverse(const Matrix& m)
{
    Matrix inverse;
    for (int row = 0; row < 3; ++row)
        for (int column = 0; column < 3; ++column) {
            // Taking the indices in a circle gives the cofactors their signs, so none has to be
            // negated. Row and column are exchanged at the same time: the element at 0, 1 is
            // m[2][1] * m[0][2] - m[2][2] * m[0][1].
            const int a = (column + 1) % 3, b = (column + 2) % 3, c = (row + 1) % 3, d = (row + 2) % 3;
            inverse[row][column] = m[a][c] * m[b][d] - m[a][d] * m[b][c];
        }
    // The first column of the adjugate already holds the cofactors of the matrix's first row.
    const double determinant = m[0][0] * inverse[0][0] + m[0][1] * inverse[1][0] + m[0][2] * inverse[2][0];
    for (Vector& row : inverse)
        for (double& element : row)
            element /= determinant;
    return inverse;
}

// Drops brightness and keeps the ratios. The sum must not be 0, or the elements become NaN or
// infinite.
Vector ScaledToOne(Vector vector)
{
    const double sum = vector[0] + vector[1] + vector[2];
    for (double& element : vector)
        element /= sum;
    return vector;
}

// The observer's table by nanometre: a cubic through the four rows around each wavelength.
std::array<Vector, kLastWavelength - kFirstWavelength + 1> InterpolateObserver()
{
    std::array<Vector, kLastWavelength - kFirstWavelength + 1> rows;
    for (int nm = 0; nm < int(rows.size()); ++nm) {
        const int last = int(std::size(kObserver)) - 4;
        // Puts the wavelength between the second and third of the four rows, except at the ends.
        // 372 nm is nm = 12: first is 1 and at is 1.4, between the rows of 370 and 375 nm. At 829
        // nm first stops at 91 and at is 2.8.
        const int first = std::min(std::max(nm / kWavelengthStep - 1, 0), last);
        const double at = double(nm) / kWavelengthStep - first;
        rows[nm] = {};
        for (int i = 0; i < 4; ++i) {
            // Lagrange's weight: 1 at the row's own position and 0 at the other three, so
            // wavelengths that are in the table keep its values.
            double weight = 1;
            for (int j = 0; j < 4; ++j)
                weight *= i == j ? 1 : (at - j) / (i - j);
            for (int k = 0; k < 3; ++k)
                rows[nm][k] += weight * kObserver[first + i][k];
        }
    }
    return rows;
}

constexpr double MetresOf(int nm)
{
    return nm * 1e-9;
}

// Planck's law, seen by the standard observer. The part of it that no temperature changes is worked out once.
Vector XyzOfTemperature(double kelvin)
{
    // Only the ratios of X, Y and Z are used by the caller, so c1 and the width of a wavelength
    // step cancel out.
    constexpr double c1 = 1.1904789743273772e-16, c2 = 0.0144; // 2hc^2 and, rounded, hc/k
    // Initialised at the first call; the language makes other threads wait until it is complete.
    static const auto weights = [] {
        auto rows = InterpolateObserver();
        for (int nm = kFirstWavelength; nm <= kLastWavelength; ++nm)
            for (double& weight : rows[nm - kFirstWavelength])
                weight *= c1 / std::pow(MetresOf(nm), 5);
        return rows;
    }();
    Vector xyz{};
    for (int nm = kFirstWavelength; nm <= kLastWavelength; ++nm) {
        // The exponent runs from 20 at 360 nm and 2000 K down to about 0.87 at 829 nm and 19999 K;
        // expm1 subtracts the 1 without losing digits.
        const double attenuation = std::expm1(c2 / (MetresOf(nm) * kelvin));
        for (int i = 0; i < 3; ++i)
            xyz[i] += weights[nm - kFirstWavelength][i] / attenuation;
    }
    return xyz;
}

}

std::optional<Rgb> TemperatureToRgb(uint32_t kelvin, ColorModel model)
{
    if (kelvin < kLowestTemperature || kelvin > kHighestTemperature)
        return std::nullopt;
    const ColorSpace& space = SpaceOf(model);
    // Scaling comes before the gamma, since the parts add up to 1 in linear light and no longer do
    // so once encoded.
    const Vector linear = ScaledToOne(Inverse(space.toXyz) * XyzOfTemperature(kelvin));
    const auto encode = [&](double value) { return std::pow(value, 1 / space.gamma); };
    return Rgb{encode(linear[0]), encode(linear[1]), encode(linear[2])};
}

std::optional<uint32_t> RgbToTemperature(const Rgb& color, ColorModel model)
{
    const ColorSpace& space = SpaceOf(model);
    const auto decode = [&](double value) { return std::pow(value, space.gamma); };
    // Brightness cancels out here, so colours that differ by a common factor before encoding get
    // the same temperature.
    const Vector linear = ScaledToOne({decode(color.red), decode(color.green), decode(color.blue)});
    const auto [x, y, z] = ScaledToOne(space.toXyz * linear);
    // The standard's projection from XYZ to u and v; a common factor of x, y and z has no effect
    // on it.
    const double scale = x + 15 * y + 3 * z;
    const double u = 4 * x / scale, v = 6 * y / scale;

    // The temperature lies between the two neighbouring lines that have the colour on opposite sides.
    const auto distance = [&](const Isotherm& line) { return v - line.v - line.slope * (u - line.u); };
    for (size_t i = 1; i < std::size(kIsotherms); ++i) {
        const Isotherm &before = kIsotherms[i - 1], &after = kIsotherms[i];
        // The sign tells on which side of the line the colour lies. Equal signs mean that it is
        // not between these two; a NaN passes through the whole loop and ends as none.
        const double d0 = distance(before), d1 = distance(after);
        if (std::isnan(d0) || (d0 < 0) == (d1 < 0))
            continue;
        // The vertical distance becomes a perpendicular one, or steep lines would weigh too much.
        const double from0 = d0 / std::hypot(1, before.slope), from1 = d1 / std::hypot(1, after.slope);
        // The signs differ, so the divisor is the sum of both distances. From 0.001 after 200
        // mired and -0.003 before 225 mired, a quarter of the way gives 206.25 mired, or 4848 K.
        const double mired = before.mired + (after.mired - before.mired) * from0 / (from0 - from1);
        const double kelvin = 1e6 / mired;
        // A colour exactly on the line of 0 mired gives infinity, which doesn't fit into an
        // integer.
        return kelvin < std::numeric_limits<int32_t>::max() ? uint32_t(kelvin)
                                                            : std::numeric_limits<int32_t>::max();
    }
    return std::nullopt;
}

}
