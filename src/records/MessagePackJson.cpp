#include <nlohmann/json.hpp>

#include "records/MessagePack.h"

namespace Plotvane::MessagePack {
namespace {

using Json = nlohmann::ordered_json;

/// Aborts parsing if arrays and maps are nested too deeply: converting them could overflow the stack.
struct NestingCheck : nlohmann::json_sax<Json> {
  static constexpr int MaxDepth = 100;
  int depth = 0;

  bool start_object(std::size_t) override { return ++depth <= MaxDepth; }
  bool start_array(std::size_t) override { return ++depth <= MaxDepth; }
  bool end_object() override {
    --depth;
    return true;
  }
  bool end_array() override {
    --depth;
    return true;
  }
  bool null() override { return true; }
  bool boolean(bool) override { return true; }
  bool number_integer(number_integer_t) override { return true; }
  bool number_unsigned(number_unsigned_t) override { return true; }
  bool number_float(number_float_t, const string_t&) override { return true; }
  bool string(string_t&) override { return true; }
  bool binary(binary_t&) override { return true; }
  bool key(string_t&) override { return true; }
  bool parse_error(std::size_t, const std::string&, const nlohmann::detail::exception&) override {
    return false;
  }
};

}  // namespace

std::string ToJson(ByteView bytes) {
  NestingCheck check;
  if (!Json::sax_parse(bytes, &check, Json::input_format_t::msgpack)) return "";
  return Json::from_msgpack(bytes, /*strict=*/true, /*allow_exceptions=*/false)
      .dump(/*indent=*/-1, ' ', /*ensure_ascii=*/false, Json::error_handler_t::replace);
}

}  // namespace Plotvane::MessagePack
