// npm's own settings as they apply to a directory: registries, credentials, proxies.
import { existsSync } from "node:fs"
import { join } from "node:path"
import { childEnvironment } from "./util/child-environment.ts"
import { isForeign } from "./util/foreign.ts"

const publicRegistry = "https://registry.npmjs.org"

// Where npm looks for settings that came with it: above the folder of this code.
const npmPath = join(import.meta.dirname, "..")

// npm's code also sets these for what npm itself starts. Here they would reach the user's commands.
const setByReading = ["NODE_ENV", "npm_config_user_agent"]

const withoutTraces = <T>(read: () => T) => {
  const before = setByReading.map((name) => [name, process.env[name]] as const)
  try {
    return read()
  } finally {
    for (const [name, value] of before) {
      if (value === undefined) delete process.env[name]
      else process.env[name] = value
    }
  }
}

const read = async (directory: string, ...options: ReadonlyArray<string>) => {
  const { default: Config } = await import("@npmcli/config")
  const { default: settings } = await import("@npmcli/config/lib/definitions/index.js")
  const config = new Config({
    ...settings,
    npmPath,
    cwd: directory,
    env: childEnvironment(),
    argv: [process.execPath, process.execPath, ...options],
    execPath: process.execPath,
    platform: process.platform,
    warn: false,
  })
  await config.load()
  return config
}

export interface Surroundings {
  /** The folder that the user has opened: the directory itself, or one above it. */
  readonly opened?: string
  /** Told the path of settings that npm would take from above, but that are a stranger's. */
  readonly skipped?: (path: string) => void
}

/** The settings as npm's libraries take them; none when they can't be read. */
export const load = async (
  directory: string,
  { opened = directory, skipped }: Surroundings = {},
): Promise<Record<string, unknown>> => {
  try {
    const config = await read(directory)
    const project = join(config.localPrefix, ".npmrc")
    if (!existsSync(project) || !isForeign(project, opened)) return withoutTraces(() => config.flat)
    skipped?.(project)
    const own = await read(directory, `--prefix=${directory}`)
    return withoutTraces(() => own.flat)
  } catch {
    return {}
  }
}

/** The address of the registry that a directory uses. */
export const registry = async (directory: string) => {
  const { registry } = await load(directory)
  return (typeof registry === "string" ? registry : publicRegistry).replace(/\/$/, "")
}
