// One run of a script, from its text to its value as JSON data: the interpreter's parts are put together here.
import type { Program } from "acorn"
import { Effect, Semaphore } from "effect"
import { copyIn, copyOut } from "../data-boundary.ts"
import type { Failure, Success } from "../result.ts"
import { MAX_LOG_TEXT, tooLarge } from "../sizes.ts"
import type { CodeModeToolRuntime } from "../tool-runtime.ts"
import { normalizeError, publicErrorMessage } from "./diagnostics.ts"
import { evaluateExpression } from "./expressions.ts"
import { invokeFunction } from "./functions.ts"
import { globalScope } from "./globals.ts"
import type { Interpreter, Task } from "./model.ts"
import { drainPendingSettlements, settle, TOOL_CALL_CONCURRENCY } from "./promises.ts"
import { Slices } from "./slices.ts"
import { evaluateBlock, evaluateStatement } from "./statements.ts"

export type Ending = Pick<Success, "ok" | "value"> | Pick<Failure, "ok" | "error">

/** A host may show the result as indented JSON. */
const RESULT_INDENT = 2

const logTo = (logs: Array<string>) => {
  let length = 0
  return (entry: string) => {
    // The line break counts, or empty entries would be free.
    length += entry.length + 1
    if (length > MAX_LOG_TEXT) throw tooLarge("The console output", MAX_LOG_TEXT, "characters")
    logs.push(publicErrorMessage(entry))
  }
}

function* evaluateProgram(run: Interpreter, parse: () => Program): Task<Ending> {
  try {
    const program = parse()
    if (run.isDue()) yield
    const completion = yield* evaluateBlock(run, program, globalScope())
    const value = yield* settle(run, typeof completion === "object" ? completion.returned : run.lastValue)
    yield* drainPendingSettlements(run)
    if (run.isDue()) yield
    return { ok: true, value: copyOut(copyIn(value, "Execution result"), true, RESULT_INDENT) as Success["value"] }
  } catch (error) {
    // Still inside a slice, since describing a thrown value is work that the script decides on.
    return { ok: false, error: normalizeError(error) }
  }
}

/** Tool calls that are still under way end with it. A slice that is cut off is a defect. */
export const runScript = (parse: () => Program, tools: CodeModeToolRuntime, logs: Array<string>) => {
  const slices = new Slices()
  const run: Interpreter = {
    tools,
    callPermits: Semaphore.makeUnsafe(TOOL_CALL_CONCURRENCY),
    pendingSettlements: new Set(),
    lastValue: undefined,
    log: logTo(logs),
    isDue: slices.isDue,
    evaluateExpression: (node, scope) => evaluateExpression(run, node, scope),
    evaluateStatement: (node, scope) => evaluateStatement(run, node, scope),
    invokeFunction: (callee, args) => invokeFunction(run, callee, args),
  }
  return Effect.scoped(slices.run(evaluateProgram(run, parse)))
}
