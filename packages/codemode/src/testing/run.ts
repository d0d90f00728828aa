// Runs a script for a test, and runs the same text in Node to have something to hold it against.
import { Effect } from "effect"
import * as CodeMode from "../codemode.ts"
import * as Tool from "../tool.ts"

export const run = (code: string, options: CodeMode.RunOptions = {}) =>
  Effect.runPromise(CodeMode.execute({ code, ...options }))

/** The value, or the kind and message of the failure. */
export const outcome = async (code: string, options?: CodeMode.RunOptions) => {
  const result = await run(code, options)
  return result.ok ? result.value : `${result.error.kind}: ${result.error.message}`
}

const AsyncFunction = (async () => {}).constructor as new (body: string) => () => Promise<unknown>

export const inNode = (code: string) => new AsyncFunction(`"use strict";\n${code}`)()

export const tool = (run: Tool.Definition["run"], description = "", input: Tool.ToolSchema = { type: "object" }) =>
  Tool.make({ description, input, run })
