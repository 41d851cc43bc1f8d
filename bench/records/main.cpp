// Measures encoding and decoding server responses: the file list of a large story and the response to a
// login. For comparison, the library msgpack-cxx decodes the same bytes into similar structs.
#include <malloc.h>
#include <msgpack.hpp>

#include "Bench.h"
#include "records/Codec.h"
#include "records/Login.h"

namespace {

using namespace Plotvane;

/// The same records, declared for msgpack-cxx.
namespace MsgpackCxx {

struct File {
  std::optional<std::string> url, extra, hash, key;
  int sizeKb = 0;
  MSGPACK_DEFINE(url, extra, hash, key, sizeKb);
};

struct Files {
  std::vector<File> list;
  MSGPACK_DEFINE_MAP(MSGPACK_NVP("020002", list));
};

struct Episode {
  int episode_id = 0;
  std::optional<std::string> key, title, desc;
  int story_id = 0, episode_type = 0, chapter_num = 0, drama_id = 0;
  MSGPACK_DEFINE_MAP(episode_id, key, title, desc, story_id, episode_type, chapter_num, drama_id);
};

struct Drama {
  int drama_id = 0;
  std::optional<std::string> title, package_name;
  std::vector<Episode> episode_list;
  MSGPACK_DEFINE_MAP(drama_id, title, package_name, episode_list);
};

struct Login {
  Drama drama;
  std::map<std::string, std::string> constants;
  MSGPACK_DEFINE_MAP(MSGPACK_NVP("020001", drama), MSGPACK_NVP("010006", constants));
};

}  // namespace MsgpackCxx

/// `MsgpackRecord` is the record for msgpack-cxx that corresponds to the response.
template <class Response, class MsgpackRecord>
void Compare(const std::string& name, const Response& response, int runs) {
  const Bytes bytes = Records::Encode(response);
  std::string error;
  Bench::Measure("encode " + name, runs, [&] { Records::Encode(response); });
  Bench::Measure("decode " + name, runs, [&] {
    if (!Records::Decode<Response>(bytes, error)) std::abort();
  });
  Bench::Measure("decode " + name + ", msgpack-cxx", runs, [&] {
    MsgpackRecord result;
    msgpack::unpack(reinterpret_cast<const char*>(bytes.data()), bytes.size()).get().convert(result);
  });
}

}  // namespace

int main() {
  // Keep freed memory in the process. Otherwise the time that the system needs to map new pages would
  // dominate.
  mallopt(M_MMAP_THRESHOLD, 1 << 30);
  mallopt(M_TRIM_THRESHOLD, 1 << 30);

  std::vector<std::optional<Records::ResourceFileEntry>> files;
  for (int i = 0; i < 20000; ++i) {
    const std::string hash = Md5Hex(AsBytes(std::to_string(i)));
    files.push_back(Records::ResourceFileEntry{
        .url = "https://files.example.com/stories/1/" + hash, .hash = hash, .key = "", .sizeKb = i % 900});
  }
  Compare<Records::ResourcesListResponse, MsgpackCxx::Files>("a list of 20,000 files", {files}, 30);

  Records::DramaInfo drama{.drama_id = 1, .title = "Gull Rock", .package_name = "gull-rock"};
  drama.episode_list.emplace();
  for (int i = 0; i < 20; ++i) {
    drama.episode_list->push_back(
        Records::EpisodeInfo{.episode_id = i, .key = "k", .title = "The Tide Goes Out"});
  }
  Records::Pairs<Records::OptionalText> constants;
  for (int i = 0; i < 60; ++i)
    constants.emplace_back("constant_" + std::to_string(i), "value " + std::to_string(i));
  Compare<Records::LoginResponse, MsgpackCxx::Login>("a login response",
                                                     {.dramaInfo = drama, .constants = constants}, 2000);
}
