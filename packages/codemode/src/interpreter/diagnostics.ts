// What is said of an error: to the host when it ends the run, and to the script when it is caught.
import { copyOut } from "../data-boundary.ts"
import type { Diagnostic } from "../result.ts"
import { LimitError } from "../sizes.ts"
import { containsRuntimeReference } from "../stdlib/containment.ts"
import { ToolError, ToolRuntimeError } from "../tool-error.ts"
import { isDataObject } from "../values.ts"
import { createErrorValue, errorConstructors, InterpreterRuntimeError, ProgramThrow } from "./errors.ts"

/**
 * Turns whatever evaluation throws into a diagnostic for the host or into a value for a script's
 * `catch`. Both ways meet in `normalizeError`, which tests the known error classes in order and
 * falls back to a general failure, so host errors reach either reader with matching file paths
 * replaced. A value that the script threw itself is described for the host but handed back
 * unchanged to a `catch`.
 */
export const publicErrorMessage = (text: string) =>
  text.replace(/\/(?:Users|home|private|tmp|var\/folders)\/[^\s"'`]+/g, "<redacted-path>")

const describeThrown = (value: unknown) => {
  // Tested first, so that a function or other reference never gets as far as `copyOut`.
  if (containsRuntimeReference(value)) return "a non-data value"
  if (typeof value === "string") return value
  if (isDataObject(value) && typeof value.message === "string") return value.message
  return JSON.stringify(copyOut(value)) ?? "undefined"
}

/**
 * Other RangeErrors, such as one for an invalid array length, must not be reported as deep
 * nesting, so the message is checked as well.
 */
const isTooDeep = (error: unknown) =>
  error instanceof RangeError &&
  ["call stack", "recursion"].some((words) => error.message.toLowerCase().includes(words))

const fromInterpreter = ({ kind, message, node, suggestions }: InterpreterRuntimeError): Diagnostic => {
  const location = node?.loc && { line: node.loc.start.line, column: node.loc.start.column + 1 }
  return {
    kind,
    message: location ? `${message} (line ${location.line}, col ${location.column})` : message,
    ...(location && { location }),
    ...(suggestions && { suggestions }),
  }
}

/** Walks a value that the script has thrown, and fails as any walk does when that is too large or too deep. */
export const normalizeError = (error: unknown): Diagnostic => {
  if (error instanceof InterpreterRuntimeError) return fromInterpreter(error)
  if (error instanceof ToolRuntimeError) {
    const { kind, message, suggestions } = error
    return { kind, message, ...(suggestions.length > 0 && { suggestions }) }
  }
  if (error instanceof ToolError) return { kind: "ToolFailure", message: publicErrorMessage(error.message) }
  const kind = "ExecutionFailure"
  if (error instanceof ProgramThrow) return { kind, message: `Uncaught: ${describeThrown(error.value)}` }
  if (isTooDeep(error)) return { kind, message: "Execution exceeded the maximum nesting depth." }
  if (!(error instanceof Error)) return { kind, message: publicErrorMessage(String(error)) }
  return { kind: error.name === "SyntaxError" ? "ParseError" : kind, message: publicErrorMessage(error.message) }
}

/** Throws again what no script may catch. */
export const caughtErrorValue = (error: unknown) => {
  if (error instanceof LimitError) throw error
  if (error instanceof ProgramThrow) return error.value
  if (error instanceof InterpreterRuntimeError) return createErrorValue(error.errorName, error.message)
  // A stack overflow keeps its name, so the script catches a RangeError whose message is the one
  // about nesting depth.
  const name = error instanceof Error && errorConstructors.has(error.name) ? error.name : "Error"
  return createErrorValue(name, normalizeError(error).message)
}
