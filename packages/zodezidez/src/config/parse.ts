// From a configuration text to a checked document, with errors that say where the fault is.

import { isPlainObject } from "@zodezidez/core/util/merge"
import { InvalidError, type Issue, JsonError } from "@zodezidez/core/v1/config/error"
import { Result, Schema, SchemaAST, SchemaIssue } from "effect"
import { type ParseError, parse, printParseErrorCode } from "jsonc-parser"
import type { Expanded } from "./variable.ts"

/** Reads JSON with comments and trailing commas. Errors quote an expanded text as it was written. */
export const jsonc = (source: string | Expanded, path: string): unknown => {
  const { text, written, origin } =
    typeof source === "string" ? { text: source, written: source, origin: (offset: number) => offset } : source
  const errors: Array<ParseError> = []
  const value: unknown = parse(text, errors, { allowTrailingComma: true })
  if (errors.length === 0) return value
  const issues = errors.map(({ error, offset }) => describe(printParseErrorCode(error), written, origin(offset)))
  const message = ["", "--- JSONC Input ---", written, "--- Errors ---", ...issues, "--- End ---"].join("\n")
  throw new JsonError({ path, message })
}

const describe = (kind: string, text: string, offset: number) => {
  const before = text.slice(0, offset).split("\n")
  const line = before.length
  const column = before.at(-1)!.length + 1
  const quoted = text.split("\n")[line - 1]
  const position = `${kind} at line ${line}, column ${column}`
  return quoted ? `${position}\n   Line ${line}: ${quoted}\n${" ".repeat(column + 9)}^` : position
}

/** Checks a document against a schema; faults name `source`. Unknown top-level keys of a closed record are faults. */
export const schema = <S extends Schema.ConstraintDecoder<unknown>>(
  schema: S,
  data: unknown,
  source: string,
): S["Type"] => {
  const keys = topLevelExtraKeys(schema, data)
  if (keys.length > 0) {
    const message = `Unrecognized key${keys.length > 1 ? "s" : ""}: ${keys.join(", ")}`
    throw new InvalidError({ path: source, issues: [{ code: "unrecognized_keys", keys, path: [], message }] })
  }
  const result = Schema.decodeUnknownResult(schema)(data, { errors: "all" })
  if (Result.isSuccess(result)) return inOrderOf(data, result.success)
  throw new InvalidError({ path: source, issues: issues(result.failure.issue) }, { cause: result.failure })
}

export const topLevelExtraKeys = (schema: Schema.Constraint, data: unknown): Array<string> => {
  const { ast } = schema
  if (!SchemaAST.isObjects(ast) || ast.indexSignatures.length > 0 || !isPlainObject(data)) return []
  const known = new Set(ast.propertySignatures.map(({ name }) => name))
  return Object.keys(data).filter((key) => !known.has(key))
}

const toStandard = SchemaIssue.makeFormatterStandardSchemaV1()

const issues = (issue: SchemaIssue.Issue): Array<Issue> =>
  toStandard(issue).issues.map((each) => ({ ...each, path: (each.path ?? []).map(String) }))

/** Decoding lists keys as the schema declares them; a document keeps the order of its author. */
const inOrderOf = <A>(data: unknown, decoded: A): A => {
  if (!isPlainObject(data) || !isPlainObject(decoded)) return decoded
  const keys = Object.keys(data).filter((key) => Object.hasOwn(decoded, key))
  return { ...Object.fromEntries(keys.map((key) => [key, undefined])), ...decoded }
}
