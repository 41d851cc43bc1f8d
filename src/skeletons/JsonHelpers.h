#pragma once

#include <cmath>
#include <stdexcept>
#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

namespace Plotvane::Skeletons {

using Json = nlohmann::json;

/// Thrown while parsing an invalid skeleton file. The public functions catch it and return an error.
struct FileFormatError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

inline void Expect(bool condition, const std::string& error) {
  if (!condition) throw FileFormatError(error);
}

/// Converts a JSON value to a number. Throws if it isn't a finite number, because infinity would propagate to
/// all bones and vertices.
inline float ToNumber(const Json& value) {
  const float number = value.is_number() ? value.get<float>() : NAN;
  Expect(std::isfinite(number), "a number is missing or too large");
  return number;
}

// The functions below read a member of a JSON object. They return a default value if the member is missing:
// exporters omit members that have their default value.

/// Finds a member of an object. Returns a null pointer if it is missing or null.
inline const Json* Find(const Json& object, std::string_view name) {
  if (!object.is_object()) return nullptr;
  const auto member = object.find(name);
  return member == object.end() || member->is_null() ? nullptr : &*member;
}

inline float Number(const Json& object, std::string_view name, float defaultValue = 0) {
  const Json* member = Find(object, name);
  return member ? ToNumber(*member) : defaultValue;
}

inline int Integer(const Json& object, std::string_view name, int defaultValue = 0) {
  const float number = Number(object, name, static_cast<float>(defaultValue));
  Expect(std::abs(number) < 1e9F, "a number is too large");
  return static_cast<int>(number);
}

/// Reads a boolean. Also accepts numbers, of which only 0 is false.
inline bool Flag(const Json& object, std::string_view name, bool defaultValue) {
  const Json* member = Find(object, name);
  if (!member) return defaultValue;
  return member->is_boolean() ? member->get<bool>() : ToNumber(*member) != 0;
}

inline std::string Text(const Json& object, std::string_view name, std::string_view defaultValue = {}) {
  const Json* member = Find(object, name);
  return member && member->is_string() ? member->get<std::string>() : std::string(defaultValue);
}

/// Returns an empty array if the member is missing or isn't an array.
inline const Json& List(const Json& object, std::string_view name) {
  static const Json empty = Json::array();
  const Json* member = Find(object, name);
  return member && member->is_array() ? *member : empty;
}

inline std::vector<float> Numbers(const Json& object, std::string_view name) {
  std::vector<float> numbers;
  for (const Json& value : List(object, name)) numbers.push_back(ToNumber(value));
  return numbers;
}

}  // namespace Plotvane::Skeletons
