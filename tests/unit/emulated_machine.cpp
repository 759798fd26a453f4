/*
 * Runs QEMU as a child process and speaks its qtest protocol over two pipes, to the child's
 * standard input and from its output. read() and write() turn an access into one line of text;
 * ask() sends it and waits for one line of answer, so commands and answers stay in step.
 */
#include "emulated_machine.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <unistd.h>

#include <sys/wait.h>

namespace tarn {

EmulatedMachine::EmulatedMachine(const std::string &options) {
  int commands[2], answers[2];
  if (pipe(commands) || pipe(answers)) throw std::runtime_error("no pipe to the emulator");
  pid_ = fork();
  if (!pid_) {
    dup2(commands[0], 0);
    dup2(answers[1], 1);
    close(commands[1]);
    close(answers[0]);
    // Because of exec, QEMU takes the place of the shell and pid_ is its own, so SIGKILL in the
    // destructor hits it.
    std::string line = "exec qemu-system-aarch64 -qtest stdio -qtest-log /dev/null -net none -display none " + options +
                       " 2>/dev/null";
    execl("/bin/sh", "sh", "-c", line.c_str(), nullptr);
    _exit(127);
  }
  close(commands[0]);
  // If the parent kept this end open, fgets() in ask() would wait forever once the emulator has
  // exited.
  close(answers[1]);
  to_ = commands[1];
  from_ = fdopen(answers[0], "r");
}

EmulatedMachine::~EmulatedMachine() {
  close(to_);
  if (from_) fclose(from_);
  if (pid_ <= 0) return;
  kill(pid_, SIGKILL);
  waitpid(pid_, nullptr, 0);
}

std::string EmulatedMachine::ask(const std::string &command) {
  char answer[100] = "";
  if (::write(to_, command.data(), command.size()) != ssize_t(command.size()) || !fgets(answer, sizeof answer, from_) ||
      answer[0] != 'O')
    throw std::runtime_error("the emulator rejects " + command);
  return answer;
}

u32 EmulatedMachine::read(ulong address, unsigned width) {
  char command[40];
  snprintf(command, sizeof command, "read%c 0x%lx\n", " bw l"[width], address);
  // In an answer such as "OK 0x1f", the number follows three characters.
  return u32(strtoull(ask(command).c_str() + 3, nullptr, 16));
}

void EmulatedMachine::write(ulong address, unsigned width, u32 value) {
  char command[60];
  snprintf(command, sizeof command, "write%c 0x%lx 0x%x\n", " bw l"[width], address, value);
  ask(command);
}

}  // namespace tarn
