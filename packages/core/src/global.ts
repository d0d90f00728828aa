// The per-user directories: "zodezidez" below the XDG base directories on every operating system. They exist once
// this module has loaded, and only the user can enter them.
import { homedir, tmpdir } from "node:os"
import { join } from "node:path"
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "./effect/app-node.ts"
import { Flag } from "./flag/flag.ts"
import * as Flock from "./util/flock.ts"
import { makePrivateFolder, makePrivateFolderAmongOthers } from "./util/private-folder.ts"

const application = "zodezidez"
const base = (variable: string, fallback: string) =>
  join(process.env[variable] || join(homedir(), fallback), application)

const data = base("XDG_DATA_HOME", ".local/share")
const cache = base("XDG_CACHE_HOME", ".cache")

const temporary = () => {
  const shared = join(tmpdir(), [application, process.geteuid?.()].filter((part) => part !== undefined).join("-"))
  return makePrivateFolderAmongOthers(shared) ? shared : join(cache, "tmp")
}

export const Path = {
  get home() {
    return process.env.ZODEZIDEZ_TEST_HOME || homedir()
  },
  data,
  cache,
  config: base("XDG_CONFIG_HOME", ".config"),
  state: base("XDG_STATE_HOME", ".local/state"),
  tmp: temporary(),
  bin: join(cache, "bin"),
  log: join(data, "log"),
  repos: join(data, "repos"),
}

Flock.setGlobal({ state: Path.state })

const { log, bin, repos, tmp } = Path
for (const path of [data, cache, Path.config, Path.state, log, bin, repos, tmp]) makePrivateFolder(path)

export interface Paths {
  readonly home: string
  readonly data: string
  readonly cache: string
  readonly config: string
  readonly state: string
  readonly tmp: string
  readonly bin: string
  readonly log: string
  readonly repos: string
}

export class Service extends Context.Service<Service, Paths>()("@zodezidez/Global") {}

/** The paths as a service offers them: its configuration directory is the one that the starting program named. */
export const make = Effect.sync((): Paths => ({ ...Path, config: Flag.RODEZARUR_OZIRUZ_IDI ?? Path.config }))

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [] })
