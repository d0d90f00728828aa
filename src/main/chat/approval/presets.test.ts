/*
 * Checks the way from a configuration to its mode, for complete presets, short forms and sets with
 * other names than the presets have. The last test goes the other way and fixes the order of the
 * rules that a session gets from a mode.
 */
import { expect, it } from "vitest"
import { approvalModeFromPermission, approvalModePermissions, approvalModeSessionPermissions } from "./presets.ts"

const { ask, approve, full } = approvalModePermissions
const read = { "*.env.example": "allow", "*.env.*": "ask", "*.env": "ask", "*": "allow" }
/**
 * Names that are left out go by "*", so this equals the full "approve" preset.
 */
const short = { "*": "allow", read, external_directory: "ask", doom_loop: "ask" }

it.each([
  [undefined, "approve"],
  [{ ...ask, question: "deny" }, "ask"],
  [{ "*": "ask", bash: { "git *": "ask" } }, "ask"],
  [{ "*": "ask", bash: "allow" }, "custom"],
  [{ ...approve, question: "deny" }, "approve"],
  [short, "approve"],
  [{ ...short, read: { ...read, "*.env": "allow" } }, "custom"],
  [full, "full"],
  [{ ...full, mcp_tool: "deny" }, "custom"],
  [{ "*": "allow", task: "allow", todowrite: "allow" }, "full"],
  [{ "*": "allow" }, "custom"],
])("tells the mode of rules %#", (config, mode) => expect(approvalModeFromPermission(config)).toBe(mode))

const without = (config: object, ...names: string[]) =>
  Object.fromEntries(Object.entries(config).filter(([name]) => !names.includes(name)))

// An unknown name is compared with the preset's "*": `new_tool` fits "approve" when allowed, not
// when it asks. A wildcard such as "external_*" is no plain name and gives "custom".
it.each([
  ["fewer names", without(ask, "skill", "lsp"), "ask"],
  ["fewer names", without(approve, "skill", "lsp"), "approve"],
  ["fewer names", without(full, "skill", "doom_loop"), "full"],
  ["more names", { ...ask, new_tool: "ask" }, "ask"],
  ["more names", { ...approve, new_tool: "allow" }, "approve"],
  ["more names", { ...full, new_tool: "allow" }, "full"],
  ["fewer questions", without(approve, "external_directory"), "custom"],
  ["fewer questions", { ...ask, new_tool: "allow" }, "custom"],
  ["fewer questions", { ...approve, "external_*": "allow" }, "custom"],
  ["more questions", { ...approve, new_tool: "ask" }, "custom"],
])("of a version with %s, rules %# are still told by what they allow", (_, config, mode) =>
  expect(approvalModeFromPermission(config)).toBe(mode),
)

it("puts a session's exceptions after the general rules that they beat", () => {
  const rules = approvalModeSessionPermissions("approve").map((rule) => Object.values(rule).join(" "))
  // Later rules win: ".env.example" meets the question for "*.env.*" first and is then allowed by
  // its own rule.
  expect(rules.slice(0, 6).join(", ")).toBe(
    "* * allow, read * allow, read *.env ask, read *.env.* ask, read *.env.example allow, edit * allow",
  )
})
