// The first program of the test kernel: shows what the kernel was given, then powers the machine off.
#include <stdio.h>
#include <sys/mount.h>
#include <sys/reboot.h>
#include <sys/stat.h>
#include <sys/sysinfo.h>

static void show(const char *name, const char *path) {
  char text[4096];
  FILE *file = fopen(path, "r");
  size_t size = file ? fread(text, 1, sizeof text - 1, file) : 0;
  text[size] = 0;
  printf("%s: %s\n", name, text);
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
  printf("init is done\n");
  fflush(stdout);
  reboot(RB_POWER_OFF);
}
