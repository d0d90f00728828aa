// The log: one line of key=value pairs for each record, appended to a file and, when asked for, to standard error.
import { closeSync, openSync, writeSync } from "node:fs"
import { join } from "node:path"
import { Cause, Effect, Formatter, Inspectable, Logger, type LogLevel, References } from "effect"
import * as Global from "../global.ts"
import { isPlainObject } from "../util/merge.ts"
import { runID } from "./shared.ts"

type Pair = readonly [key: string, value: unknown]

/** The entries of a record and of the records inside it, each under its path. */
const flatten = (value: Record<string, unknown>, prefix = "", met = new Set<unknown>()): Array<Pair> => {
  if (met.has(value)) return [[prefix, "[Circular]"]]
  met.add(value)
  const entries = Object.entries(value)
  if (entries.length === 0) return prefix ? [[prefix, value]] : []
  return entries.flatMap(([key, each]): Array<Pair> => {
    const path = prefix ? `${prefix}.${key}` : key
    return isPlainObject(each) ? flatten(each, path, met) : [[path, each]]
  })
}

const bare = /^[^\s="\\]+$/

const render = (value: unknown) => {
  const text = typeof value === "string" ? value : Formatter.format(value)
  return bare.test(text) ? text : JSON.stringify(text)
}

export const formatter = (run = runID): Logger.Logger<unknown, string> =>
  Logger.make(({ cause, date, fiber, logLevel, message }) => {
    const pairs: Array<Pair> = [
      ["timestamp", date.toISOString()],
      ["level", logLevel.toUpperCase()],
      ["run", run],
    ]
    for (const each of Array.isArray(message) ? message : [message]) {
      const value = Inspectable.toJson(each)
      pairs.push(...(isPlainObject(value) ? flatten(value) : [["message", value] as const]))
    }
    if (cause.reasons.length > 0) pairs.push(["cause", Cause.pretty(cause)])
    const spans = fiber.getRef(References.CurrentLogSpans).map(([label, start]) => [label, date.getTime() - start])
    pairs.push(...flatten(Object.fromEntries(spans)), ...flatten({ ...fiber.getRef(References.CurrentLogAnnotations) }))
    return pairs.map(([key, value]) => `${key}=${render(value)}`).join(" ")
  })

/**
 * Writes each line at once, in a single append: the last words before a crash are in the file, and the lines of several
 * processes do not mix.
 */
export const fileLogger = (path = join(Global.Path.log, "zodezidez.log"), run = runID) =>
  Effect.acquireRelease(
    Effect.sync(() => ({ descriptor: openSync(path, "a"), open: true })),
    (file) =>
      Effect.sync(() => {
        // Tasks that outlive the logger may still call it, when the number already stands for another file.
        file.open = false
        closeSync(file.descriptor)
      }),
  ).pipe(
    Effect.map((file) =>
      Logger.map(formatter(run), (line) => {
        if (!file.open) return
        try {
          writeSync(file.descriptor, `${line}\n`)
        } catch {
          // A full disk must not end the work that wanted to log.
        }
      }),
    ),
  )

const standardErrorLogger = Logger.map(formatter(), (line) => {
  process.stderr.write(`${line}\n`)
})

const levels: Readonly<Record<string, LogLevel.LogLevel>> = {
  DEBUG: "Debug",
  INFO: "Info",
  WARN: "Warn",
  ERROR: "Error",
}

export const minimumLogLevel = (): LogLevel.LogLevel =>
  levels[process.env.ZODEZIDEZ_LOG_LEVEL?.toUpperCase() ?? ""] ?? "Info"

export const loggers = () => [
  fileLogger(),
  ...(process.env.ZODEZIDEZ_PRINT_LOGS === "1" ? [Effect.succeed(standardErrorLogger)] : []),
]
