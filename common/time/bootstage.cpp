// The table of time stamps. It is created on the early heap, moves with the loader during relocation, and can be stored
// in memory for a later boot stage.
#include "common/time/bootstage.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "arch/arm/cpu/armv8/cpu.h"
#include "arch/global_data.h"
#include "common/console/log.h"
#include "common/heap/heap.h"
#include "common/text/format.h"
#include "lib/bytes.h"
#include "lib/error_codes.h"

namespace tarn {

struct bootstage_record {
  ulong time_us;  // when the mark was set, or how long the activity took in total
  u32 start_us;   // when the activity last started; 0 for marks
  const char *name;
  int flags;
  int id;
};

constexpr uint kMaxRecords = 30;

struct bootstage_data {
  uint rec_count;
  uint next_id;  // for BOOTSTAGE_ID_ALLOC
  bool overflow_reported;
  bootstage_record record[kMaxRecords];
  std::span<bootstage_record> records() { return {record, rec_count}; }
};

namespace {

constexpr u32 kStashMagic = 0xb00757a3;

struct StashHeader {
  le32 version, count;
  le32 size;  // of the whole stash
  le32 magic, next_id;
};
static_assert(sizeof(StashHeader) == 20);

struct StashRecord {
  le64 time_us;
  le32 start_us, reserved;
  le64 name;  // the writer's pointer, of no use to a reader
  le32 flags, id;
};
static_assert(sizeof(StashRecord) == 32);

bootstage_record *find_id(bootstage_data *data, int id) {
  for (bootstage_record &record : data->records())
    if (record.id == id) return &record;
  return nullptr;
}

// Null when the table is full or does not exist yet.
bootstage_record *ensure_id(int id) {
  bootstage_data *data = gd->bootstage;
  if (!data) return nullptr;
  if (bootstage_record *record = find_id(data, id)) return record;
  if (data->rec_count == kMaxRecords) return nullptr;
  bootstage_record *record = &data->record[data->rec_count++];
  *record = {.id = id};
  return record;
}

struct StageName {
  char buffer[20];
  const char *text = buffer;
  explicit StageName(const bootstage_record &record) {
    if (record.name) text = record.name;
    else if (record.id >= BOOTSTAGE_ID_USER) snprintf(buffer, sizeof(buffer), "user_%d", record.id - BOOTSTAGE_ID_USER);
    else snprintf(buffer, sizeof(buffer), "id=%d", record.id);
  }
  StageName(const StageName &) = delete;
};

void print_mark(const bootstage_record &record, ulong previous) {
  print_grouped_ull(record.time_us, 9);
  print_grouped_ull(record.time_us - previous, 9);
  printf("  %s\n", StageName{record}.text);
}

void print_total(const bootstage_record &record) {
  printf("%11s", "");
  print_grouped_ull(record.time_us, 9);
  printf("  %s\n", StageName{record}.text);
}

}  // namespace

int bootstage_init(bool first) {
  auto data = static_cast<bootstage_data *>(calloc(1, sizeof(bootstage_data)));
  if (!data) return -ENOMEM;
  gd->bootstage = data;
  if (first) {
    data->next_id = BOOTSTAGE_ID_USER;
    bootstage_add_record(BOOTSTAGE_ID_AWAKE, "reset", 0, 0);
  }
  return 0;
}

ulong bootstage_add_record(int id, const char *name, int flags, ulong mark) {
  bootstage_data *data = gd->bootstage;
  if (!data) return mark;
  if (flags & BOOTSTAGEF_ALLOC) id = data->next_id++;
  if (find_id(data, id)) return mark;
  if (data->rec_count == kMaxRecords) {
    if (!std::exchange(data->overflow_reported, true)) log_warning(LOGC_BOOT, "Bootstage space exhasuted\n");
    return mark;
  }
  data->record[data->rec_count++] = {.time_us = mark, .name = name, .flags = flags, .id = id};
  return mark;
}

ulong bootstage_mark_name(int id, const char *name) {
  return bootstage_add_record(id, name, id == BOOTSTAGE_ID_ALLOC ? BOOTSTAGEF_ALLOC : 0, timer_get_boot_us());
}

ulong bootstage_error_name(int id, const char *name) {
  return bootstage_add_record(id, name, BOOTSTAGEF_ERROR, timer_get_boot_us());
}

u32 bootstage_start(int id, const char *name) {
  u32 now = timer_get_boot_us();
  if (bootstage_record *record = ensure_id(id)) {
    record->start_us = now;
    record->name = name;
  }
  return now;
}

u32 bootstage_accum(int id) {
  bootstage_record *record = ensure_id(id);
  if (!record) return 0;
  u32 duration = u32(timer_get_boot_us()) - record->start_us;
  record->time_us += duration;
  return duration;
}

int bootstage_get_size() {
  if (!gd->bootstage) return 0;
  int size = sizeof(bootstage_data);
  for (const bootstage_record &record : gd->bootstage->records()) size += (record.name ? strlen(record.name) : 0) + 1;
  return size;
}

int bootstage_relocate() {
  bootstage_data *data = gd->bootstage;
  char *copy = reinterpret_cast<char *>(data + 1);
  for (bootstage_record &record : data->records()) {
    if (!record.name) continue;
    size_t size = strlen(record.name) + 1;
    record.name = static_cast<char *>(memcpy(copy, record.name, size));
    copy += size;
  }
  return 0;
}

void bootstage_report() {
  bootstage_data *data = gd->bootstage;
  if (!data) return;
  printf("Timer summary in microseconds (%d records):\n", data->rec_count);
  printf("%11s%11s  %s\n", "Mark", "Elapsed", "Stage");
  auto records = data->records();
  if (records.empty()) return;
  print_mark(records[0], 0);
  ulong previous = records[0].time_us;

  std::sort(records.begin(), records.end(),
            [](const bootstage_record &a, const bootstage_record &b) { return a.time_us < b.time_us; });
  for (const bootstage_record &record : records.subspan(1)) {
    if (!record.id || record.start_us) continue;
    print_mark(record, previous);
    previous = record.time_us;
  }

  printf("\nAccumulated time:\n");
  for (const bootstage_record &record : records)
    if (record.start_us) print_total(record);
}

int bootstage_stash(void *base, int size) {
  bootstage_data *data = gd->bootstage;
  if (!data || size < int(sizeof(StashHeader))) return -ENOSPC;
  StashHeader header{.version = 0, .count = data->rec_count, .size = 0, .magic = kStashMagic, .next_id = data->next_id};
  Writer out{bytes_at(base, size_t(size))};
  out.put(header);
  for (const bootstage_record &record : data->records()) {
    StashRecord stored{.time_us = record.time_us,
                       .start_us = record.start_us,
                       .name = reinterpret_cast<ulong>(record.name),
                       .flags = u32(record.flags),
                       .id = u32(record.id)};
    out.put(stored);
  }
  for (const bootstage_record &record : data->records()) {
    StageName name{record};
    out.put_string(name.text);
  }
  if (out.overflowed()) return -ENOSPC;
  header.size = out.position();
  memcpy(base, &header, sizeof(header));
  return 0;
}

int bootstage_unstash(const void *base, int size) {
  bootstage_data *data = gd->bootstage;
  if (!data) return -ENOMEM;
  bool limited = size != -1;
  if (limited && size < int(sizeof(StashHeader))) return -1;
  StashHeader header;
  memcpy(&header, base, sizeof(header));
  if (header.magic != kStashMagic) return -ENOENT;
  u64 count = header.count;
  if ((limited && header.size > u32(size)) || header.size < sizeof(header) + count * sizeof(StashRecord))
    return -ENOSPC;
  if (header.version != 0) return -EINVAL;
  if (data->rec_count + count > kMaxRecords) return -ENOSPC;

  Reader in{bytes_at(base, header.size)};
  // The size was checked above.
  (void)in.skip(sizeof(header));
  Reader names = in;
  (void)names.skip(count * sizeof(StashRecord));
  // Stored after the existing records; they become valid only when all names have been found.
  for (uint i = 0; i < count; i++) {
    auto stored = in.take<StashRecord>();
    auto name = names.take_string();
    if (!stored || !name) return -ENOSPC;
    data->record[data->rec_count + i] = {.time_us = stored->time_us,
                                         .start_us = stored->start_us,
                                         .name = name->data(),
                                         .flags = int(stored->flags),
                                         .id = int(stored->id)};
  }
  data->rec_count += count;
  data->next_id = header.next_id;
  return 0;
}

}  // namespace tarn
