// A disk that really gets full: a small file system that only one child process sees.
import { execFileSync, spawnSync } from "node:child_process"
import { rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"

// Whoever is not root may still mount in a namespace of users, on most systems.
const unshare = process.getuid?.() === 0 ? "-m" : "-rm"
/** For `unshare`, and before the folder that is to be the disk. */
export const smallDiskArguments = (command: string) => [
  ...[unshare, "sh", "-c"],
  `mount -t tmpfs -o size=1m tmpfs "$0" && ${command}`,
]

/** In CI a system that can't mount fails the tests instead of skipping them. */
export const hasSmallDisk =
  process.env.CI === "true" || spawnSync("unshare", [...smallDiskArguments("true"), tmpdir()]).status === 0
export const NO_SMALL_DISK = "mounts a file system in a namespace"

/** Runs a program whose temporary folder is a disk of one megabyte, and reads what it prints as JSON. */
export const runOnSmallDisk = (program: string): unknown =>
  JSON.parse(
    execFileSync("unshare", [...smallDiskArguments('exec "$@"'), tmpdir(), process.execPath, program], {
      encoding: "utf8",
      env: { ...process.env, TMPDIR: tmpdir() },
    }),
  )

/** For such a program: leaves no byte free until the answer is called. */
export const fillDisk = () => {
  const filler = join(tmpdir(), "filler")
  for (let size = 1 << 20; size > 0; ) {
    try {
      writeFileSync(filler, Buffer.alloc(size), { flag: "a" })
    } catch {
      // A smaller piece may still fit.
      size >>= 1
    }
  }
  return () => rmSync(filler)
}
