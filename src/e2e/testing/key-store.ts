// A real key store for a test: gnome-keyring on a session bus of its own.
import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"

/** In CI a missing key store fails the tests instead of skipping them. */
export const hasKeyStore =
  process.env.CI === "true" ||
  ["dbus-daemon", "dbus-send", "gnome-keyring-daemon"].every((program) => !spawnSync(program, ["--help"]).error)
export const NO_KEY_STORE = "this test needs gnome-keyring and dbus-daemon"

/** It starts no services: a desktop portal would mount a folder of its own in the test's, and outlive the test. */
const busConfig = `<busconfig>
  <type>session</type>
  <listen>unix:tmpdir=/tmp</listen>
  <policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy>
</busconfig>`

/** Give `env` to the app. */
export const startKeyStore = async () => {
  const folder = temporaryFolder()
  const base = { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder }
  const config = join(folder, "bus.conf")
  writeFileSync(config, busConfig)
  const bus = spawn("dbus-daemon", [`--config-file=${config}`, "--nofork", "--print-address"], { env: base })
  const [address] = await once(bus.stdout, "data")
  const env = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
  const options = { env: { ...base, ...env } }

  const keyring = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], options)
  keyring.stdin.end("password")
  const question = ["--print-reply", "--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.ListNames"]
  const names = () => String(spawnSync("dbus-send", question, options).stdout)
  // Not `vi.waitFor`: benches come here too.
  for (const deadline = Date.now() + 60_000; !names().includes("org.freedesktop.secrets"); await sleep(50)) {
    if (Date.now() > deadline) throw new Error("The key store did not start")
  }

  return {
    env,
    /** Until `resume`, it answers nothing, as on a busy machine. */
    pause: () => keyring.kill("SIGSTOP"),
    resume: () => keyring.kill("SIGCONT"),
    stop: () => {
      // It may be paused, and would not hear a gentler one.
      keyring.kill("SIGKILL")
      bus.kill()
    },
  }
}
