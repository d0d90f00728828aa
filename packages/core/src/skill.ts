// The skills of a location. Plugins name the sources; each is loaded when the list is first asked for.
import type * as Agent from "@zodezidez/schema/agent"
import type { Info, Source } from "@zodezidez/schema/skill"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as FSUtil from "./fs-util.ts"
import { evaluate } from "./permission/rules.ts"
import * as SkillDiscovery from "./skill/discovery.ts"
import { scan } from "./skill/scan.ts"
import * as State from "./state.ts"

export * from "@zodezidez/schema/skill"

export interface Draft {
  /** A source that is there already keeps its place. */
  readonly source: (source: Source) => void
  readonly list: () => ReadonlyArray<Source>
}

export interface Interface extends State.Registry<Draft> {
  readonly sources: () => Effect.Effect<ReadonlyArray<Source>>
  /** Of two skills with one name the later counts, in the place of the earlier. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
  /** Forgets what was loaded. */
  readonly refresh: () => Effect.Effect<void>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Skill") {}

/** Those that an agent is not denied. */
export const available = (skills: ReadonlyArray<Info>, { permissions }: Pick<Agent.Info, "permissions">) =>
  skills.filter(({ name }) => evaluate("skill", name, permissions).effect !== "deny")

const keyOf = (source: Source) => {
  if (source.type === "directory") return `directory:${source.path}`
  return source.type === "url" ? `url:${source.url}` : `embedded:${source.skill.name}`
}

const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const discovery = yield* SkillDiscovery.Service
  const store = State.create<Map<string, Source>, Draft>({
    initial: () => new Map(),
    draft: (sources) => ({
      source: (source) => {
        if (!sources.has(keyOf(source))) sources.set(keyOf(source), source)
      },
      list: () => [...sources.values()],
    }),
  })
  /** Replaced by a refresh, so that a load that began before it can't put old skills into the new one. */
  let loaded = new Map<string, ReadonlyArray<Info>>()

  const load = Effect.fn("SkillV2.load")(function* (source: Source) {
    if (source.type === "embedded") return [source.skill]
    const directories = source.type === "url" ? yield* discovery.pull(source.url) : [source.path]
    return (yield* Effect.forEach(directories, (directory) => scan(fs, directory))).flat()
  })

  const loadOnce = Effect.fnUntraced(function* ([key, source]: [string, Source]) {
    const cache = loaded
    const skills = cache.get(key) ?? (yield* load(source))
    cache.set(key, skills)
    return skills
  })

  return Service.of({
    ...State.registry(store),
    sources: Effect.fn("SkillV2.sources")(() => Effect.map(store.read, (sources) => [...sources.values()])),
    list: Effect.fn("SkillV2.list")(function* () {
      const skills = yield* Effect.forEach(yield* store.read, loadOnce, { concurrency: 8 })
      return [...new Map(skills.flat().map((skill) => [skill.name, skill])).values()]
    }),
    refresh: Effect.fn("SkillV2.refresh")(function* () {
      loaded = new Map()
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [SkillDiscovery.node, FSUtil.node] })
