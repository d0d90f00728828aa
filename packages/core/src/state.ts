// The store behind a location's registries. Nobody edits its value: contributors register transforms, and the value is
// built anew from all of them whenever one comes or goes. So a plugin that is unloaded leaves nothing behind.
import { Context, Effect, Latch, Scope, Semaphore } from "effect"

/** A record as transforms edit it. */
export type Mutable<T> = T extends string | number | boolean
  ? T
  : {
      -readonly [K in keyof T]: K extends "body" | "settings"
        ? Exclude<T[K], object> | Record<string, any>
        : Mutable<T[K]>
    }

/** Edits the draft. A task that it returns is run before the next transform. */
export type Update<Draft> = (draft: Draft) => unknown

export interface Registration {
  /** Also runs when the scope of the registration closes. */
  readonly dispose: Effect.Effect<void>
}

/** What every registry offers of its store. A transform that fails is a defect of the rebuild that meets it. */
export interface Registry<Draft> {
  readonly transform: (update: Update<Draft>) => Effect.Effect<Registration, never, Scope.Scope>
  /** Rebuilds at once, also inside a batch. */
  readonly reload: () => Effect.Effect<void>
  /** Closed while the registry is filled for the first time; see `fill`. */
  readonly filled: Latch.Latch
}

export interface Store<Value, Draft> extends Registry<Draft> {
  /** The value of the last rebuild that succeeded. */
  readonly get: () => Value
  /** The same, but not before the registry was filled. */
  readonly read: Effect.Effect<Value>
}

export interface Options<Value, Draft> {
  readonly initial: () => Value
  readonly draft: (value: Value) => Draft
  /** Runs after all transforms, just before the new value replaces the old one. */
  readonly finalize?: (draft: Draft) => Effect.Effect<unknown>
}

type Reload = () => Effect.Effect<void>

/** Work that was started in a batch may outlive it. A batch that has ended counts as none. */
interface Batch {
  readonly pending: Set<Reload>
  open: boolean
}

const CurrentBatch = Context.Reference<Batch | undefined>("@zodezidez/State/CurrentBatch", {
  defaultValue: () => undefined,
})

/** True in a task that fills the registries: it must not wait for their first build. */
const Filling = Context.Reference<boolean>("@zodezidez/State/Filling", { defaultValue: () => false })

const deferOr = (reload: Reload, now: Effect.Effect<void>) =>
  CurrentBatch.use((batch) => (batch?.open ? Effect.sync(() => void batch.pending.add(reload)) : now))

export const create = <Value, Draft>({ initial, draft, finalize }: Options<Value, Draft>): Store<Value, Draft> => {
  const permit = Semaphore.makeUnsafe(1)
  const filled = Latch.makeUnsafe(true)
  let committed = initial()
  let transforms: ReadonlyArray<{ readonly update: Update<Draft> }> = []

  const apply = Effect.fn("State.reload.update")(function* (update: Update<Draft>, edits: Draft) {
    const task = update(edits)
    if (Effect.isEffect(task)) yield* Effect.orDie(task as Effect.Effect<unknown, unknown>)
  })

  const commit = Effect.fn("State.commit")(function* (value: Value) {
    if (finalize) yield* finalize(draft(value))
    committed = value
  })

  const rebuild = Effect.gen(function* () {
    const value = initial()
    const edits = draft(value)
    for (const { update } of transforms) yield* apply(update, edits)
    yield* commit(value)
  })

  const reload = () => permit.withPermit(rebuild)

  const transform = Effect.fn("State.transform")(function* (update: Update<Draft>) {
    const record = { update }
    const remove = Effect.suspend(() => {
      if (!transforms.includes(record)) return Effect.void
      transforms = transforms.filter((each) => each !== record)
      return deferOr(reload, rebuild)
    })
    const dispose = Effect.uninterruptible(permit.withPermit(remove))
    yield* permit.withPermit(
      Effect.sync(() => {
        transforms = [...transforms, record]
      }),
    )
    // Not `Effect.addFinalizer`: that would run it with the batch of now, not with the one in which the scope closes.
    yield* Scope.addFinalizer(yield* Effect.scope, dispose)
    yield* deferOr(reload, reload())
    return { dispose }
  }, Effect.uninterruptible)

  const get = () => committed
  const read = Filling.use((filling) => Effect.map(filling ? Effect.void : filled.await, get))
  return { transform, reload, filled, get, read }
}

/** The operations that a registry hands on. */
export const registry = <Draft>({ transform, reload, filled }: Registry<Draft>): Registry<Draft> => ({
  transform,
  reload,
  filled,
})

const collect = <A, E, R>(task: Effect.Effect<A, E, R>, pending: Set<Reload>) => {
  const opened = { pending, open: true }
  const close = Effect.sync(() => {
    opened.open = false
  })
  return Effect.ensuring(Effect.provideService(task, CurrentBatch, opened), close)
}

/** Rebuilds each store that the task touched once, after the task has succeeded. Joins a batch that is open. */
export const batch = Effect.fnUntraced(function* <A, E, R>(task: Effect.Effect<A, E, R>) {
  if ((yield* CurrentBatch)?.open) return yield* task
  const pending = new Set<Reload>()
  const result = yield* collect(task, pending)
  for (const reload of pending) yield* reload()
  return result
})

/**
 * Fills registries in the background: runs the task as one batch, then rebuilds them in the given order. From the moment
 * this returns, readers of each wait for that one rebuild. One that fails is logged and keeps nobody waiting.
 */
export const fill = Effect.fnUntraced(function* <R>(
  registries: Readonly<Record<string, Pick<Registry<never>, "reload" | "filled">>>,
  task: Effect.Effect<void, never, R>,
) {
  const latches = Object.values(registries).map(({ filled }) => filled)
  const work = Effect.gen(function* () {
    yield* collect(task, new Set())
    for (const [name, { reload, filled }] of Object.entries(registries)) {
      yield* Effect.catchDefect(reload(), (error) => Effect.logError("failed to build registry", { name, error }))
      yield* filled.open
    }
  })
  for (const latch of latches) latch.closeUnsafe()
  const release = Effect.forEach(latches, (latch) => latch.open, { discard: true })
  return yield* work.pipe(
    Effect.ensuring(release),
    Effect.provideService(Filling, true),
    Effect.forkScoped({ startImmediately: true }),
  )
})
