#include <nlohmann/json.hpp>

#include "records/MessagePack.h"

std::string Plotvane::MessagePack::ToJson(ByteView bytes) {
  using Json = nlohmann::ordered_json;
  return Json::from_msgpack(bytes, true, false).dump(-1, ' ', false, Json::error_handler_t::replace);
}
