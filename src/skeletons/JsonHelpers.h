#pragma once

#include <cmath>
#include <stdexcept>
#include <string>
#include <string_view>

#include <nlohmann/json.hpp>

namespace Plotvane::Skeletons {

using Json = nlohmann::json;

/// Thrown by the readers of skeleton files, and caught before they return.
struct FileFormatError : std::runtime_error {
  using std::runtime_error::runtime_error;
};

inline void Expect(bool isRight, const std::string& fault) {
  if (!isRight) throw FileFormatError(fault);
}

/// A finite number; a damaged one would spread over the whole picture.
inline float ToNumber(const Json& value) {
  const float number = value.is_number() ? value.get<float>() : NAN;
  Expect(std::isfinite(number), "a number is missing or too large");
  return number;
}

// Members of an object. An absent one has the value that exporters leave out.

inline const Json* Find(const Json& object, std::string_view name) {
  if (!object.is_object()) return nullptr;
  const auto member = object.find(name);
  return member == object.end() || member->is_null() ? nullptr : &*member;
}

inline float Number(const Json& object, std::string_view name, float otherwise = 0) {
  const Json* member = Find(object, name);
  return member ? ToNumber(*member) : otherwise;
}

inline int Integer(const Json& object, std::string_view name, int otherwise = 0) {
  const float number = Number(object, name, static_cast<float>(otherwise));
  Expect(std::abs(number) < 1e9F, "a number is too large");
  return static_cast<int>(number);
}

inline bool Flag(const Json& object, std::string_view name, bool otherwise) {
  const Json* member = Find(object, name);
  if (!member) return otherwise;
  return member->is_boolean() ? member->get<bool>() : ToNumber(*member) != 0;
}

inline std::string Text(const Json& object, std::string_view name, std::string_view otherwise = {}) {
  const Json* member = Find(object, name);
  return member && member->is_string() ? member->get<std::string>() : std::string(otherwise);
}

/// The entries of a list; none when it is absent.
inline const Json& List(const Json& object, std::string_view name) {
  static const Json none = Json::array();
  const Json* member = Find(object, name);
  return member && member->is_array() ? *member : none;
}

inline std::vector<float> Numbers(const Json& object, std::string_view name) {
  std::vector<float> numbers;
  for (const Json& value : List(object, name)) numbers.push_back(ToNumber(value));
  return numbers;
}

}  // namespace Plotvane::Skeletons
