// Keeps copies of the skills that other machines publish, in a folder for each address.
import { join } from "node:path"
import { Context, Effect, Layer } from "effect"
import { makeGlobalNode } from "../effect/app-node.ts"
import * as Platform from "../effect/app-node-platform.ts"
import * as FSUtil from "../fs-util.ts"
import * as Global from "../global.ts"
import * as Hash from "../util/hash.ts"
import * as Downloads from "./downloads.ts"

export interface Interface {
  readonly pull: Downloads.Pull
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/SkillDiscovery") {}

/**
 * Sixteen hex digits are 64 bits. The way through `BigInt` drops leading zeros, so `00ab…` becomes
 * `ab…` and a name can be shorter than 16. Another result for the same text would leave the copies
 * in their old folders unused.
 */
const hash64 = (text: string) => BigInt(`0x${Hash.fast(text).slice(0, 16)}`).toString(16)

const make = Effect.gen(function* () {
  const { cache } = yield* Global.Service
  // The downloads are bound to the scope of this layer: those that outlast the wait in `pull` go
  // on there until it closes.
  const pull = yield* Downloads.make({
    // `base` already ends in a slash, so `/a` and `/a/` share one folder.
    folder: (base) => join(cache, "skills", hash64(base)),
    entryFiles: (name) => ["SKILL.md", `${name}.md`],
    log: {
      indexFailed: ({ index }, error) => Effect.logError("failed to fetch skill index", { url: index, error }),
      fileFailed: (url, error) => Effect.logError("failed to download skill file", { url, error }),
    },
  })
  return Service.of({ pull: Effect.fn("SkillDiscovery.pull")(pull) })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Platform.httpClient, FSUtil.node, Global.node] })
