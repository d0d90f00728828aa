/** A tool block with its three JSON texts parsed, and the rules by which values are read from them. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import { asObject, type JsonObject, parseObject } from "../../../render/json.ts"

export interface ParsedCall {
  tool: ToolBlock
  input?: JsonObject
  output?: JsonObject
  metadata?: JsonObject
  /** Children of the metadata. */
  display?: JsonObject
  filediff?: JsonObject
}

/** Blocks are replaced and never changed, so a result holds for as long as its block lives. */
export function perBlock<Result>(compute: (tool: ToolBlock) => Result): (tool: ToolBlock) => Result {
  const results = new WeakMap<ToolBlock, Result>()
  return (tool) => {
    const result = results.get(tool) ?? compute(tool)
    results.set(tool, result)
    return result
  }
}

export const parseCall = perBlock((tool): ParsedCall => {
  const metadata = parseObject(tool.metadata)
  return {
    tool,
    input: parseObject(tool.input),
    output: parseObject(tool.output),
    metadata,
    display: asObject(metadata?.display),
    filediff: asObject(metadata?.filediff),
  }
})

export const isUnfinished = ({ status }: Pick<ToolBlock, "status">) => status === "pending" || status === "running"

/** The browser tool also completes when it refuses an address. Then it names no page to open. */
export const hasFailed = ({ name, status, browserTarget }: ToolBlock) =>
  status === "error" || (name === "open_browser" && status === "completed" && !browserTarget)

/** The first of these fields that holds more than blanks, trimmed. */
export function firstText(object: JsonObject | undefined, ...keys: string[]): string {
  return firstFound(keys, (key) => stringOf(object?.[key])?.trim())
}

export function stringOf(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined
}

export function firstNumber(object: JsonObject | undefined, ...keys: string[]): number | undefined {
  for (const key of keys) {
    const value = object?.[key]
    if (typeof value === "number" && Number.isFinite(value)) return value
    if (typeof value === "string" && /^\d+$/.test(value)) return Number(value)
  }
  return undefined
}

/** Stops at the first item that gives a text. */
export function firstFound<Item>(items: readonly Item[], find: (item: Item) => string | undefined): string {
  for (const item of items) {
    const found = find(item)
    if (found) return found
  }
  return ""
}

export const patchOf = (object: JsonObject | undefined) => firstText(object, "patchText", "patch", "diff")

export const metadataDiff = ({ metadata, filediff }: ParsedCall) =>
  firstText(metadata, "diff") || firstText(filediff, "patch")
