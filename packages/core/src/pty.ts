// The terminals of a location: programs under pseudo-terminals that clients attach to, leave and come back to without
// losing their place.
import * as Schemas from "@zodezidez/schema/pty"
import { Context, Effect, FiberSet, Layer, Schema } from "effect"
import * as Config from "./config.ts"
import { makeLocationNode } from "./effect/app-node.ts"
import * as Event from "./event.ts"
import { Keep } from "./location/keep.ts"
import * as Location from "./location.ts"
import { Output } from "./pty/output.ts"
import type { Disposable, Process } from "./pty/process.ts"
import { type Callbacks, type End, Subscriber } from "./pty/subscriber.ts"
import * as Shell from "./shell.ts"
import { childEnvironment } from "./util/child-environment.ts"

export { CreateInput, ID, Info, UpdateInput } from "@zodezidez/schema/pty"
export { BUFFER_LIMIT } from "./pty/output.ts"
export type { End } from "./pty/subscriber.ts"

export class NotFoundError extends Schema.TaggedError<NotFoundError>()("Pty.NotFoundError", { ptyID: Schemas.ID }) {}
export class ExitedError extends Schema.TaggedError<ExitedError>()("Pty.ExitedError", { ptyID: Schemas.ID }) {}

export interface AttachInput extends Callbacks {
  /** Where the client stopped reading; -1 asks for nothing from the past. */
  readonly cursor?: number | undefined
}

/** The client passes `replay` on, then calls `activate`, and gets everything after `cursor` through its callbacks. */
export interface Attachment {
  readonly replay: string
  readonly cursor: number
  readonly write: (text: string) => void
  readonly activate: () => void
  readonly detach: () => void
}

export interface Interface {
  /** In the order in which they were made, exited ones included. */
  readonly list: () => Effect.Effect<ReadonlyArray<Schemas.Info>>
  readonly get: (id: Schemas.ID) => Effect.Effect<Schemas.Info, NotFoundError>
  readonly create: (input?: Schemas.CreateInput) => Effect.Effect<Schemas.Info>
  readonly update: (id: Schemas.ID, input: Schemas.UpdateInput) => Effect.Effect<Schemas.Info, NotFoundError>
  /** Does nothing once the program has exited. */
  readonly write: (id: Schemas.ID, text: string) => Effect.Effect<void, NotFoundError>
  readonly remove: (id: Schemas.ID) => Effect.Effect<void, NotFoundError>
  readonly attach: (id: Schemas.ID, input: AttachInput) => Effect.Effect<Attachment, NotFoundError | ExitedError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Pty") {}

export const EXITED_LIMIT = 25

interface Terminal {
  info: Schemas.Info
  readonly process: Process
  readonly output: Output
  readonly subscribers: Set<Subscriber>
  readonly listeners: Array<Disposable>
  /** Lets the services of the location end when nobody uses them. */
  readonly letGo: Effect.Effect<void>
}

const terminalName = "xterm-256color"

export const environment = (
  inherited: Record<string, string>,
  given: Schemas.CreateInput["env"],
  platform = process.platform,
): Record<string, string> => ({
  ...inherited,
  ...given,
  TERM: terminalName,
  ZODEZIDEZ_TERMINAL: "1",
  ...(platform === "win32" && { LC_ALL: "C.UTF-8", LC_CTYPE: "C.UTF-8", LANG: "C.UTF-8" }),
})

const endSubscribers = ({ subscribers }: Terminal, end: End) => {
  for (const subscriber of subscribers) subscriber.end(end)
  subscribers.clear()
}

const tearDown = (terminal: Terminal) => {
  for (const listener of terminal.listeners) listener.dispose()
  if (terminal.info.status === "running") terminal.process.kill()
  endSubscribers(terminal, {})
}

const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const events = yield* Event.Service
  const location = Location.toRef(yield* Location.Service)
  const { directory } = location
  const options = { location }
  const inBackground = yield* FiberSet.makeRuntime()
  const keepServices = yield* Keep

  const terminals = new Map<Schemas.ID, Terminal>()
  /** Oldest exit first. */
  const exited = new Set<Schemas.ID>()
  yield* Effect.addFinalizer(() =>
    Effect.sync(() => {
      terminals.forEach(tearDown)
      terminals.clear()
      exited.clear()
    }),
  )

  const requireSession = Effect.fn("Pty.requireSession")(function* (id: Schemas.ID) {
    const terminal = terminals.get(id)
    return terminal ?? (yield* new NotFoundError({ ptyID: id }))
  })

  const remove: Interface["remove"] = Effect.fn("Pty.remove")(function* (id) {
    const terminal = yield* requireSession(id)
    terminals.delete(id)
    exited.delete(id)
    yield* Effect.logInfo("removing session", { id })
    tearDown(terminal)
    yield* terminal.letGo
    yield* events.publish(Schemas.Event.Deleted, { id }, options)
  }, Effect.uninterruptible)

  const announceExit = Effect.fnUntraced(function* (id: Schemas.ID, exitCode: number) {
    yield* Effect.logInfo("session exited", { id, exitCode })
    yield* events.publish(Schemas.Event.Exited, { id, exitCode }, options)
    while (exited.size > EXITED_LIMIT) {
      const [oldest] = exited
      yield* Effect.ignore(remove(oldest!))
    }
  })

  const listen = (terminal: Terminal) => {
    const { process, output, subscribers, listeners } = terminal
    const { id } = terminal.info
    const onExit = ({ exitCode }: { readonly exitCode: number }) => {
      if (terminal.info.status === "exited") return
      terminal.info = { ...terminal.info, status: "exited", exitCode }
      endSubscribers(terminal, { exitCode })
      exited.add(id)
      inBackground(Effect.andThen(terminal.letGo, announceExit(id, exitCode)))
    }
    const onData = (chunk: string) => {
      for (const subscriber of subscribers) subscriber.data(chunk)
      output.append(chunk)
    }
    listeners.push(process.onExit(onExit), process.onData(onData))
  }

  const create: Interface["create"] = Effect.fn("Pty.create")(function* (input = {}) {
    const { spawn } = yield* Effect.promise(() => import("./pty/process.ts"))
    const id = Schemas.ID.create()
    const command = input.command || Shell.preferred(Config.latest(yield* config.entries(), "shell"))
    const args = input.args ? [...input.args] : Shell.login(command) ? ["-l"] : []
    const cwd = input.cwd || directory
    yield* Effect.logInfo("creating session", { id, cmd: command, args, cwd })

    const env = environment(childEnvironment(), input.env)
    const letGo = yield* keepServices
    const start = Effect.sync(() => spawn(command, args, { name: terminalName, cwd, env }))
    const process = yield* Effect.onError(start, () => letGo)
    const title = input.title || `Terminal ${id.slice(-4)}`
    const info: Schemas.Info = { id, title, command, args, cwd, status: "running", pid: process.pid }
    const terminal: Terminal = { info, process, output: new Output(), subscribers: new Set(), listeners: [], letGo }
    terminals.set(id, terminal)
    listen(terminal)
    yield* events.publish(Schemas.Event.Created, { info }, options)
    return info
  }, Effect.uninterruptible)

  const writeTo = ({ info, process }: Terminal, text: string) => {
    if (info.status === "running") process.write(text)
  }

  return Service.of({
    list: Effect.fn("Pty.list")(function* () {
      return Array.from(terminals.values(), ({ info }) => info)
    }),
    get: Effect.fn("Pty.get")(function* (id) {
      return (yield* requireSession(id)).info
    }),
    create,
    update: Effect.fn("Pty.update")(function* (id, { title, size }) {
      const terminal = yield* requireSession(id)
      if (title) terminal.info = { ...terminal.info, title }
      if (size && terminal.info.status === "running") terminal.process.resize(size.cols, size.rows)
      const { info } = terminal
      yield* events.publish(Schemas.Event.Updated, { info }, options)
      return info
    }),
    write: Effect.fn("Pty.write")(function* (id, text) {
      writeTo(yield* requireSession(id), text)
    }),
    remove,
    attach: Effect.fn("Pty.attach")(function* (id, { cursor, ...callbacks }) {
      const terminal = yield* requireSession(id)
      if (terminal.info.status === "exited") return yield* new ExitedError({ ptyID: id })
      yield* Effect.logInfo("client attached to session", { id, directory })
      const { output, subscribers } = terminal
      const subscriber = new Subscriber(callbacks, (gone) => subscribers.delete(gone))
      subscribers.add(subscriber)
      return {
        replay: output.since(cursor),
        cursor: output.cursor,
        write: (text) => writeTo(terminal, text),
        activate: () => subscriber.activate(),
        detach: () => subscriber.detach(),
      }
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeLocationNode({ service: Service, layer, deps: [Config.node, Event.node, Location.node] })
