// Keeps copies of the skills that other machines publish, all in one folder.
import { join } from "node:path"
import * as Platform from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as Global from "@zodezidez/core/global"
import * as Downloads from "@zodezidez/core/skill/downloads"
import { Context, Effect, Layer } from "effect"

export interface Interface {
  readonly pull: Downloads.Pull
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/SkillDiscovery") {}

/** Every downloaded skill has a folder here. */
export const folder = join(Global.Path.cache, "skills")

/**
 * Downloads does the fetching and writing. What is settled here is where skills go, which file an
 * entry must list to count as a skill, and how each kind of trouble is logged.
 */
const make = Effect.gen(function* () {
  const pull = yield* Downloads.make({
    // The same folder whatever it is called with, so skills from different sources lie side by
    // side.
    folder: () => folder,
    entryFiles: () => ["SKILL.md"],
    log: {
      fetching: (url) => Effect.logInfo("fetching index", { url }),
      incomplete: (url, skill) => Effect.logWarning("skill entry missing SKILL.md", { url, skill }),
      indexFailed: ({ address }, error) => Effect.logError("failed to fetch index", { url: address, error }),
      fileFailed: (url, error) => Effect.logError("failed to download", { url, error }),
    },
  })
  return Service.of({ pull: Effect.fn("Discovery.pull")(pull) })
})

export const layer = Layer.effect(Service, make)
/**
 * The HTTP client is a dependency of its own, which lets a test put a pretend one in its place.
 */
export const node = LayerNode.make({ service: Service, layer, deps: [FSUtil.node, Platform.httpClient] })
