/*
 * Prints a timing structure as C++ source: a class derived from CCcdTimingStructure whose
 * constructor assigns the members one after another. WriteTimingStructureSource sets the frame and
 * calls a Write overload for each larger part. These build the member names and end up in Assign,
 * which prints one statement per value and leaves the form of the value to operator<<. Texts have
 * to be wrapped in Quoted to come out as string literals.
 */
#include "camera/ccd/timing_source_writer.h"

#include <ostream>
#include <sstream>
#include <string>

namespace ccd {

namespace {

using Structure = CCcdTimingStructure;

// The text ends up in a string literal of the generated source, so it must not contain quotation
// marks, backslashes or line breaks.
struct Quoted // as it is, without escapes
{
    std::string_view text;
};

std::ostream& operator<<(std::ostream& out, Quoted quoted)
{
    return out << '"' << quoted.text << '"';
}

// This and the operators below print a call with the values in a fixed order, so the names they
// print must be defined where the generated source is compiled.
std::ostream& operator<<(std::ostream& out, const SgSequenceDef& gate)
{
    return out << "SG_SEQUENCE_DEF(" << Quoted{gate.comment} << ", " << gate.s32Pol << ", " << gate.s32Tog1
               << ", " << gate.s32Tog2 << ")";
}

// Prints however many values there are. The first sequence of kIcx204 gives V_SEQUENCE_DEF("R0
// V1", 0, 0, 100, 200, 650, 1300, 1).
std::ostream& operator<<(std::ostream& out, const VSequenceDef& sequence)
{
    out << "V_SEQUENCE_DEF(" << Quoted{sequence.comment};
    for (int32_t value : sequence.values)
        out << ", " << value;
    return out << ")";
}

std::ostream& operator<<(std::ostream& out, const VSeqDef& sequence)
{
    return out << "VSEQ_DEF(" << Quoted{sequence.comment} << ", " << sequence.s32Tog1 << ", "
               << sequence.s32Tog2 << ", " << sequence.s32Tog3 << ", " << sequence.s32Len << ")";
}

// The sequence comes first, then polarity and start: output 1 in R0 of kIcx204 gives V_DEF("", 1,
// 0, 85).
std::ostream& operator<<(std::ostream& out, const VDef& output)
{
    return out << "V_DEF(" << Quoted{output.comment} << ", " << output.s32Seq << ", " << output.s32Pol << ", "
               << output.s32Start << ")";
}

std::ostream& operator<<(std::ostream& out, const VBusMember& signal)
{
    return out << "X_VBUS_MEMBER(" << signal.u32SigType << "," << signal.u32SigNo << ")";
}

// The operators above are in an unnamed namespace, where lookup by the type of the value doesn't
// find them. A new one for a type from a header therefore has to be declared before this template.
// A plain string is printed without quotation marks, which is how the sensor id gets through as a
// number.
void Assign(std::ostream& out, const std::string& member, const auto& value)
{
    out << "    " << member << " = " << value << ";" << std::endl;
}

std::string Element(const std::string& array, size_t index)
{
    return array + "[" + std::to_string(index) + "]";
}

// Writes all elements, counted from 0, whether in use or not.
void AssignArray(std::ostream& out, const std::string& array, const auto& values)
{
    for (size_t i = 0; i < values.size(); ++i)
        Assign(out, Element(array, i), values[i]);
}

void AssignNumbers(std::ostream& out, const std::string& record,
                   std::initializer_list<std::pair<const char*, int32_t>> members)
{
    for (const auto& [name, value] : members)
        Assign(out, record + "." + name, value);
}

void Write(std::ostream& out, const Structure::Columns& columns)
{
    AssignNumbers(out, "m_structure_hor",
                  {
                      {"s32DummyLeft", columns.s32DummyLeft},
                      {"s32BlackLeft", columns.s32BlackLeft},
                      {"s32Valid", columns.s32Valid},
                      {"s32BlackRight", columns.s32BlackRight},
                  });
}

void Write(std::ostream& out, const Structure::Lines& lines)
{
    AssignNumbers(out, "m_structure_ver",
                  {
                      {"s32DummyTop", lines.s32DummyTop},
                      {"s32BlackTop", lines.s32BlackTop},
                      {"s32Valid", lines.s32Valid},
                      {"s32BlackBottom", lines.s32BlackBottom},
                  });
}

void Write(std::ostream& out, const Structure::LineTiming& line)
{
    AssignNumbers(out, "m_timing_hor",
                  {
                      {"s32HdLen", line.s32HdLen},
                      {"s32HdRise", line.s32HdRise},
                      {"s32HdStart", line.s32HdStart},
                      {"s32HdEnd", line.s32HdEnd},
                      {"s32PipelineDelay", line.s32PipelineDelay},
                      {"s32DataDelay", line.s32DataDelay},
                      {"s32VtpOffset", line.s32VtpOffset},
                      {"s32VtpWidth", line.s32VtpWidth},
                      {"s32HblkPol", line.s32HblkPol},
                      {"s32HblkStart", line.s32HblkStart},
                      {"s32HblkWidth", line.s32HblkWidth},
                      {"s32ClpObPol", line.s32ClpObPol},
                      {"s32ClpObStart", line.s32ClpObStart},
                      {"s32ClpObWidth", line.s32ClpObWidth},
                      {"s32ClpDmPol", line.s32ClpDmPol},
                      {"s32ClpDmStart", line.s32ClpDmStart},
                      {"s32ClpDmWidth", line.s32ClpDmWidth},
                      {"s32PblkPol", line.s32PblkPol},
                      {"s32PblkStart", line.s32PblkStart},
                      {"s32PblkWidth", line.s32PblkWidth},
                  });
}

void Write(std::ostream& out, const Structure::FrameTiming& frame)
{
    AssignNumbers(out, "m_timing_ver",
                  {
                      {"s32AdditionalRows", frame.s32AdditionalRows},
                      {"s32ClpObStart", frame.s32ClpObStart},
                      {"s32ClpObWidth", frame.s32ClpObWidth},
                      {"s32ClpDmStart", frame.s32ClpDmStart},
                      {"s32ClpDmWidth", frame.s32ClpDmWidth},
                      {"s32PblkStart", frame.s32PblkStart},
                      {"s32PblkWidth", frame.s32PblkWidth},
                  });
}

void Write(std::ostream& out, const Structure::SubstratePulse& pulse)
{
    AssignNumbers(out, "m_sub",
                  {
                      {"s32SubPol", pulse.s32SubPol},
                      {"s32SubTog1", pulse.s32SubTog1},
                      {"s32SubTog2", pulse.s32SubTog2},
                      {"s32IncreaseMinExpRows", pulse.s32IncreaseMinExpRows},
                  });
}

// The mask is unsigned and so doesn't go through AssignNumbers, which takes int32_t. It's printed
// in decimal: 0xFF becomes 255.
void Write(std::ostream& out, const Structure::SensorGates& gates)
{
    Assign(out, "m_sg.u32Mask", gates.u32Mask);
    AssignArray(out, "m_sg.def", gates.def);
}

// Both forms of the sequences are written, as their numbers can differ.
void Write(std::ostream& out, const Structure::Sequences& sequences)
{
    Assign(out, "m_Sequence.comment", Quoted{sequences.comment});
    Assign(out, "m_Sequence.s32nInUse", sequences.s32nInUse);
    AssignArray(out, "m_Sequence.def", sequences.def);
    AssignArray(out, "m_Sequence.def_v2", sequences.def_v2);
}

// s32NumberOfVs doesn't limit the outputs that are written: with 3 in use, the rest still follow
// with their zeros.
void Write(std::ostream& out, const std::array<Structure::Region, kRegions>& regions)
{
    for (size_t i = 0; i < regions.size(); ++i) {
        const std::string region = Element("m_V", i);
        Assign(out, region + ".comment", Quoted{regions[i].comment});
        Assign(out, region + ".s32NumberOfVs", regions[i].s32NumberOfVs);
        AssignArray(out, region + ".def", regions[i].def);
    }
}

// The signals are separate members in the generated source, not an array, and count from 1: the
// first of kIcx204 gives m_OutputSelection.VBus.bus1 = X_VBUS_MEMBER(1,0).
void WriteBus(std::ostream& out, const std::string& name, const auto& outputs)
{
    Assign(out, name + ".comment", Quoted{outputs.comment});
    for (size_t i = 0; i < outputs.bus.size(); ++i)
        Assign(out, name + ".bus" + std::to_string(i + 1), outputs.bus[i]);
}

// Uses a stream of its own, so that std::hex doesn't stick to the output and turn the numbers
// after it hexadecimal. The digits are lower case and not padded.
std::string Hexadecimal(uint16_t number)
{
    std::ostringstream text;
    text << "0x" << std::hex << number;
    return text.str();
}

}

// Returns the stream for chaining. Failed writes aren't checked here; they show in the state of
// the stream.
std::ostream& WriteTimingStructureSource(std::ostream& out, const CCcdTimingStructure& timing)
{
    const std::string id = Hexadecimal(timing.m_u16SensorId);
    const std::string name = "CCcdTS_" + id;
    // The caller's stream may be set to another base, which would change every number below. The
    // setting isn't put back afterwards.
    out << std::dec;
    out << "class " << name << ": public CCcdTimingStructure" << std::endl;
    out << "{" << std::endl;
    out << "public:" << std::endl;
    out << name << "()" << std::endl;
    out << "{" << std::endl;
    Assign(out, "m_u16SensorId", id);
    Write(out, timing.m_structure_hor);
    Write(out, timing.m_structure_ver);
    Write(out, timing.m_timing_hor);
    Write(out, timing.m_timing_ver);
    Write(out, timing.m_sub);
    Write(out, timing.m_sg);
    Write(out, timing.m_Sequence);
    Write(out, timing.m_V);
    Assign(out, "m_Afe.u32CdsGain", timing.m_Afe.u32CdsGain);
    WriteBus(out, "m_OutputSelection.VBus", timing.m_OutputSelection.VBus);
    WriteBus(out, "m_OutputSelection.XVBus", timing.m_OutputSelection.XVBus);
    out << "}" << std::endl;
    return out << "};" << std::endl;
}

}
