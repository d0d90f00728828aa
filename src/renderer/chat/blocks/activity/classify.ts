/** What kind of activity a tool call is: by its name for the agent's own tools, by its words for any other. */
import type { ToolBlock } from "../../../../bridge/records/chat.ts"
import type { JsonObject } from "../../../render/json.ts"
import { firstPathField } from "./paths.ts"

export type FileActionKind = "reading" | "editing"

export type ActivityKind =
  | FileActionKind
  | "searching"
  | "fetching"
  | "browser"
  | "task"
  | "todo"
  | "question"
  | "skill"
  | "checking"
  | "planning"
  | "running"
  | "tool"

/**
 * Keys are exact and case-sensitive. A tool listed here keeps its kind whatever its title says,
 * even when its input names no file.
 */
export const KIND_BY_TOOL = new Map<string, ActivityKind>([
  ["read", "reading"],
  ["edit", "editing"],
  ["write", "editing"],
  ["apply_patch", "editing"],
  ["grep", "searching"],
  ["glob", "searching"],
  ["list", "searching"],
  ["websearch", "searching"],
  ["webfetch", "fetching"],
  ["open_browser", "browser"],
  ["task", "task"],
  ["todowrite", "todo"],
  ["question", "question"],
  ["skill", "skill"],
  ["lsp", "checking"],
  ["plan_exit", "planning"],
  ["plan", "planning"],
  ["bash", "running"],
])

/**
 * Matches inside longer words too, so "db_create_row" is editing by its "create".
 */
export const EDITING_WORDS = /edit|write|patch|create|update|delete|insert|replace|apply/

/**
 * Lower case, because the patterns tested against it have no flag for case.
 */
export const wordsOf = (tool: ToolBlock) => `${tool.name} ${tool.title}`.toLowerCase()

export const isFileKind = (kind: ActivityKind | undefined) => kind === "reading" || kind === "editing"

export function classifyToolCall(tool: ToolBlock, input: JsonObject | undefined): ActivityKind {
  const known = KIND_BY_TOOL.get(tool.name)
  if (known) return known
  const words = wordsOf(tool)
  if (/read|view|cat/.test(words) && firstPathField(input)) return "reading"
  return EDITING_WORDS.test(words) ? "editing" : "tool"
}
