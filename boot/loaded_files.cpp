// Remembers the last files loaded. A size that matches one of them is exact; others are often just an upper bound.
#include <algorithm>

#include "boot/image.h"
#include "common/events/event.h"

namespace tarn {
namespace {

struct LoadedFile {
  ulong start, size;
  bool operator==(const LoadedFile &) const = default;
};
constinit LoadedFile files[16];
constinit uint next;

int remember_file(void *, event *event) {
  const event_file_loaded &file = event->data.file_loaded;
  note_loaded_file(ulong(file.buffer), file.size);
  return 0;
}
EVENT_LISTENER(EVT_FILE_LOADED, remember_file);

}  // namespace

void note_loaded_file(ulong start, ulong size) { files[next++ % std::size(files)] = {start, size}; }

bool is_loaded_file(ulong start, ulong size) { return std::ranges::count(files, LoadedFile{start, size}); }

}  // namespace tarn
