// What a model is told of its surroundings: once as a baseline, which then stays as it is so that providers can cache it,
// and from then on as updates against a snapshot of what it was told.
import { Effect, Schema } from "effect"
import {
  type Handle,
  Key,
  type Loaded,
  type Source,
  SourceSnapshot,
  toHandle,
  unavailable,
} from "./system-context/source.ts"

export { Key, type Source, SourceSnapshot, type Unavailable, unavailable } from "./system-context/source.ts"

export interface SystemContext {
  readonly handles: ReadonlyArray<Handle>
}

export const Snapshot = Schema.Record(Schema.String, SourceSnapshot)
export type Snapshot = typeof Snapshot.Type

export interface Generation {
  readonly baseline: string
  readonly snapshot: Snapshot
}

export type Replacement =
  { readonly _tag: "ReplacementBlocked" } | { readonly _tag: "ReplacementReady"; readonly generation: Generation }

export type Reconciliation =
  | { readonly _tag: "Unchanged" }
  | { readonly _tag: "Updated"; readonly text: string; readonly snapshot: Snapshot }
  | Replacement

export class InitializationBlocked extends Schema.TaggedError<InitializationBlocked>()(
  "SystemContext.InitializationBlocked",
  { keys: Schema.Array(Key) },
) {
  override get message() {
    return `System context initialization blocked by unavailable sources: ${this.keys.join(", ")}`
  }
}

export class DuplicateKeyError extends Schema.TaggedError<DuplicateKeyError>()("SystemContext.DuplicateKeyError", {
  key: Key,
}) {
  override get message() {
    return `Duplicate system context key: ${this.key}`
  }
}

export const empty: SystemContext = { handles: [] }

export const make = <A>(source: Source<A>): SystemContext => ({ handles: [toHandle(source)] })

/** Throws when a key occurs twice. */
export const combine = (contexts: ReadonlyArray<SystemContext>): SystemContext => {
  const handles = contexts.flatMap(({ handles }) => handles)
  const again = handles.find(({ key }, index) => handles.findIndex((other) => other.key === key) < index)
  if (again) throw new DuplicateKeyError({ key: again.key })
  return { handles }
}

/** The sources in their order; one that is unavailable has no `source`. */
type Observation = ReadonlyArray<{ readonly key: Key; readonly source: Loaded | undefined }>

const observe = ({ handles }: SystemContext): Effect.Effect<Observation> =>
  Effect.forEach(
    handles,
    ({ key, load }) => Effect.map(load, (source) => ({ key, source: source === unavailable ? undefined : source })),
    { concurrency: "unbounded" },
  )

const render = (observation: Observation): Generation => {
  const rendered = observation.flatMap(({ key, source }) => (source ? [{ key, ...source.baseline() }] : []))
  return {
    baseline: rendered.map(({ text }) => text).join("\n\n"),
    snapshot: Object.fromEntries(rendered.map(({ key, snapshot }) => [key, snapshot])),
  }
}

/** A new baseline must not lose what the model knows only because its source can't be read just now. */
const replacement = (observation: Observation, stored: Snapshot): Replacement =>
  observation.some(({ key, source }) => !source && stored[key])
    ? { _tag: "ReplacementBlocked" }
    : { _tag: "ReplacementReady", generation: render(observation) }

const compare = (observation: Observation, stored: Snapshot): Reconciliation => {
  const texts: Array<string> = []
  const snapshot: Record<string, SourceSnapshot> = {}
  for (const { key, source } of observation) {
    const known = stored[key]
    const comparison = known && source?.compare(known.value)
    if (comparison?._tag === "Incompatible") return replacement(observation, stored)
    const news = known ? (comparison?._tag === "Updated" ? comparison.render() : undefined) : source?.baseline()
    if (news) texts.push(news.text)
    const entry = news?.snapshot ?? known
    if (entry) snapshot[key] = entry
  }
  for (const key of Object.keys(stored).sort()) {
    if (Object.hasOwn(snapshot, key)) continue
    const { removed } = stored[key]!
    if (removed === undefined) return replacement(observation, stored)
    texts.push(removed)
  }
  return texts.length === 0 ? { _tag: "Unchanged" } : { _tag: "Updated", text: texts.join("\n\n"), snapshot }
}

export const initialize = Effect.fnUntraced(function* (context: SystemContext) {
  const observation = yield* observe(context)
  const keys = observation.filter(({ source }) => !source).map(({ key }) => key)
  return keys.length > 0 ? yield* new InitializationBlocked({ keys }) : render(observation)
})

/** What has changed since a snapshot, or a new baseline where that can't be told as an update. */
export const reconcile = (context: SystemContext, stored: Snapshot): Effect.Effect<Reconciliation> =>
  Effect.map(observe(context), (observation) => compare(observation, stored))

export const replace = (context: SystemContext, stored: Snapshot): Effect.Effect<Replacement> =>
  Effect.map(observe(context), (observation) => replacement(observation, stored))
