// Lists files and searches their contents with ripgrep. Each call runs one ripgrep process, reads its output as it comes
// and stops it as soon as the caller has enough.
import type { Entry, Match } from "@zodezidez/schema/filesystem"
import { Context, Effect, Fiber, Layer, Schema, Stream } from "effect"
import { ChildProcess } from "effect/process"
import { makeGlobalNode } from "./effect/app-node.ts"
import { serviceUse } from "./effect/service-use.ts"
import * as AppProcess from "./process.ts"
import * as RipgrepBinary from "./ripgrep/binary.ts"
import { hasSearched, lineReader, OutputError, parseEntry, parseMatch } from "./ripgrep/output.ts"
import { select } from "./ripgrep/selection.ts"

export class RipgrepError extends Schema.TaggedError<RipgrepError>()("Ripgrep.Error", {
  message: Schema.String,
  cause: Schema.optional(Schema.Defect()),
}) {}

export class InvalidPatternError extends Schema.TaggedError<InvalidPatternError>()("Ripgrep.InvalidPatternError", {
  pattern: Schema.String,
  message: Schema.String,
}) {}

interface Input {
  /** Where ripgrep runs; results are relative to it. */
  readonly cwd: string
  readonly pattern: string
  readonly limit: number
  readonly signal?: AbortSignal | undefined
}

export interface GlobInput extends Input {
  readonly hidden?: boolean | undefined
  /** Follow symbolic links. */
  readonly follow?: boolean | undefined
}

export interface FindInput extends GlobInput {
  /** Called with each entry as it arrives, before the next one is read. */
  readonly onEntry?: ((entry: Entry) => Effect.Effect<void>) | undefined
}

export interface GrepInput extends Input {
  /** A glob that selects files. */
  readonly include?: string | undefined
  /** One file instead of everything below `cwd`. */
  readonly file?: string | undefined
}

export interface Interface {
  readonly glob: (input: GlobInput) => Effect.Effect<ReadonlyArray<Entry>, RipgrepError>
  readonly find: (input: FindInput) => Effect.Effect<ReadonlyArray<Entry>, RipgrepError>
  readonly grep: (input: GrepInput) => Effect.Effect<ReadonlyArray<Match>, RipgrepError | InvalidPatternError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/v2/Ripgrep") {}

const outsideGit = "--glob=!**/.git/**"

export const listArguments = ({ hidden, follow, pattern }: GlobInput) => [
  "--no-config",
  "--files",
  ...(hidden ? ["--hidden"] : []),
  ...(follow ? ["--follow"] : []),
  ...select(pattern).arguments,
  outsideGit,
  ".",
]

export const searchArguments = ({ pattern, include, file = "." }: GrepInput) => [
  "--no-config",
  "--json",
  "--hidden",
  "--no-messages",
  ...select(include).arguments,
  outsideGit,
  "--",
  pattern,
  file,
]

// A match in a minified file makes a record of the file's size.
const maximumLineBytes = 16 * 1024 * 1024
const maximumErrorBytes = 8192

const toError = (cause: unknown) => {
  if (cause instanceof RipgrepError) return cause
  const speaksForItself = cause instanceof OutputError || cause instanceof RipgrepBinary.NotFoundError
  return new RipgrepError({ message: speaksForItself ? cause.message : "ripgrep execution failed", cause })
}

/** What ripgrep says when it has searched nothing, such as for a pattern with a line break. */
const refusedPattern = /regex parse error|error parsing regex|is not allowed in a regex|regex exceeds size limit/i

export const make = Effect.gen(function* () {
  const binary = yield* RipgrepBinary.Service
  const process = yield* AppProcess.Service

  /** Runs ripgrep and gives at most `limit` of the items that its lines hold. */
  const run = <A>(
    { cwd, limit, signal }: Input,
    args: ReadonlyArray<string>,
    parse: (line: string) => A | undefined,
    onItem?: (item: A) => Effect.Effect<void>,
  ) => {
    const search = Effect.gen(function* () {
      const program = yield* binary.filepath
      const handle = yield* process.spawn(ChildProcess.make(program, args, { cwd, stdin: "ignore" }))
      const errors = yield* Effect.forkScoped(AppProcess.collectStream(handle.stderr, maximumErrorBytes))
      const items: Array<A> = []
      let isFull = false
      let lastLine = ""
      const readLines = lineReader(maximumLineBytes)
      const take = Effect.fnUntraced(function* (chunk: Uint8Array) {
        const read = () => {
          const lines = readLines(chunk)
          lastLine = lines.at(-1) ?? lastLine
          return lines.map(parse)
        }
        const found = yield* Effect.try({ try: read, catch: toError })
        for (const item of found) {
          if (item === undefined) continue
          isFull = items.length >= limit
          if (isFull) return false
          items.push(item)
          if (onItem) yield* onItem(item)
        }
        return true
      })
      yield* Stream.runForEachWhile(handle.stdout, take)
      if (isFull) return { items, lastLine, exitCode: 0, message: "" }
      const exitCode = yield* handle.exitCode
      const { buffer } = yield* Fiber.join(errors)
      return { items, lastLine, exitCode, message: buffer.toString().trim() }
    }).pipe(Effect.scoped)
    return Effect.mapError(signal ? Effect.raceFirst(AppProcess.waitForAbort(signal), search) : search, toError)
  }

  /** Searches a folder of which all is ignored without the rules from above it: who names it means what is in it. */
  const runInside: typeof run = Effect.fnUntraced(function* (input, args, parse, onItem) {
    const found = yield* run(input, args, parse, onItem)
    if (found.exitCode !== 1 || hasSearched(found.lastLine)) return found
    const listing = listArguments({ ...input, pattern: "*", hidden: true })
    const any = yield* run({ ...input, limit: 1 }, listing, parseEntry)
    return any.exitCode === 1 ? yield* run(input, ["--no-ignore-parent", ...args], parse, onItem) : found
  })

  const results = <A>({ items, exitCode, message }: { items: ReadonlyArray<A>; exitCode: number; message: string }) => {
    // With 2, ripgrep met errors such as unreadable files, and found what it could; a glob it can't read finds nothing.
    const isPartial = exitCode === 2 && !message.includes("error parsing glob")
    if (exitCode === 0 || exitCode === 1 || isPartial) return Effect.succeed(items)
    return Effect.fail(new RipgrepError({ message: message || `ripgrep failed with code ${exitCode}` }))
  }

  const list = Effect.fnUntraced(function* ({ onEntry, ...input }: FindInput) {
    const { has } = select(input.pattern)
    const parse = (line: string) => {
      const entry = parseEntry(line)
      return has(entry.path) ? entry : undefined
    }
    return yield* results(yield* runInside(input, listArguments(input), parse, onEntry))
  })

  return Service.of({
    glob: Effect.fn("Ripgrep.glob")(list),
    find: Effect.fn("Ripgrep.find")(list),
    grep: Effect.fn("Ripgrep.grep")(function* (input) {
      const { has } = select(input.include)
      const parse = (line: string) => {
        const match = parseMatch(line)
        return match && has(match.entry.path) ? match : undefined
      }
      const found = yield* runInside(input, searchArguments(input), parse)
      if (found.exitCode === 2 && refusedPattern.test(found.message)) {
        return yield* new InvalidPatternError({ pattern: input.pattern, message: found.message })
      }
      return yield* results(found)
    }),
  })
})

export const layer = Layer.effect(Service, make)
export const node = makeGlobalNode({ service: Service, layer, deps: [RipgrepBinary.node, AppProcess.node] })
export const use = serviceUse(Service)
