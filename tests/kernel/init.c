// The first program of the test kernel: shows what the kernel was given, then powers the machine off.
#include <fcntl.h>
#include <linux/kd.h>
#include <stdio.h>
#include <string.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/reboot.h>
#include <sys/stat.h>
#include <sys/sysinfo.h>
#include <termios.h>
#include <unistd.h>

static void show(const char *name, const char *path) {
  char text[4096];
  FILE *file = fopen(path, "r");
  size_t size = file ? fread(text, 1, sizeof text - 1, file) : 0;
  text[size] = 0;
  printf("%s: %s\n", name, text);
}

static size_t draw(int screen, char colour) {
  char line[4096];
  size_t drawn = 0;
  memset(line, colour, sizeof line);
  lseek(screen, 0, SEEK_SET);
  for (ssize_t done; (done = write(screen, line, sizeof line)) > 0;) drawn += done;
  return drawn;
}

static size_t count_others(int screen, char colour) {
  char line[4096];
  size_t others = 0;
  lseek(screen, 0, SEEK_SET);
  for (ssize_t done; (done = read(screen, line, sizeof line)) > 0;)
    for (ssize_t i = 0; i < done; i++) others += line[i] != colour;
  return others;
}

// Allocates as much memory as possible in huge pages, of which the kernel provides as many as it can, and fills it.
static size_t *fill_memory(size_t *count) {
  unsigned pages = 0;
  FILE *file = fopen("/proc/sys/vm/nr_hugepages", "r+");
  if (file) fprintf(file, "9999\n"), fflush(file), rewind(file), fscanf(file, "%u", &pages), fclose(file);
  *count = ((size_t)pages << 21) / sizeof(size_t);
  size_t *words =
      mmap(0, (size_t)pages << 21, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_HUGETLB, -1, 0);
  if (words == MAP_FAILED) return 0;
  for (size_t i = 0; i < *count; i++) words[i] = i;
  return words;
}

// Checks that drawing on the screen doesn't change memory that the system uses, nor the other way round.
static void try_screen() {
  int screen = open("/dev/fb0", O_RDWR);
  if (screen < 0) return;
  ioctl(open("/dev/tty0", O_RDWR), KDSETMODE, KD_GRAPHICS);  // stops the blinking cursor
  size_t drawn = draw(screen, 0x5a), count, changed = 0, *words = fill_memory(&count);
  if (!words) return;
  size_t others = count_others(screen, 0x5a);
  draw(screen, 0x33);
  for (size_t i = 0; i < count; i++) changed += words[i] != i;
  printf("screen: %zu bytes drawn, %zu changed; %zu MiB of memory filled, %zu words changed\n", drawn, others,
         count >> 17, changed);
}

int main() {
  mkdir("/proc", 0755);
  mount("proc", "/proc", "proc", 0, 0);
  mkdir("/sys", 0755);
  mount("sysfs", "/sys", "sysfs", 0, 0);
  show("cmdline", "/proc/cmdline");
  show("model", "/sys/firmware/devicetree/base/model");
  show("version", "/sys/firmware/devicetree/base/chosen/q-tarn,version");
  struct sysinfo info;
  sysinfo(&info);
  printf("memory: %lu MiB\n", info.totalram >> 20);
  mkdir("/dev", 0755);
  mount("devtmpfs", "/dev", "devtmpfs", 0, 0);
  try_screen();
  printf("init is done\n");
  fflush(stdout);
  tcdrain(STDOUT_FILENO);  // otherwise, the end of the output may be lost
  reboot(RB_POWER_OFF);
}
