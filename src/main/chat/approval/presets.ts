// The agent server knows permission rules, not approval modes. These are the rules that stand for each mode, and the
// way back from a project's rules to its mode.
import type { ApprovalMode, SettableApprovalMode } from "../../../bridge/records/chat.ts"
import type { PermissionRule } from "../client/sessions.ts"
import { type Loose, oneOf, recordOf } from "../model/loose.ts"

type Action = PermissionRule["action"]
type Permissions = Readonly<Record<string, Action | Readonly<Record<string, Action>>>>

// biome-ignore format: one list, in the order in which it is written
const permissionNames = [
  "*", "read", "edit", "write", "apply_patch", "glob", "grep", "list", "bash", "task", "external_directory",
  "todowrite", "question", "webfetch", "websearch", "lsp", "open_browser", "execute", "doom_loop", "skill",
  "plan_enter", "plan_exit",
]

/** These are conversations with the user already. They take no part in telling or comparing modes. */
export const ignored: ReadonlySet<string> = new Set(["question", "plan_enter", "plan_exit"])

const allowEverything: Permissions = Object.fromEntries(
  permissionNames.filter((name) => !ignored.has(name)).map((name) => [name, "allow"]),
)

const protectedReadPermission = { "*": "allow", "*.env": "ask", "*.env.*": "ask", "*.env.example": "allow" } as const
const guarded: Permissions = { read: protectedReadPermission, external_directory: "ask", doom_loop: "ask" }

export const approvalModePermissions: Readonly<Record<SettableApprovalMode, Permissions>> = {
  ask: Object.fromEntries(permissionNames.map((name) => [name, ignored.has(name) ? "allow" : "ask"])),
  approve: { ...allowEverything, ...guarded },
  full: allowEverything,
}

/** Accepted as equal to the presets, and never written. */
const shortForms: Readonly<Record<"approve" | "full", Permissions>> = {
  approve: { "*": "allow", ...guarded },
  full: { "*": "allow", task: "allow", todowrite: "allow" },
}

/** A configuration's rules as sessions carry them. What is no action gives no rule. */
const permissionRules = (config: Loose): PermissionRule[] =>
  Object.entries(config).flatMap(([permission, value]) =>
    Object.entries(recordOf(value) ?? { "*": value }).flatMap(([pattern, given]) => {
      const action = oneOf(given, ["allow", "ask", "deny"])
      return action ? [{ permission, pattern, action }] : []
    }),
  )

export const approvalModeSessionPermissions = (mode: SettableApprovalMode) =>
  permissionRules(approvalModePermissions[mode])

/** With the rules by which the agent server goes where a configuration says nothing. */
export const completeRules = (config: Loose = {}) => [shortForms.approve, config].flatMap(permissionRules)

const keysOf = (config: Loose) => Object.keys(config).filter((key) => !ignored.has(key))

function alwaysAsks(value: unknown): boolean {
  const patterns = recordOf(value)
  return patterns ? keysOf(patterns).every((key) => alwaysAsks(patterns[key])) : value === "ask"
}

function isSame(given: unknown, expected: unknown): boolean {
  const [left, right] = [recordOf(given), recordOf(expected)]
  if (!left || !right) return given === expected
  return keysOf(left).length === keysOf(right).length && keysOf(right).every((key) => isSame(left[key], right[key]))
}

export function approvalModeFromPermission(config: Loose | undefined): ApprovalMode {
  if (!config) return "approve"
  if (config["*"] === "ask" && alwaysAsks(config)) return "ask"
  const fits = (mode: "approve" | "full") =>
    isSame(config, approvalModePermissions[mode]) || isSame(config, shortForms[mode])
  return fits("approve") ? "approve" : fits("full") ? "full" : "custom"
}
