// A machine on which the app was unpacked from its archive, with neither Node nor ripgrep on PATH. When the tests run as
// root, the app runs as "nobody" and sees an empty folder in the place of the checkout.
import { execFileSync, spawnSync } from "node:child_process"
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, symlinkSync } from "node:fs"
import { delimiter, join } from "node:path"
import { writeFiles } from "@zodezidez/core/testing/git-repository"
import { root } from "../../../scripts/build/paths.ts"
import { APP_FOLDER, ensurePackaged } from "../../../scripts/package/index.ts"
import { createDesktop } from "./desktop.ts"
import { browserForTests, type Environment, startHost } from "./host.ts"

const NOBODY = 65534
const WITHHELD = /^(node|nodejs|npm|npx|corepack|rg)$/

export type InstalledMachine = Awaited<ReturnType<typeof createInstalledMachine>>

const asNobody = (command: string[]) => [
  ...["unshare", "-m", "sh", "-c", 'mount -t tmpfs tmpfs "$0" && exec "$@"', root],
  ...["setpriv", `--reuid=${NOBODY}`, `--regid=${NOBODY}`, "--clear-groups", ...command],
]

/** Links every program of this machine into `folder`, but for those that it has already and those withheld. */
function linkPrograms(folder: string) {
  const linked = new Set(readdirSync(folder))
  const sources = (process.env.PATH ?? "").split(delimiter).filter((it) => !it.includes("node_modules"))
  for (const source of sources.filter(existsSync)) {
    for (const name of readdirSync(source).filter((it) => !linked.has(it) && !WITHHELD.test(it))) {
      symlinkSync(join(source, name), join(folder, name))
      linked.add(name)
    }
  }
}

/** With `sameUser` the app is not handed to "nobody", who could not reach the key store of the one who runs it. */
export async function createInstalledMachine({ sameUser = false } = {}) {
  const { archive } = await ensurePackaged()
  const isHandedOver = !sameUser && process.getuid?.() === 0
  // The test's own temporary folder is closed to other users.
  const folder = realpathSync(mkdtempSync("/tmp/installed-"))
  const [home, bin, temporary] = [join(folder, "home"), join(folder, "bin"), join(folder, "tmp")]
  const programs = join(home, "Мои программы")
  const appFolder = join(programs, APP_FOLDER)
  for (const made of [programs, temporary]) mkdirSync(made, { recursive: true })
  execFileSync("tar", ["-xzf", archive, "-C", programs])

  // Many containers let an ordinary user make none of the namespaces that the browser's sandbox needs.
  writeFiles(bin, { unsandboxed: `#!/bin/sh\nexec "${browserForTests.path}" --no-sandbox "$@"\n` }, 0o755)
  const desktop = createDesktop(bin, join(bin, "unsandboxed"))
  symlinkSync(join(appFolder, "zodez-idez"), join(bin, "zodez-idez"))
  linkPrograms(bin)
  chmodSync(folder, 0o755)

  const env = { ...desktop.env, PATH: bin, HOME: home, TMPDIR: temporary, SHELL: "/bin/sh", LANG: "C.UTF-8" }
  const asUser = (command: string[]) => (isHandedOver ? asNobody(command) : command)
  /** Makes what the test has written on the machine the user's own. */
  const handOver = () => void (isHandedOver && execFileSync("chown", ["-hR", `${NOBODY}:${NOBODY}`, folder]))
  /** Also those that the app has started by itself. */
  const hosts = () =>
    spawnSync("pgrep", ["-f", `^${folder}/.*/dist/host/main.js`], { encoding: "utf8" })
      .stdout.split("\n")
      .filter(Boolean)
      .map(Number)
  const outputs: (() => string)[] = []
  handOver()

  return {
    home,
    userData: join(home, ".config", "Zodez Idez"),
    desktop,
    appFolder,
    archive,
    handOver,
    hosts,
    /** Runs a program as the app's user, and answers what it has printed. */
    run(cwd: string, ...command: string[]) {
      const [program = "", ...args] = asUser(command)
      return execFileSync(program, args, { cwd, env, encoding: "utf8" }).trim()
    },
    /** Through a link to the launcher, as from a folder on PATH. */
    startHost(extra: Environment = {}) {
      const host = startHost(asUser(["zodez-idez"]), { cwd: "/", env: { ...env, ...extra } })
      outputs.push(host.output)
      return host
    },
    output: () => outputs.map((output) => output()).join(""),
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }),
  }
}
