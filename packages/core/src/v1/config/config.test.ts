/*
 * Decodes small documents with the schemas of the whole configuration and of a single agent, and
 * checks what comes out or which message is thrown. The first groups look at values that decoding
 * changes: permissions, switches in `tools`, unknown agent keys and `maxSteps`. Two tables at the
 * end, one of valid and one of faulty documents, feed the same decoder. No test shares state with
 * another, so their order is free.
 */
import { Schema } from "effect"
import { describe, expect, it } from "vitest"
import * as Agent from "./agent.ts"
import * as Config from "./config.ts"

/**
 * The synchronous decoder throws on a fault, which the refusals below rely on.
 */
const decode = Schema.decodeUnknownSync(Config.Info)
const decodeAgent = Schema.decodeUnknownSync(Agent.Info)
/**
 * `toEqual` ignores the order of keys, but the order of permission rules has meaning. JSON text
 * makes the order part of the comparison.
 */
const ordered = (value: unknown) => JSON.stringify(value)

describe("permission", () => {
  it("turns a bare action into a rule for everything", () => {
    expect(decode({ permission: "allow" }).permission).toEqual({ "*": "allow" })
  })

  it("keeps rules and patterns in the order they are written", () => {
    const permission = { "*": "ask", my_tool: "deny", bash: { "*": "ask", "git *": "allow" }, read: "allow" }
    expect(ordered(decode({ permission }).permission)).toBe(ordered(permission))
  })

  it("refuses patterns where there is no resource", () => {
    // The pattern looks for the path in the message, so a refusal for some other reason does not
    // pass.
    expect(() => decode({ permission: { webfetch: { "*": "ask" } } })).toThrow(/\["permission"\]\["webfetch"\]/)
  })
})

describe("agent", () => {
  // In the first case `write` becomes `edit: "deny"` and `bash` becomes `"allow"`. The written
  // `edit: "ask"` then replaces the value but not its place, so `edit` still comes first. In the
  // second, both switches land on `edit` and the later one wins.
  it.each([
    {
      // The switches keep their place before the rules that are written out.
      written: { tools: { write: false, bash: true }, permission: { edit: "ask" } },
      permission: { edit: "ask", bash: "allow" },
    },
    { written: { tools: { patch: true, edit: false } }, permission: { edit: "deny" } },
    { written: { permission: "deny" }, permission: { "*": "deny" } },
    { written: {}, permission: {} },
  ])("reads the rules of $written", ({ written, permission }) => {
    expect(ordered(decodeAgent(written).permission)).toBe(ordered(permission))
  })

  it("offers unknown keys to the model as options and keeps them", () => {
    const agent = decodeAgent({ name: "x", reasoningEffort: "high", options: { a: 1 } })
    expect(agent.options).toEqual({ a: 1, reasoningEffort: "high" })
    // The key is copied into the options, not moved.
    expect(agent.reasoningEffort).toBe("high")
  })

  it("takes the older name of steps", () => {
    expect(decodeAgent({ maxSteps: 5 }).steps).toBe(5)
    expect(decodeAgent({ maxSteps: 5, steps: 2 }).steps).toBe(2)
    // The key itself must be missing; one that holds undefined would fail here.
    expect(decodeAgent({})).not.toHaveProperty("steps")
  })

  it("stays the same when it is encoded and read again", () => {
    const agent = decodeAgent({ tools: { write: false }, maxSteps: 3, effort: 1 })
    expect(decodeAgent(Schema.encodeSync(Agent.Info)(agent))).toEqual(agent)
  })
})

const accepted = [
  { agent: { x: { color: "#FF5733" }, y: { color: "#ff5733" }, z: { color: "accent" } } },
  { lsp: { mine: { command: ["x"], extensions: [] } } },
  { lsp: { pyright: { disabled: true } } },
  { lsp: { mine: { disabled: true } } },
  { lsp: true },
  { mcp: { x: { enabled: false } } },
  { subagent_depth: 0 },
  { references: { a: "./docs", b: { repository: "o/r", branch: "main" }, c: { path: "/x", hidden: true } } },
  { plugin: ["a", ["b", { on: true }]] },
  { experimental: { policies: [{ action: "provider.use", effect: "deny", resource: "*" }] } },
]

/**
 * Each document stands beside a pattern for its message. The LSP pattern is anchored at both ends,
 * so it also proves that no further fault is reported. The ports 0 and 65536 lie just outside the
 * allowed range.
 */
const refused = [
  [{ agent: { x: { color: "#FF573" } } }, /color/],
  [{ agent: { x: { color: "purple" } } }, /color/],
  [
    { lsp: { mine: { command: ["x"] } } },
    /^For custom LSP servers, 'extensions' array is required\.\n {2}at \["lsp"\]$/,
  ],
  [{ mcp: { x: { type: "remote" } } }, /mcp/],
  [{ mcp: { x: { type: "remote", url: "http://x", oauth: { callbackPort: 0 } } } }, /callbackPort/],
  [{ mcp: { x: { type: "remote", url: "http://x", oauth: { callbackPort: 65536 } } } }, /callbackPort/],
  [{ tool_output: { max_lines: 0 } }, /max_lines/],
  [{ plugin: [["a"]] }, /plugin/],
  [{ model: null }, /model/],
  [{ experimental: { policies: [{ action: "other", effect: "deny", resource: "*" }] } }, /action/],
] as const

it.each(accepted)("accepts %j", (document) => {
  // Decoding adds `options` and `permission` to agents, so the result may hold more than the
  // document, but nothing less.
  expect(decode(document)).toMatchObject(document)
})

it.each(refused)("refuses %j", (document, reason) => {
  expect(() => decode(document)).toThrow(reason)
})
