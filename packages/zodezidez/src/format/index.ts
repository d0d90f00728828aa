// Runs the project's own code formatters over the files that the agent has written. Whatever goes wrong with them is
// logged: the file is written all the same.
import { extname } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { serviceUse } from "@zodezidez/core/effect/service-use"
import * as AppProcess from "@zodezidez/core/process"
import { errorMessage } from "@zodezidez/core/util/error-format"
import type * as ConfigFormatter from "@zodezidez/core/v1/config/formatter"
import { Context, Effect, Layer, Record, Schema } from "effect"
import { ChildProcess } from "effect/process"
import * as Config from "../config/config.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import { type Command, catalogue, type Formatter } from "./formatter.ts"

export const Status = Schema.Struct({
  name: Schema.String,
  extensions: Schema.Array(Schema.String),
  enabled: Schema.Boolean,
}).annotate({ identifier: "FormatterStatus" })
export type Status = typeof Status.Type

export interface Interface {
  /**
   * Only fetches the project's state. The other methods fetch it themselves, so they don't depend
   * on this call.
   */
  readonly init: () => Effect.Effect<void>
  /** May install the formatters that the project uses and that are packages. */
  readonly status: () => Effect.Effect<ReadonlyArray<Status>>
  /** Formats a file in place. True when there was a formatter for it, also when that failed: then read it again. */
  readonly file: (path: string) => Effect.Effect<boolean>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Format") {}

/**
 * For each command, not for the whole file: three formatters that hang take about three minutes,
 * as they run in turn.
 */
const timeLimit = "60 seconds"

/**
 * Lays a configuration entry over the built-in formatter of the same name, if there is one.
 * Extensions replace the built-in list as a whole, while variables are merged and the entry's win.
 * A command replaces the built-in search, and an empty one means never enabled. So `{ extensions:
 * [".c"] }` for clang-format keeps its search but narrows its 13 extensions to one.
 */
const configured = (name: string, entry: ConfigFormatter.Entry): Formatter => {
  const builtin = catalogue.find((formatter) => formatter.name === name)
  const { command = [] } = entry
  return {
    name,
    extensions: entry.extensions ?? builtin?.extensions ?? [],
    environment: { ...builtin?.environment, ...entry.environment },
    enabled: builtin && !entry.command ? builtin.enabled : async () => command.length > 0 && command,
  }
}

/** The formatters of a project by name: the built-in ones with the changes that its configuration makes. */
export const enabledFormatters = (config: ConfigFormatter.Info | undefined): ReadonlyMap<string, Formatter> => {
  // Absent and `false` both mean no formatters, while an empty object, like `true`, gives the
  // whole catalogue.
  if (!config) return new Map()
  const formatters = new Map(catalogue.map((formatter) => [formatter.name, formatter]))
  const entries = new Map(Object.entries(config === true ? {} : config))
  // Both are the same formatter: one is there for projects that don't mention the other.
  const twins = ["ruff", "uv"]
  const withoutTwins = twins.some((name) => entries.get(name)?.disabled)
  // Setting a name that is already in the map keeps its position, so changed formatters still run
  // in the catalogue's order and added ones after them.
  for (const [name, entry] of entries) {
    if (entry.disabled) formatters.delete(name)
    else formatters.set(name, configured(name, entry))
  }
  // Has to follow the loop, where an entry for the other twin would put it back: `{ ruff: {
  // disabled: true }, uv: {} }` leaves neither.
  if (withoutTwins) for (const name of twins) formatters.delete(name)
  return formatters
}

export const make = Effect.gen(function* () {
  const config = yield* Config.Service
  const processes = yield* AppProcess.Service
  const { experimentalOxfmt } = yield* RuntimeFlags.Service

  const state = yield* InstanceState.make(
    Effect.fn("Format.state")(function* ({ directory, worktree }) {
      const { formatter } = yield* config.get()
      if (!formatter) yield* Effect.logInfo("all formatters are disabled")
      yield* Effect.logInfo("init")
      const formatters = enabledFormatters(formatter)
      const commands = new Map<string, Command>()

      /** A command that was found is kept; a formatter that isn't there is looked for again each time. */
      const commandOf = Effect.fnUntraced(function* ({ name, enabled }: Formatter) {
        const known = commands.get(name)
        if (known) return known
        // A search that rejects is logged and counts as not found, so one broken manifest doesn't
        // stop the other formatters.
        const command = yield* Effect.tryPromise({
          try: () => enabled({ directory, worktree, experimentalOxfmt }),
          catch: errorMessage,
        }).pipe(
          Effect.catch((cause) =>
            Effect.as(Effect.logError("failed to look for formatter", { formatter: name, cause }), false as const),
          ),
        )
        if (command) commands.set(name, command)
        return command
      })
      return { directory, formatters: [...formatters.values()], commandOf }
    }),
  )

  // Runs one command over the file and waits for its end. A bad exit code, a failed start and a
  // time-out are all logged here and not passed on, so that `file` goes on to the next formatter.
  const run = Effect.fnUntraced(function* (
    directory: string,
    { environment = {} }: Formatter,
    command: Command,
    file: string,
  ) {
    yield* Effect.logInfo("running", { command })
    // A configured variable may hold a secret.
    const variables = Record.map(environment, () => "<hidden>")
    // The path is given by a function because a replacement string would expand patterns such as
    // `$&` in it. Only the first `$FILE` of each argument is replaced.
    const [program = "", ...args] = command.map((argument) => argument.replace("$FILE", () => file))
    // The working directory matters for commands with a relative path, such as
    // `./vendor/bin/pint`. The formatter's variables are added to the inherited ones, without
    // which a program may not find what it needs.
    const process = ChildProcess.make(program, args, {
      cwd: directory,
      env: environment,
      extendEnv: true,
      stdin: "ignore",
      stdout: "ignore",
      stderr: "ignore",
      forceKillAfter: "1 second",
    })
    // A time-out reaches the catch below as well, where `cause` tells it from a failed start.
    yield* processes.run(process, { timeout: timeLimit }).pipe(
      Effect.flatMap(({ exitCode }) =>
        exitCode === 0 ? Effect.void : Effect.logError("failed", { command, ...variables }),
      ),
      Effect.catch((error) =>
        Effect.logError("failed to format file", {
          error: "spawn failed",
          command,
          ...variables,
          file,
          cause: error.message,
        }),
      ),
    )
  })

  return Service.of({
    init: Effect.fn("Format.init")(() => Effect.asVoid(InstanceState.get(state))),
    status: Effect.fn("Format.status")(function* () {
      const { formatters, commandOf } = yield* InstanceState.get(state)
      // Uses the same lookup as `file`, so a command found here is already known when a file is
      // written.
      return yield* Effect.forEach(formatters, (formatter) =>
        Effect.map(commandOf(formatter), (command) => ({
          name: formatter.name,
          extensions: formatter.extensions,
          enabled: command !== false,
        })),
      )
    }),
    file: Effect.fn("Format.file")(function* (file) {
      yield* Effect.logInfo("formatting", { file })
      const { directory, formatters, commandOf } = yield* InstanceState.get(state)
      // Only the last part counts, with its case: `a.html.erb` gives `.erb`, and `.C` is not `.c`.
      const extension = extname(file)
      const matching = formatters.filter(({ extensions }) => extensions.includes(extension))
      // The searches run side by side, but the results keep the order of `matching`, on which the
      // index below relies.
      const commands = yield* Effect.forEach(matching, commandOf, { concurrency: "unbounded" })
      // One at a time, since they all rewrite the same file and each must start from the result of
      // the one before.
      for (const [index, command] of commands.entries()) {
        if (command) yield* run(directory, matching[index]!, command, file)
      }
      return commands.some((command) => command !== false)
    }),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * The dependencies are the services that `make` takes, so one added there belongs here too.
 */
export const node = LayerNode.make({
  service: Service,
  layer,
  deps: [Config.node, AppProcess.node, RuntimeFlags.node],
})
export const use = serviceUse(Service)
