// Keeps one booted instance for each project directory. Requests share it until it is disposed; the next request then
// boots a fresh one.
import { makeGlobalNode } from "@zodezidez/core/effect/app-node"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as FSUtil from "@zodezidez/core/fs-util"
import type * as ProjectRecord from "@zodezidez/schema/project"
import type { ProjectID } from "@zodezidez/schema/project-id"
import { Context, Effect, Exit, Fiber, Layer } from "effect"
import { type Frame, GlobalBus } from "../bus/global.ts"
import type { InstanceContext } from "../effect/instance-context.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import { disposeInstance } from "../effect/instance-registry.ts"
import { WorkspaceContext } from "../effect/workspace-context.ts"
import * as Bootstrap from "./bootstrap-service.ts"
import * as Project from "./project.ts"

/** The builder of the graph puts the bootstrap in its place. */
export const bootstrapNode = LayerNode.unbound(Bootstrap.Service, "global")

export interface LoadInput {
  /** In any form; two paths that lead to one directory mean one instance. */
  readonly directory: string
  /** Together with `project` it saves looking the project up. */
  readonly worktree?: string | undefined
  readonly project?: ProjectRecord.Info | undefined
}

export interface Interface {
  readonly load: (input: LoadInput) => Effect.Effect<InstanceContext>
  /** The directory's instance, if it is up. */
  readonly running: (directory: string) => Effect.Effect<InstanceContext | undefined>
  /** Whether `load` would have to wait for a boot or a disposal that is under way. */
  readonly isChanging: (directory: string) => Effect.Effect<boolean>
  /** Disposes the directory's instance, if it has one, and boots the next. */
  readonly reload: (input: LoadInput) => Effect.Effect<InstanceContext>
  /** Does nothing when the directory has another instance by now. */
  readonly dispose: (context: InstanceContext) => Effect.Effect<void>
  readonly disposeDirectory: (directory: string) => Effect.Effect<void>
  readonly disposeAll: () => Effect.Effect<void>
  /** Runs an operation with the directory's instance as the current one. */
  readonly provide: <A, E, R>(input: LoadInput, operation: Effect.Effect<A, E, R>) => Effect.Effect<A, E, R>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/InstanceStore") {}

/** From the start of a boot to the end of the disposal. Both go on when those who wait for them give up. */
interface Entry {
  readonly directory: string
  readonly boot: Fiber.Fiber<InstanceContext>
  disposal?: Fiber.Fiber<void>
}

const resolve = (directory: string) => Effect.sync(() => FSUtil.resolve(directory))

/** The announcement that an instance is gone, on behalf of the workspace that the caller works for. */
const farewell = (directory: string, project: ProjectID | undefined): Frame => ({
  directory,
  project,
  workspace: WorkspaceContext.workspaceID,
  payload: { type: "server.instance.disposed", properties: { directory } },
})

/** Lets every service drop what it keeps for the directory. */
const release = (directory: string, announcement: Frame) =>
  Effect.andThen(
    Effect.promise(() => disposeInstance(directory)),
    Effect.sync(() => GlobalBus.emit("event", announcement)),
  )

const disposeContext = ({ directory, project }: InstanceContext) => {
  const announcement = farewell(directory, project.id)
  return Effect.andThen(Effect.logInfo("disposing instance", { directory }), release(directory, announcement)).pipe(
    Effect.withSpan("InstanceStore.disposeContext"),
  )
}

const make = Effect.gen(function* () {
  const projects = yield* Project.Service
  const bootstrap = yield* Bootstrap.Service
  const scope = yield* Effect.scope
  const entries = new Map<string, Entry>()

  const isCurrent = (entry: Entry) => entries.get(entry.directory) === entry
  const forget = (entry: Entry) => {
    if (isCurrent(entry)) entries.delete(entry.directory)
  }

  const boot = Effect.fn("InstanceStore.boot")(function* (directory: string, { worktree, project }: LoadInput) {
    const found = project && worktree ? { project, sandbox: worktree } : yield* projects.fromDirectory(directory)
    const instance: InstanceContext = { directory, worktree: found.sandbox, project: found.project }
    yield* Effect.provideService(bootstrap.run(), InstanceRef, instance)
    return instance
  })

  // What follows looks at the map and changes it in one go, without a step in which another task could run.

  /** A failure is forgotten, so that the next request tries again. */
  const open = (services: Context.Context<never>, directory: string, task: Effect.Effect<InstanceContext>) => {
    const entry: Entry = { directory, boot: Fiber.runIn(Effect.runForkWith(services)(task), scope) }
    entries.set(directory, entry)
    entry.boot.addObserver((exit) => {
      if (Exit.isFailure(exit)) forget(entry)
    })
    return entry
  }

  /** Until this ends the entry stays, so that requests know what to wait for. */
  const close = (services: Context.Context<never>, entry: Entry, instance: InstanceContext) => {
    entry.disposal ??= Effect.runForkWith(services)(
      // The first disposer may wake a request, which must find this task in the entry.
      Effect.andThen(Effect.yieldNow, disposeContext(instance)).pipe(Effect.ensuring(Effect.sync(() => forget(entry)))),
    )
    return entry.disposal
  }

  const load = Effect.fn("InstanceStore.load")(function* (input: LoadInput) {
    const directory = yield* resolve(input.directory)
    const services = yield* Effect.context<never>()
    for (;;) {
      const known = entries.get(directory)
      const creating = Effect.logInfo("creating instance", { directory })
      const entry = known ?? open(services, directory, Effect.andThen(creating, boot(directory, input)))
      const instance = yield* Fiber.join(entry.boot)
      if (isCurrent(entry) && !entry.disposal) return instance
      if (entry.disposal) yield* Fiber.await(entry.disposal)
    }
  })

  const reload = Effect.fn("InstanceStore.reload")(function* (input: LoadInput) {
    const directory = yield* resolve(input.directory)
    const services = yield* Effect.context<never>()
    const announcement = farewell(directory, input.project?.id)
    const previous = entries.get(directory)
    const replace = Effect.gen(function* () {
      yield* Effect.logInfo("reloading instance", { directory })
      if (previous) {
        yield* Fiber.await(previous.boot)
        yield* previous.disposal ? Fiber.await(previous.disposal) : release(directory, announcement)
      }
      return yield* boot(directory, input)
    })
    return yield* Fiber.join(open(services, directory, replace).boot)
  })

  /** Disposes what an entry holds once it is booted: one certain instance, or whichever it is. */
  const disposeEntry = Effect.fnUntraced(function* (entry: Entry, only?: InstanceContext) {
    const services = yield* Effect.context<never>()
    const exit = yield* Fiber.await(entry.boot)
    if (Exit.isFailure(exit) || !isCurrent(entry) || (only && only !== exit.value)) return exit
    yield* Fiber.join(close(services, entry, exit.value))
    return exit
  })

  /** Those that are up now. Two runs at once share the disposal of each. */
  const disposeAll = Effect.fn("InstanceStore.disposeAll")(function* () {
    yield* Effect.logInfo("disposing all instances")
    for (const entry of [...entries.values()]) {
      const exit = yield* disposeEntry(entry)
      if (Exit.isFailure(exit)) {
        yield* Effect.logWarning("instance dispose failed", { key: entry.directory, cause: exit.cause })
      }
    }
  })

  yield* Effect.addFinalizer(() => Effect.ignoreCause(disposeAll()))

  return Service.of({
    load,
    running: (path) =>
      Effect.map(resolve(path), (directory) => {
        const entry = entries.get(directory)
        const exit = entry?.disposal ? undefined : entry?.boot.pollUnsafe()
        return exit && Exit.isSuccess(exit) ? exit.value : undefined
      }),
    isChanging: (path) =>
      Effect.map(resolve(path), (directory) => {
        const entry = entries.get(directory)
        return entry !== undefined && (entry.disposal !== undefined || entry.boot.pollUnsafe() === undefined)
      }),
    reload,
    dispose: Effect.fn("InstanceStore.dispose")(function* (instance) {
      const entry = entries.get(instance.directory)
      if (entry) yield* disposeEntry(entry, instance)
      else yield* disposeContext(instance)
    }),
    disposeDirectory: Effect.fn("InstanceStore.disposeDirectory")(function* (path) {
      const entry = entries.get(yield* resolve(path))
      if (entry) yield* disposeEntry(entry)
    }),
    disposeAll,
    provide: (input, operation) =>
      Effect.flatMap(load(input), (instance) => Effect.provideService(operation, InstanceRef, instance)),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [Project.node, bootstrapNode] })
export const use = serviceUse(Service)
