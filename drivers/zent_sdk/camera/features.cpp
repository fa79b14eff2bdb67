/*
 * Keeps the features of a module and applies the rules that their rows declare. The chained
 * methods of Feature fill in a row and return it, while Features finds rows by name and holds
 * their values by the state of their selectors. Get, Set and their kin work on the values
 * directly; Read and Write first check refusals, access and, for Write, the range. A value that
 * was not written comes from the row's `unwritten` rule, so clearing `values` is all it takes to
 * return to the initial state, and Restore and LosePower rely on that.
 */
#include "drivers/zent_sdk/camera/features.h"

#include "drivers/zent_sdk/turn.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace zent_sim {

// Text counts as 0.
Number ToNumber(const Value& value)
{
    if (const auto* integer = std::get_if<int64_t>(&value))
        return *integer;
    const auto* real = std::get_if<double>(&value);
    return real ? *real : 0;
}

std::string ToText(const Value& value)
{
    if (const auto* text = std::get_if<std::string>(&value))
        return *text;
    if (const auto* integer = std::get_if<int64_t>(&value))
        return std::to_string(*integer);
    // Without a format, to_chars gives the shortest digits that read back as the same double, so
    // 1.5 becomes "1.5" and 1.0 becomes "1"; 32 characters are enough for that.
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), std::get<double>(value)).ptr};
}

Feature& Feature::Within(Number minimum, Number maximum, Number step)
{
    return Within([=](auto&) { return Limits{minimum, maximum, step}; });
}

Feature& Feature::Within(Rule<Limits> rule)
{
    limits = std::move(rule);
    return *this;
}

Feature& Feature::OneOf(std::vector<int64_t> valid)
{
    validValues = std::move(valid);
    // Reads the member, as the parameter has been moved from. The list needs at least one value
    // and rising order: {1, 2, 4} gives the limits 1 and 4, and Allows still refuses 3.
    return Within(validValues.front(), validValues.back());
}

Feature& Feature::Per(const std::string& selector)
{
    // The order of the calls is the order of the parts in Selected.
    selectors.push_back(selector);
    return *this;
}

Feature& Feature::Initially(Rule<Value> rule)
{
    unwritten = std::move(rule);
    return *this;
}

Feature& Feature::Computed(Rule<Value> rule)
{
    // Write can't store a value here, but Set can, and that would then hide the rule.
    return Initially(std::move(rule)).ReadOnly();
}

Feature& Feature::ReadOnly()
{
    // Permanent keeps the value out of Save and lets LosePower pass it by. A WritableIf or Kept
    // later in the chain overrides its half of this.
    return WritableIf([](auto&) { return false; }).Kept(Keeping::Permanent);
}

Feature& Feature::WritableIf(Rule<bool> rule)
{
    writable = std::move(rule);
    return *this;
}

Feature& Feature::Locked()
{
    locked = true;
    return *this;
}

Feature& Feature::Kept(Keeping how)
{
    keeping = how;
    return *this;
}

Feature& Feature::Then(std::function<void()> action)
{
    written = std::move(action);
    return *this;
}

Feature& Feature::TakesTime()
{
    takesTime = true;
    return *this;
}

// The pointer goes into `entries` and holds until that vector changes.
const Feature::Entry* Feature::FindEntry(const std::string& symbol) const
{
    const auto entry = std::ranges::find(entries, symbol, &Entry::symbol);
    return entry == entries.end() ? nullptr : &*entry;
}

Feature& Features::Add(const std::string& name, ZENT_NODE_TYPE type, const Value& value)
{
    // A deque doesn't move its elements when it grows at the end, so the pointers in m_byName and
    // the references handed out stay valid. A known name is reset in place: its address remains,
    // its values and rules go.
    Feature*& feature = m_byName[name];
    if (!feature)
        feature = &m_all.emplace_back();
    *feature = {};
    feature->name = name;
    feature->type = type;
    return feature->Initially([=](auto&) { return value; });
}

Feature& Features::Integer(const std::string& name, int64_t value)
{
    return Add(name, ZENT_NODE_TYPE_INTEGER, value);
}

Feature& Features::Float(const std::string& name, double value)
{
    return Add(name, ZENT_NODE_TYPE_FLOAT, value);
}

Feature& Features::Boolean(const std::string& name, bool value)
{
    return Add(name, ZENT_NODE_TYPE_BOOLEAN, int64_t{value}).Within(0, 1);
}

Feature& Features::String(const std::string& name, const std::string& value)
{
    return Add(name, ZENT_NODE_TYPE_STRING, value);
}

Feature& Features::Enumeration(const std::string& name, const std::vector<std::string>& symbols)
{
    // Needs at least one symbol. The value is kept as the symbol's text; the entries' numbers
    // count from 0 in the order given.
    Feature& feature = Add(name, ZENT_NODE_TYPE_ENUMERATION, symbols.front());
    for (const std::string& symbol : symbols)
        feature.entries.push_back({symbol, std::ssize(feature.entries)});
    return feature;
}

Feature& Features::Command(const std::string& name, std::function<void()> action)
{
    // Transient keeps commands out of user sets. The action runs as `written`, thus at the end of
    // a Write that passed the checks.
    return Add(name, ZENT_NODE_TYPE_COMMAND, 0).Kept(Keeping::Transient).Then(std::move(action));
}

Feature* Features::Find(const std::string& name) const
{
    const auto found = m_byName.find(name);
    return found == m_byName.end() ? nullptr : found->second;
}

Feature& Features::operator[](const std::string& name) const
{
    if (Feature* feature = Find(name))
        return *feature;
    throw Failure(ZENT_RETURN_CODE_NOT_FOUND, "There is no node " + name);
}

Selected Features::SelectedOf(const Feature& feature, const Selected& wanted) const
{
    // An empty `wanted` means the present state. Two selectors at "A" and "B" give "A/B", a
    // feature without selectors gives the empty key. Text looks up a selector by its own selectors
    // in turn, so they must not form a circle.
    if (!wanted.empty())
        return wanted;
    Selected selected;
    for (const std::string& selector : feature.selectors)
        selected += (selected.empty() ? "" : "/") + Text(selector);
    return selected;
}

Value Features::Get(const std::string& name, const Selected& wanted) const
{
    const Feature& feature = (*this)[name];
    const Selected selected = SelectedOf(feature, wanted);
    const auto found = feature.values.find(selected);
    return found == feature.values.end() ? feature.unwritten(selected) : found->second;
}

int64_t Features::Int(const std::string& name, const Selected& selected) const
{
    // Drops the fraction: 2.9 becomes 2.
    return static_cast<int64_t>(ToNumber(Get(name, selected)));
}

double Features::Real(const std::string& name, const Selected& selected) const
{
    return static_cast<double>(ToNumber(Get(name, selected)));
}

std::string Features::Text(const std::string& name, const Selected& selected) const
{
    return ToText(Get(name, selected));
}

// Skips the checks, the log and the callbacks of Write, so the module can also change what is
// read-only to the SDK.
void Features::Set(const std::string& name, const Value& value, const Selected& selected)
{
    Feature& feature = (*this)[name];
    feature.values[SelectedOf(feature, selected)] = value;
}

Access Features::AccessOf(const Feature& feature) const
{
    if (feature.forcedAccess)
        return *feature.forcedAccess;
    // "TLParamsLocked" is looked up just for rows marked Locked, so a module without such rows
    // doesn't need that feature.
    const bool writable = feature.writable(SelectedOf(feature)) && !(feature.locked && Int("TLParamsLocked"));
    if (feature.type == ZENT_NODE_TYPE_COMMAND)
        return writable ? Access::WriteOnly : Access::NotAvailable;
    return writable ? Access::ReadWrite : Access::ReadOnly;
}

Limits Features::LimitsOf(const Feature& feature) const
{
    return feature.limits(SelectedOf(feature));
}

Value Features::Read(const Feature& feature) const
{
    if (feature.refuses)
        throw Failure(ZENT_RETURN_CODE_IO, "No answer for " + feature.name);
    if (AccessOf(feature) < Access::ReadOnly)
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, feature.name + " is not readable");
    return Get(feature.name);
}

// The steps of floating-point features are advice.
bool Features::Allows(const Feature& feature, const Value& value, const Selected& selected) const
{
    if (feature.type == ZENT_NODE_TYPE_ENUMERATION) {
        const Feature::Entry* entry = feature.FindEntry(ToText(value));
        return entry && entry->access > Access::NotAvailable;
    }
    if (std::holds_alternative<std::string>(value))
        return true;
    const Number number = ToNumber(value);
    // Takes the place of limits and step, which are not looked at for such a feature.
    if (!feature.validValues.empty())
        return std::ranges::count(feature.validValues, number) != 0;
    const auto [minimum, maximum, step] = feature.limits(selected);
    // The number has come from a double, so the limits are rounded to double too; otherwise a
    // limit worked out in more digits could refuse its own rounded value.
    if (feature.type == ZENT_NODE_TYPE_FLOAT)
        return number >= static_cast<double>(minimum) && number <= static_cast<double>(maximum);
    // Steps count from the minimum, not from 0: with minimum 8 and step 16, 40 passes and 48
    // doesn't. Step 0 must be caught first, as fmod by 0 is NaN and would refuse everything.
    return number >= minimum && number <= maximum && (step == 0 || std::fmod(number - minimum, step) == 0);
}

void Features::CheckWritable(const Feature& feature) const
{
    if (feature.refuses)
        throw Failure(ZENT_RETURN_CODE_IO, "No answer for " + feature.name);
    const Access access = AccessOf(feature);
    if (access != Access::WriteOnly && access != Access::ReadWrite)
        throw Failure(ZENT_RETURN_CODE_BAD_ACCESS, feature.name + " is not writable");
}

// A failed check leaves the value as it was. The value is stored before `written` and `changed`
// run, so that both see the new state, and `changed` comes last to see what `written` did as well.
void Features::Write(Feature& feature, const Value& value)
{
    CheckWritable(feature);
    if (!Allows(feature, value, SelectedOf(feature)))
        throw Failure(ZENT_RETURN_CODE_OUT_OF_RANGE, feature.name + " can't be " + ToText(value));

    Set(feature.name, value);
    const bool showsValue = feature.type != ZENT_NODE_TYPE_COMMAND && feature.type != ZENT_NODE_TYPE_REGISTER;
    if (writes)
        writes->push_back(showsValue ? feature.name + '=' + ToText(value) : feature.name);
    if (feature.written)
        feature.written();
    if (changed)
        changed();
}

// Holds just what was written; a feature still at its initial value gets an empty map.
Features::Settings Features::Save() const
{
    Settings settings;
    for (const Feature& feature : m_all) {
        if (feature.keeping == Keeping::Setting)
            settings[feature.name] = feature.values;
    }
    return settings;
}

void Features::Restore(const Settings& settings)
{
    // Puts the values in without checks, log or callbacks, so the caller has to see to anything
    // that depends on them. Names in the settings that no feature has are passed over.
    for (Feature& feature : m_all) {
        if (feature.keeping != Keeping::Setting)
            continue;
        feature.values.clear();
        if (settings.contains(feature.name))
            feature.values = settings.at(feature.name);
    }
}

void Features::LosePower()
{
    for (Feature& feature : m_all) {
        if (feature.keeping != Keeping::Permanent)
            feature.values.clear();
    }
}

}
