#include "Certificate.h"

#include <memory>
#include <stdexcept>

#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "platform/files/Files.h"

namespace Plotvane::Demo {
namespace {

/// Frees an OpenSSL object that a unique_ptr owns.
template <auto Free>
struct Deleter {
  template <class T>
  void operator()(T* object) const {
    Free(object);
  }
};

using CertificatePtr = std::unique_ptr<X509, Deleter<X509_free>>;

/// Creates a certificate for this computer that never expires.
CertificatePtr CreateSelfSigned(EVP_PKEY* key) {
  CertificatePtr owner(X509_new());
  X509* const certificate = owner.get();
  X509_set_version(certificate, X509_VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
  // The certificate must be valid even if the device's clock is wrong.
  ASN1_TIME_set_string(X509_getm_notBefore(certificate), "700101000000Z");
  ASN1_TIME_set_string(X509_getm_notAfter(certificate), "99991231235959Z");
  X509_set_pubkey(certificate, key);
  X509_NAME* name = X509_get_subject_name(certificate);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("localhost"),
                             -1, -1, 0);
  X509_set_issuer_name(certificate, name);
  const std::unique_ptr<X509_EXTENSION, Deleter<X509_EXTENSION_free>> addresses(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1"));
  X509_add_ext(certificate, addresses.get(), -1);
  if (!X509_sign(certificate, key, EVP_sha256())) throw std::runtime_error("Can't sign a certificate");
  return owner;
}

/// Writes what `encode` puts into the buffer. Only the current user can read the file.
template <class Encode>
void WriteFile(const std::filesystem::path& file, const Encode& encode) {
  const std::unique_ptr<BIO, Deleter<BIO_free_all>> memory(BIO_new(BIO_s_mem()));
  encode(memory.get());
  char* data = nullptr;
  const long size = BIO_get_mem_data(memory.get(), &data);
  if (const auto error =
          Files::Write(file, AsBytes({data, static_cast<std::size_t>(size)}), Files::Access::OwnerOnly))
    throw std::runtime_error("Can't write " + file.string() + ": " + error.message());
}

}  // namespace

Certificate Certificate::LoadOrCreate(const std::filesystem::path& folder) {
  Certificate files{folder / "authority.pem", folder / "key.pem"};
  // Both are needed: the program may have ended after writing only the certificate.
  if (exists(files.file) && exists(files.key)) return files;
  const std::unique_ptr<EVP_PKEY, Deleter<EVP_PKEY_free>> key(EVP_EC_gen("P-256"));
  const CertificatePtr certificate = CreateSelfSigned(key.get());
  WriteFile(files.file, [&](BIO* out) { PEM_write_bio_X509(out, certificate.get()); });
  WriteFile(files.key, [&](BIO* out) {
    PEM_write_bio_PrivateKey(out, key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  });
  return files;
}

}  // namespace Plotvane::Demo
