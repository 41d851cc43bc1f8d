#include "Certificates.h"

#include <memory>
#include <stdexcept>

#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/x509v3.h>

#include "platform/files/Files.h"

namespace Plotvane::Demo {
namespace {

template <auto Free>
struct Freed {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};
using Key = std::unique_ptr<EVP_PKEY, Freed<EVP_PKEY_free>>;
using Certificate = std::unique_ptr<X509, Freed<X509_free>>;
using Memory = std::unique_ptr<BIO, Freed<BIO_free_all>>;

struct Identity {
  Key key;
  Certificate certificate;
};

/// Signed by `issuer`, or by itself as an authority.
Identity Make(const char* name, const Identity* issuer, std::time_t now) {
  Identity made{Key(EVP_EC_gen("P-256")), Certificate(X509_new())};
  X509* certificate = made.certificate.get();
  X509_set_version(certificate, X509_VERSION_3);
  std::uint64_t serial = 0;
  RAND_bytes(reinterpret_cast<unsigned char*>(&serial), sizeof serial);
  ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), serial >> 1);
  X509_time_adj_ex(X509_getm_notBefore(certificate), -1, 0, &now);
  X509_time_adj_ex(X509_getm_notAfter(certificate), issuer ? 365 : 3650, 0, &now);
  X509_set_pubkey(certificate, made.key.get());
  X509_NAME_add_entry_by_txt(X509_get_subject_name(certificate), "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
  const Identity& signer = issuer ? *issuer : made;
  X509_set_issuer_name(certificate, X509_get_subject_name(signer.certificate.get()));

  const auto extend = [&](int kind, const char* value) {
    const std::unique_ptr<X509_EXTENSION, Freed<X509_EXTENSION_free>> extension(
        X509V3_EXT_conf_nid(nullptr, nullptr, kind, value));
    X509_add_ext(certificate, extension.get(), -1);
  };
  if (issuer) {
    extend(NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1");
  } else {
    extend(NID_basic_constraints, "critical,CA:TRUE");
    extend(NID_key_usage, "critical,keyCertSign");
  }
  if (!X509_sign(certificate, signer.key.get(), EVP_sha256()))
    throw std::runtime_error("Can't sign certificates");
  return made;
}

void Save(const Identity& identity, const std::filesystem::path& certificate,
          const std::filesystem::path& key) {
  const auto write = [](const std::filesystem::path& file, auto print) {
    const Memory memory(BIO_new(BIO_s_mem()));
    print(memory.get());
    char* data = nullptr;
    const long size = BIO_get_mem_data(memory.get(), &data);
    if (const auto error =
            Files::Write(file, AsBytes({data, static_cast<std::size_t>(size)}), Files::Access::OwnerOnly)) {
      throw std::runtime_error("Can't write " + file.string() + ": " + error.message());
    }
  };
  write(key, [&](BIO* out) {
    PEM_write_bio_PrivateKey(out, identity.key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  });
  write(certificate, [&](BIO* out) { PEM_write_bio_X509(out, identity.certificate.get()); });
}

std::optional<Identity> Load(const std::filesystem::path& certificate, const std::filesystem::path& key) {
  const auto read = [](const std::filesystem::path& file) {
    const Bytes bytes = Files::Read(file).value_or(Bytes());
    Memory memory(BIO_new(BIO_s_mem()));
    BIO_write(memory.get(), bytes.data(), static_cast<int>(bytes.size()));
    return memory;
  };
  Identity identity{Key(PEM_read_bio_PrivateKey(read(key).get(), nullptr, nullptr, nullptr)),
                    Certificate(PEM_read_bio_X509(read(certificate).get(), nullptr, nullptr, nullptr))};
  if (!identity.key || !identity.certificate) return std::nullopt;
  return identity;
}

bool IsValid(const Identity& identity, std::time_t now) {
  const X509* certificate = identity.certificate.get();
  return X509_cmp_time(X509_get0_notBefore(certificate), &now) < 0 &&
         X509_cmp_time(X509_get0_notAfter(certificate), &now) > 0;
}

}  // namespace

Certificates Certificates::Prepare(const std::filesystem::path& folder, std::time_t now) {
  const Certificates files{folder / "authority.pem", folder / "server.pem", folder / "server-key.pem"};
  const std::filesystem::path authorityKey = folder / "authority-key.pem";
  std::optional<Identity> authority = Load(files.authority, authorityKey);
  if (!authority || !IsValid(*authority, now)) {
    authority = Make("Plotvane sample server's authority", nullptr, now);
    Save(*authority, files.authority, authorityKey);
  }
  Save(Make("localhost", &*authority, now), files.server, files.serverKey);
  return files;
}

}  // namespace Plotvane::Demo
