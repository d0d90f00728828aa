// A real key store for a test: gnome-keyring on a session bus of its own.
import { spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { temporaryFolder } from "@zodezidez/core/testing/git-repository"
import { expect, vi } from "vitest"

export const hasKeyStore = ["dbus-daemon", "dbus-send", "gnome-keyring-daemon"].every(
  (program) => !spawnSync(program, ["--help"]).error,
)

/** Give `env` to the app. */
export const startKeyStore = async () => {
  const folder = temporaryFolder()
  const base = { PATH: process.env.PATH, HOME: folder, XDG_RUNTIME_DIR: folder }
  const bus = spawn("dbus-daemon", ["--session", "--nofork", "--print-address"], { env: base })
  const [address] = await once(bus.stdout, "data")
  const env = { DBUS_SESSION_BUS_ADDRESS: String(address).trim() }
  const options = { env: { ...base, ...env } }

  const keyring = spawn("gnome-keyring-daemon", ["--foreground", "--unlock", "--components=secrets"], options)
  keyring.stdin.end("password")
  // Asked of the bus: a call to the store itself would start a second, locked one.
  const question = ["--print-reply", "--dest=org.freedesktop.DBus", "/", "org.freedesktop.DBus.ListNames"]
  const names = () => String(spawnSync("dbus-send", question, options).stdout)
  await vi.waitFor(() => expect(names()).toContain("org.freedesktop.secrets"), 60_000)

  return {
    env,
    stop: () => {
      keyring.kill()
      bus.kill()
    },
  }
}
