/*
 * Checks where the per-user directories lie, which settings of the environment move them, and that
 * nobody else can enter them. The module under test computes its paths and creates its folders
 * once, on import. The first tests therefore look at the copy loaded here, while those about
 * permissions change the disk and then load the module again in a child process. These share real
 * folders, so each case has to clean up the name it took.
 */
import { execFileSync } from "node:child_process"
import { chmodSync, chownSync, existsSync, mkdirSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect } from "effect"
import { afterEach, describe, expect, it, vi } from "vitest"
import * as Global from "./global.ts"

afterEach(() => vi.unstubAllEnvs())

// The XDG variables must be set before the import above, since the paths are not computed again.
it("places the directories below the XDG bases and creates them", () => {
  const data = join(process.env.XDG_DATA_HOME!, "zodezidez")
  expect(Global.Path.log).toBe(join(data, "log"))
  expect(Global.Path.state).toBe(join(process.env.XDG_STATE_HOME!, "zodezidez"))
  expect(existsSync(Global.Path.log) && existsSync(Global.Path.bin)).toBe(true)
})

it("a configuration directory named by the environment counts for the service only, and is not created", () => {
  vi.stubEnv("RODEZARUR_OZIRUZ_IDI", "/named/elsewhere")
  expect(Effect.runSync(Global.make).config).toBe("/named/elsewhere")
  expect(Global.Path.config).toBe(join(process.env.XDG_CONFIG_HOME!, "zodezidez"))
})

it("follows the home directory that tests name, also after loading", () => {
  // Works after loading because `home` is a getter that reads the variable at each access.
  vi.stubEnv("ZODEZIDEZ_TEST_HOME", "/other/home")
  expect(Global.Path.home).toBe("/other/home")
})

const user = process.getuid?.()

describe.skipIf(user === undefined)("the folders of a new process", () => {
  const { data, cache, config, state } = Global.Path
  const shared = join(tmpdir(), `zodezidez-${user}`)
  // Masks off the file type, which `mode` also holds, and leaves the permission bits.
  const modeOf = (path: string) => statSync(path).mode & 0o777
  const load = () => {
    // The child gets an absolute URL, as evaluated code has no file of its own to resolve
    // "./global.ts" against. It prints the folder for temporary files that it settled on.
    const script = `import(${JSON.stringify(import.meta.resolve("./global.ts"))}).then((it) => console.log(it.Path.tmp))`
    return execFileSync(process.execPath, ["--eval", script]).toString().trim()
  }

  it("are closed to others, also those that were open", () => {
    const folders = [data, cache, config, state, shared]
    // Opened first, so that 0o700 afterwards can only come from the child's load.
    for (const folder of folders) chmodSync(folder, 0o755)
    expect(load()).toBe(shared)
    expect(folders.map(modeOf)).toEqual(folders.map(() => 0o700))
  })

  const open = join(tmpdir(), "open")
  const replacements: Record<string, () => void> = {
    "a file": () => writeFileSync(shared, ""),
    "a link": () => symlinkSync(open, shared),
    // Only root can give a folder away.
    ...(user === 0 && {
      "another user's folder": () => {
        mkdirSync(shared)
        // Root owns what it creates, so the folder must be handed over to count as another user's.
        chownSync(shared, 65534, 65534)
      },
    }),
  }
  it.each(Object.entries(replacements))("leave the name for temporary files to %s", (_, take) => {
    // Frees the name for `take`; `force` tolerates that it is already free.
    rmSync(shared, { recursive: true, force: true })
    mkdirSync(open, { recursive: true, mode: 0o755 })
    take()
    // With the shared name taken, the child falls back to a folder inside the user's own cache.
    expect(load()).toBe(join(cache, "tmp"))
    // The link's target keeps its mode, which shows that the child did not follow the link and
    // change a folder it doesn't own.
    expect(modeOf(open)).toBe(0o755)
    expect(modeOf(join(cache, "tmp"))).toBe(0o700)
    rmSync(shared, { recursive: true })
  })
})
