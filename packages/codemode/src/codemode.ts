// The entry of code mode: a runner takes a short script, runs it against a tree of tools, and always answers with a
// `Result`. Only invalid options throw, and only cancellation ends a run without an answer.
import { Cause, Effect, Schema } from "effect"
import { boundOutput } from "./bound-output.ts"
import { normalizeError } from "./interpreter/diagnostics.ts"
import { loadParser } from "./interpreter/parse.ts"
import { type Ending, runScript } from "./interpreter/runtime.ts"
import type { Result } from "./result.ts"
import type { Tools } from "./tool.ts"
import { type SearchEntry, searchIndex } from "./tool-runtime/catalog.ts"
import * as ToolRuntime from "./tool-runtime.ts"

export { Diagnostic, DiagnosticKind, Failure, Result, Success } from "./result.ts"

export const Input = Schema.Struct({ code: Schema.String })

/** What is absent is unlimited. The bounds of `sizes.ts` and `interpreter/slices.ts` hold regardless. */
export interface Limits {
  readonly timeoutMs?: number | undefined
  readonly maxToolCalls?: number | undefined
  /** For the value's JSON and the log lines together. */
  readonly maxOutputBytes?: number | undefined
}

export interface RunOptions extends ToolRuntime.Hooks {
  readonly tools?: Tools | undefined
  readonly limits?: Limits | undefined
}

export interface Options extends RunOptions {
  /** The estimated tokens that the instructions may spend on signatures. */
  readonly discovery?: { readonly catalogBudget?: number | undefined } | undefined
}

const minimums = [
  ["timeoutMs", 1],
  ["maxToolCalls", 0],
  ["maxOutputBytes", 0],
] as const

const validate = ({ tools = {}, limits = {} }: RunOptions) => {
  ToolRuntime.assertValidTools(tools)
  for (const [name, minimum] of minimums) {
    const limit = limits[name]
    if (limit === undefined || (Number.isSafeInteger(limit) && limit >= minimum)) continue
    throw new RangeError(`${name} must be a safe integer greater than or equal to ${minimum}.`)
  }
}

const withTimeout = (run: Effect.Effect<Ending>, timeoutMs: number | undefined) => {
  if (timeoutMs === undefined) return run
  const error = { kind: "TimeoutExceeded", message: `Execution timed out after ${timeoutMs}ms.` } as const
  return Effect.timeoutOrElse(run, { duration: timeoutMs, orElse: () => Effect.succeed<Ending>({ ok: false, error }) })
}

const executeWithLimits = Effect.fnUntraced(function* (
  code: string,
  { tools = {}, limits = {}, ...hooks }: RunOptions,
  index: ReadonlyArray<SearchEntry>,
): Effect.fn.Return<Result> {
  if (code.trim() === "") {
    return { ok: false, error: { kind: "ParseError", message: "Code cannot be empty." }, toolCalls: [] }
  }
  const runtime = ToolRuntime.make(tools, limits.maxToolCalls, index, hooks)
  const logs: Array<string> = []
  const run = Effect.promise(loadParser).pipe(
    Effect.flatMap((parseProgram) => runScript(() => parseProgram(code), runtime, logs)),
    Effect.catchCause((cause) =>
      Cause.hasInterruptsOnly(cause)
        ? Effect.interrupt
        : Effect.succeed<Ending>({ ok: false, error: normalizeError(Cause.squash(cause)) }),
    ),
  )
  const ending = yield* withTimeout(run, limits.timeoutMs)
  const result = { ...ending, ...(logs.length > 0 && { logs }), toolCalls: runtime.calls }
  return limits.maxOutputBytes === undefined ? result : boundOutput(result, limits.maxOutputBytes)
})

/** A runner for any number of scripts, which share nothing. */
export const make = (options: Options = {}) => {
  validate(options)
  const prepared = ToolRuntime.prepare(options.tools ?? {}, options.discovery?.catalogBudget)
  return {
    catalog: () => prepared.catalog,
    instructions: () => prepared.instructions,
    execute: (code: string) => executeWithLimits(code, options, prepared.searchIndex),
  }
}

export const execute = ({ code, ...options }: RunOptions & typeof Input.Type) => {
  validate(options)
  return executeWithLimits(code, options, searchIndex(options.tools ?? {}))
}
