// How an engine loads objects from bytes and files, and stores them.
#include <cerrno>
#include <cstring>
#include <fstream>

#include "host/engine.h"
#include "host/runtime/state.h"
#include "host/runtime/stream_reader.h"
#include "host/runtime/stream_writer.h"

namespace tavorine::host {

using runtime::failBecause;
using runtime::loadObject;
using runtime::orOutOfMemory;

// loadFile passes a vector that ends with its own call, so what is loaded this way must not depend
// on the bytes afterwards. Use loadResident where it may.
Object Engine::load(std::span<const u8> bytes) {
  return adopt(loadObject(context(), bytes, false));
}

Object Engine::loadResident(std::vector<u8> bytes) {
  auto& kept = state_->residentBytes;
  // The engine takes the bytes before loading, and the load reads them from their final place;
  // `bytes` is empty after the move. The comma makes the lambda return true, so false means that
  // memory ran out.
  if (!orOutOfMemory(context(), [&] { return kept.push_back(std::move(bytes)), true; })) return {};
  Object object = adopt(loadObject(context(), kept.back(), true));
  // The entry just added is the last one, so a failed load gives back exactly its own bytes.
  if (!object) kept.pop_back();
  return object;
}

Object Engine::loadFile(const std::filesystem::path& path) {
  return orOutOfMemory(context(), [&]() -> Object {
    std::error_code error;
    const auto size = std::filesystem::file_size(path, error);
    if (error) return failBecause(context(), ErrorInvalidArgument, error.message()), Object();
    std::ifstream file(path, std::ios::binary);
    if (!file) return failBecause(context(), ErrorInvalidArgument, std::strerror(errno)), Object();
    std::vector<u8> bytes(static_cast<size_t>(size));
    // A file that has become shorter since its size was asked fails here and is not loaded in
    // part.
    if (!file.read(reinterpret_cast<char*>(bytes.data()), std::streamsize(bytes.size()))) {
      return failBecause(context(), ErrorInvalidArgument, "the file cannot be read to its end"), Object();
    }
    return load(bytes);
  });
}

std::optional<std::vector<u8>> Engine::save(Object& object, u32 writerOption) {
  std::vector<u8> bytes;
  if (!runtime::saveObject(context(), object.get(), writerOption, bytes)) return std::nullopt;
  return bytes;
}

bool Engine::saveFile(Object& object, const std::filesystem::path& path, u32 writerOption) {
  return orOutOfMemory(context(), [&] {
    const auto bytes = save(object, writerOption);
    if (!bytes) return false;
    // The old file stays until the new one is complete.
    std::filesystem::path unfinished = path;
    // This appends to the whole name, so "a.ink" becomes "a.ink.new" in the same directory, and
    // the rename need not cross file systems.
    unfinished += ".new";
    std::error_code error;
    std::ofstream file(unfinished, std::ios::binary);
    file.write(reinterpret_cast<const char*>(bytes->data()), std::streamsize(bytes->size()));
    // Closing writes out what is still buffered, so a full disk may show only now. A failed open
    // or write also stays recorded in the stream, and one test after this covers all three.
    file.close();
    if (file) std::filesystem::rename(unfinished, path, error);
    if (file && !error) return true;
    // The reason is taken before the remove, which overwrites `error` and may change errno.
    const std::string reason = file ? error.message() : std::strerror(errno);
    std::filesystem::remove(unfinished, error);
    return failBecause(context(), ErrorProcessingFailed, reason);
  });
}

}  // namespace tavorine::host
