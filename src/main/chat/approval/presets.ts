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
/** Another name here makes the modes that are stored without it «Пользовательский режим»: there, "*" allows it. */
const guarded: Permissions = { read: protectedReadPermission, external_directory: "ask", doom_loop: "ask" }

export const approvalModePermissions: Readonly<Record<SettableApprovalMode, Permissions>> = {
  ask: Object.fromEntries(permissionNames.map((name) => [name, ignored.has(name) ? "allow" : "ask"])),
  approve: { ...allowEverything, ...guarded },
  full: allowEverything,
}

/** The least that must be written for a mode to be recognised. Never written by the app. */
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

/** The rules may be from a version that knew fewer names, or more. What they don't name goes by "*". */
function comesTo(mode: "approve" | "full", config: Loose): boolean {
  const preset: Loose = approvalModePermissions[mode]
  const valueIn = (rules: Loose, name: string) => rules[name] ?? rules["*"]
  // A pattern such as "external_*" may overrule what is guarded.
  const isName = (name: string) => name in preset || /^[a-z\d_]+$/.test(name)
  return (
    keysOf(shortForms[mode]).every((name) => name in config) &&
    keysOf({ ...preset, ...config }).every(
      (name) => isName(name) && isSame(valueIn(config, name), valueIn(preset, name)),
    )
  )
}

export function approvalModeFromPermission(config: Loose | undefined): ApprovalMode {
  if (!config) return "approve"
  if (config["*"] === "ask" && alwaysAsks(config)) return "ask"
  return comesTo("approve", config) ? "approve" : comesTo("full", config) ? "full" : "custom"
}
