// The GenICam features of a module, each declared as a row:
//
//     features.Float("Gain", 1).Within(1, 16).Per("GainSelector");
#pragma once

#include "drivers/zent_sdk/simulation.h"
#include "zent/sdk.h"

#include <deque>
#include <limits>

namespace zent_sim {

using Number = long double; // holds every 64-bit integer

struct Limits
{
    Number minimum = std::numeric_limits<int64_t>::min();
    Number maximum = std::numeric_limits<int64_t>::max();
    Number step = 0; // 0: any value
};

enum class Keeping
{
    Setting,   // belongs to user sets and files
    Transient, // is only lost with the power
    Permanent,
};

// A feature has a value for each state of its selectors; Selected is their values, joined by '/'.
using Selected = std::string;

struct Feature
{
    template <class Result>
    using Rule = std::function<Result(const Selected&)>;

    struct Entry
    {
        std::string symbol;
        int64_t value;
        Access access = Access::ReadOnly;
    };

    Feature& Within(Number minimum, Number maximum, Number step = 0);
    Feature& Within(Rule<Limits> rule);
    Feature& OneOf(std::vector<int64_t> values); // in rising order
    Feature& Per(const std::string& selector);
    Feature& Initially(Rule<Value> rule);
    Feature& Computed(Rule<Value> rule);
    Feature& ReadOnly();
    Feature& WritableIf(Rule<bool> rule);
    Feature& Locked(); // while "TLParamsLocked" is set
    Feature& Kept(Keeping how);
    Feature& Then(std::function<void()> action); // after each write
    Feature& TakesTime();

    const Entry* FindEntry(const std::string& symbol) const;

    std::string name;
    ZENT_NODE_TYPE type = ZENT_NODE_TYPE_INTEGER;
    Rule<Value> unwritten; // its value where `values` has none
    std::map<Selected, Value> values;
    std::vector<std::string> selectors;
    Rule<Limits> limits = [](auto&) { return Limits(); };
    std::vector<int64_t> validValues;
    std::vector<Entry> entries;
    Rule<bool> writable = [](auto&) { return true; };
    bool locked = false;
    Keeping keeping = Keeping::Setting;
    std::function<void()> written;

    // Of a command: it is done only when somebody waits for it, so that nobody goes on without.
    bool takesTime = false;
    bool isUnderWay = false;

    // What tests do to it
    std::optional<Access> forcedAccess;
    bool hidden = false;
    bool refuses = false;
};

class Features
{
public:
    using Settings = std::map<std::string, std::map<Selected, Value>>; // by the features' names

    Features() = default;
    Features(const Features&) = delete; // rules point to it

    Feature& Integer(const std::string& name, int64_t value = 0);
    Feature& Float(const std::string& name, double value = 0);
    Feature& Boolean(const std::string& name, bool value = false);
    Feature& String(const std::string& name, const std::string& value = {});
    Feature& Enumeration(const std::string& name, const std::vector<std::string>& symbols); // at the first
    Feature& Command(const std::string& name, std::function<void()> action);
    Feature& Add(const std::string& name, ZENT_NODE_TYPE type, const Value& value); // or replaces

    std::deque<Feature>& All() { return m_all; }
    Feature* Find(const std::string& name) const;
    Feature& operator[](const std::string& name) const;

    // As the module itself sees them. Without `selected`, by the present values of the selectors.
    Value Get(const std::string& name, const Selected& selected = {}) const;
    int64_t Int(const std::string& name, const Selected& selected = {}) const;
    double Real(const std::string& name, const Selected& selected = {}) const;
    std::string Text(const std::string& name, const Selected& selected = {}) const;
    void Set(const std::string& name, const Value& value, const Selected& selected = {});

    // As the SDK sees them; these throw Failure.
    Access AccessOf(const Feature& feature) const;
    Limits LimitsOf(const Feature& feature) const;
    Value Read(const Feature& feature) const;
    void CheckWritable(const Feature& feature) const;
    void Write(Feature& feature, const Value& value);

    Settings Save() const;
    void Restore(const Settings& settings); // what they lack is as at first
    void LosePower();
    bool Allows(const Feature& feature, const Value& value, const Selected& selected) const;

    std::function<void()> changed;                  // after anything was written
    std::optional<std::vector<std::string>> writes; // a log, when somebody wants it

private:
    Selected SelectedOf(const Feature& feature, const Selected& wanted = {}) const;

    std::deque<Feature> m_all;
    std::map<std::string, Feature*> m_byName;
};

Number ToNumber(const Value& value);
std::string ToText(const Value& value);

// Files of settings, with lines like "Gain[DigitalRed] 1.5". A faulty one changes nothing.
void StoreToFile(const Features& features, const std::string& path);
void LoadFromFile(Features& features, const std::string& path);

}
