// Whether a process runs. One that has ended does not, even while nobody has collected its exit code.
import { spawnSync } from "node:child_process"

export const isRunning = (pid: number | undefined) =>
  /^\s*[^Z\s]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout)
