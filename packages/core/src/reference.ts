// The folders outside the project that the agents of a location may consult. Plugins name the sources; a repository is
// listed at once, and cloned or brought up to date in the background.
import { AbsolutePath } from "@zodezidez/schema/base"
import { Event as Events, type Info, type Source } from "@zodezidez/schema/reference"
import { Context, Effect, Layer } from "effect"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import * as Global from "./global.ts"
import * as Repository from "./repository.ts"
import * as RepositoryCache from "./repository-cache.ts"
import * as State from "./state.ts"
import { withoutCredentials } from "./util/without-credentials.ts"

export * from "@zodezidez/schema/reference"

export interface Draft {
  readonly add: (name: string, source: Source) => void
  readonly remove: (name: string) => void
  readonly list: () => ReadonlyArray<readonly [name: string, source: Source]>
}

export interface Interface extends State.Registry<Draft> {
  /** Without the sources that name no remote repository, or no valid branch. */
  readonly list: () => Effect.Effect<ReadonlyArray<Info>>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Reference") {}

const toClone = (source: Source) => {
  if (source.type !== "git") return undefined
  const reference = Repository.parse(source.repository)
  const branch = source.branch || undefined
  const isUsable = reference && Repository.isRemote(reference) && (!branch || Repository.isValidBranch(branch))
  return isUsable ? { reference, branch } : undefined
}

const make = Effect.gen(function* () {
  const { repos } = yield* Global.Service
  const events = yield* Event.Service
  const cache = yield* RepositoryCache.Service
  const scope = yield* Effect.scope

  const materialize = ([name, source]: readonly [string, Source]): Array<Info> => {
    const clone = toClone(source)
    const path =
      source.type === "local" ? source.path : clone && Repository.cachePath(repos, clone.reference, clone.branch)
    if (path === undefined) return []
    return [{ name, path: AbsolutePath.make(path), description: source.description, hidden: source.hidden, source }]
  }

  const fetch = (name: string, clone: RepositoryCache.EnsureInput) =>
    Effect.catch(cache.ensure({ ...clone, refresh: true }), ({ _tag, message }) =>
      Effect.logWarning("failed to materialize reference", {
        name,
        repository: withoutCredentials(clone.reference.remote),
        cause: withoutCredentials(`${_tag}: ${message}`),
      }),
    )

  const store = State.create<Map<string, Source>, Draft>({
    initial: () => new Map(),
    draft: (sources) => ({
      add: (name, source) => void sources.set(name, source),
      remove: (name) => void sources.delete(name),
      list: () => [...sources],
    }),
    finalize: Effect.fnUntraced(function* (draft) {
      for (const [name, source] of draft.list()) {
        const clone = toClone(source)
        if (clone) yield* Effect.forkIn(fetch(name, clone), scope)
      }
      yield* events.publish(Events.Updated, {})
    }),
  })

  return Service.of({
    ...State.registry(store),
    list: Effect.fn("Reference.list")(() => Effect.map(store.read, (sources) => [...sources].flatMap(materialize))),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Global.node, Event.node, RepositoryCache.node] })
