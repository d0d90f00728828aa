/*
 * Drives the tool set of one step through its public `execute` functions, with the registry,
 * plugins, MCP servers and truncation replaced by fakes. Every test goes through `call`, which
 * resolves the tools for a fixed agent and message, runs one of them by name and hands back what
 * it returned together with what reached the fake processor. A `World` says how the fakes differ
 * from their quiet defaults. Permissions come from the real node, so a refusal here is a true
 * `DeniedError`, and the order of checks, plugins, questions and work can be told from which error
 * arrives first.
 */
import { it } from "@effect/vitest"
import type { Client } from "@modelcontextprotocol/sdk/client/index.js"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { unfollowed } from "@zodezidez/core/snapshot/step-changes"
import { SessionID } from "@zodezidez/schema/session-id"
import type * as SessionV1 from "@zodezidez/schema/v1/session"
import type { TriggerHooks } from "@zodezidez-ai/plugin"
import { Effect, Layer, Logger, Schema } from "effect"
import { describe, expect } from "vitest"
import * as MCP from "../mcp/index.ts"
import * as Permission from "../permission/index.ts"
import * as Plugin from "../plugin/index.ts"
import { inInstance } from "../testing/instance.ts"
import { hooked } from "../testing/model.ts"
import { model } from "../testing/provider.ts"
import { assistantMessage, partOf, userMessage } from "../testing/session.ts"
import * as ToolRegistry from "../tool/registry.ts"
import type { ToolContext, ToolExecuteResult } from "../tool/tool.ts"
import * as Truncate from "../tool/truncate.ts"
import * as SessionTools from "./tools.ts"

/**
 * Shared by all tests and never changed by them: `call` makes its own part and lists on each run.
 */
const sessionID = SessionID.make("ses_1")
const message = assistantMessage(userMessage(sessionID))
/**
 * The pattern "*" covers whatever a tool asks about, so a rule made here allows or denies the
 * whole permission.
 */
const rule = (permission: string, action: "allow" | "deny") => ({ permission, action, pattern: "*" })
const agent = { name: "build", mode: "primary" as const, permission: [rule("*", "allow")], options: {} }

/**
 * What one test changes about the surroundings of a call. An empty world has a "read" that returns
 * empty output, no MCP servers, no plugin hooks and no rules beside the agent's.
 */
interface World {
  /** What the registry's only tool, "read", does. */
  readonly read?: (args: any, context: ToolContext) => Effect.Effect<ToolExecuteResult, Error>
  /**
   * Spread over fakes of `clients` and `tools` that answer with nothing, so a test names just the
   * methods that its tool reaches.
   */
  readonly mcp?: Partial<MCP.Interface>
  /**
   * The hooks get the very objects that the call works with, and act by changing them in place.
   */
  readonly hooks?: TriggerHooks
  /**
   * The session's rules, merged behind the agent's "allow everything"; a deny given here therefore
   * takes effect.
   */
  readonly permission?: ReadonlyArray<ReturnType<typeof rule>>
}

/** Calls one of the tools of a step, and gives its result beside what it has left on its part. */
const call = (name: string, args: unknown, world: World = {}, abortSignal?: AbortSignal) =>
  Effect.gen(function* () {
    // The call counts as already running since 1, a start time that no clock would give, so a test
    // can see whether progress has replaced it.
    const state = { status: "running" as const, input: {}, time: { start: 1 } }
    // Reassigned by `updateToolCall` below. It has to be read after the tool has run, as it is in
    // the returned object.
    let part = partOf(message, { type: "tool", tool: name, callID: "call", state }) as SessionV1.ToolPart
    // Outputs that the tool stored itself through the processor, as opposed to those it merely
    // returned.
    const completed: Array<unknown> = []
    // Gets the call's ID once for each piece of work that is run as possibly changing files.
    const running: Array<string> = []
    const tools = yield* SessionTools.Service.use((service) =>
      service.resolve({
        agent,
        session: { id: sessionID },
        rules: Effect.succeed({ ruleset: Permission.merge(agent.permission, world.permission ?? []) }),
        model: model("m"),
        processor: {
          message,
          // Applies the change at once to the local part, in place of a stored one.
          updateToolCall: (_, change) => Effect.sync(() => (part = change(part))),
          completeToolCall: (_, output) => Effect.sync(() => void completed.push(output)),
          changesOf: (callID) => ({
            ...unfollowed,
            // Notes the call and then lets the work through, so the tool still does its job.
            running: (work) => {
              running.push(callID)
              return unfollowed.running(work)
            },
          }),
        },
        bypassAgentCheck: false,
        messages: [],
        promptOps: {} as never,
      }),
    )
    // Without a signal the key is left out altogether, which makes the tools fall back on a signal
    // of their own.
    const options = { toolCallId: "call", messages: [], ...(abortSignal && { abortSignal }) }
    // The async wrapper turns a synchronous throw, such as that of a tool name that doesn't exist,
    // into a rejection as well. The error is passed on as it is, so that tests can check its
    // class.
    const result = yield* Effect.tryPromise({
      try: async () => tools[name]!.execute!(args, options),
      catch: (error) => error as Error,
    })
    // The names keep the order in which the tools were added: the registry's first, then those for
    // resources, then those of MCP servers.
    return { result, part, completed, running, names: Object.keys(tools) }
  }).pipe(
    Effect.provide(
      LayerNode.compile(SessionTools.node, [
        [
          MCP.node,
          Layer.mock(MCP.Service, { clients: () => Effect.succeed({}), tools: () => Effect.succeed({}), ...world.mcp }),
        ],
        [Plugin.node, Layer.succeed(Plugin.Service, hooked(world.hooks ?? {}))],
        [
          ToolRegistry.node,
          Layer.mock(ToolRegistry.Service, {
            // Nothing between `execute` and this tool checks the arguments against `parameters`,
            // which is why tests may call "read" with an empty object.
            tools: () =>
              Effect.succeed([
                {
                  id: "read",
                  description: "Reads",
                  parameters: Schema.Struct({ path: Schema.String }),
                  execute: world.read ?? (() => Effect.succeed({ title: "", output: "", metadata: {} })),
                },
              ]),
          }),
        ],
        [
          Truncate.node,
          Layer.mock(Truncate.Service, { output: (content) => Effect.succeed({ content, truncated: false }) }),
        ],
      ]),
    ),
    inInstance("/repo"),
    Effect.provide(Logger.layer([])),
  )

/**
 * Swaps failure and success and keeps the message. A task that succeeds makes this fail, so a
 * refusal that didn't happen can't go unnoticed.
 */
const fails = <A, E extends Error, R>(task: Effect.Effect<A, E, R>) =>
  Effect.map(Effect.flip(task), ({ message }) => message)

describe("a tool of the registry", () => {
  const attachments = [{ type: "file" as const, mime: "image/png", url: "data:image/png;base64,AAAA" }]

  // The path "a" becomes "ab" before the tool runs, the tool returns "ab", and the second hook
  // makes "ab of ab" of it.
  it.live("runs with what plugins make of its arguments, and they see its result", () =>
    Effect.gen(function* () {
      const { result } = yield* call(
        "read",
        { path: "a" },
        {
          read: ({ path }) => Effect.succeed({ title: "Read", output: path, metadata: {}, attachments }),
          hooks: {
            "tool.execute.before": (_, { args }) => {
              // Changes the argument object itself; a copy made anywhere between the hook and the
              // tool would lose the "b".
              args.path += "b"
            },
            "tool.execute.after": ({ args }, output) => {
              output.output += ` of ${args.path}`
            },
          },
        },
      )
      // A file leaves the tool without an ID. It has to come out tied to the session and message,
      // with a new part ID.
      const ids = { id: expect.stringMatching(/^prt_/), sessionID, messageID: message.id }
      expect(result).toMatchObject({ title: "Read", output: "ab of ab", attachments: [{ ...attachments[0], ...ids }] })
    }),
  )

  it.live("shows its progress, without starting anew", () =>
    Effect.gen(function* () {
      const { part } = yield* call(
        "read",
        { path: "a" },
        {
          // Reports progress before it returns. The final result has an empty title, yet "Half"
          // stays on the part, since a result is merely returned while the call is not aborted.
          read: (_, { metadata }) =>
            Effect.as(metadata({ title: "Half", metadata: { lines: 1 } }), { title: "", output: "", metadata: {} }),
        },
      )
      // The start is still 1, and the input is that of the call rather than the empty one which
      // the part began with.
      expect(part.state).toEqual({
        status: "running",
        input: { path: "a" },
        title: "Half",
        metadata: { lines: 1 },
        time: { start: 1 },
      })
    }),
  )

  it.live("may do what the agent's rules and then the session's allow", () =>
    Effect.gen(function* () {
      // Returns "done" only if the question is granted; a refusal fails the effect before the
      // result is made.
      const read: World["read"] = (_, { ask }) =>
        Effect.as(ask({ permission: "read", patterns: ["a"], always: [], metadata: {} }), {
          title: "",
          output: "done",
          metadata: {},
        })
      expect((yield* call("read", {}, { read })).result).toMatchObject({ output: "done" })
      // Just a description of the call: nothing runs until it is flipped and yielded below.
      const denied = call("read", {}, { read, permission: [rule("read", "deny")] })
      expect(yield* Effect.flip(denied)).toBeInstanceOf(Permission.DeniedError)
    }),
  )

  it.live("stores its result itself when nobody waits for it any more", () =>
    Effect.gen(function* () {
      // With a live signal the caller gets the result and the processor is told nothing.
      expect((yield* call("read", {})).completed).toEqual([])
      // The signal is aborted before the call starts. The tool still runs to its end, and its
      // result goes both to the processor and to the caller.
      const { result, completed } = yield* call("read", {}, {}, AbortSignal.abort())
      expect(completed).toEqual([result])
    }),
  )
})

describe("the tools of MCP servers", () => {
  // A client with the two members that these tests need. The capabilities decide whether the
  // server counts as one with resources.
  const server = (resources: boolean, callTool?: (request: any) => Promise<unknown>) =>
    ({ getServerCapabilities: () => (resources ? { resources: {} } : {}), callTool }) as unknown as Client
  const def = { name: "find", description: "Finds", inputSchema: { type: "object" as const } }

  it.live("ask, run at the server and give text and files", () =>
    Effect.gen(function* () {
      // Echoes the tool name and argument it was sent. The expected "find it" thus shows that the
      // server hears "find", not the key "docs_find".
      const find = server(false, async ({ name, arguments: args }) => ({
        content: [
          { type: "text", text: `${name} ${args.what}` },
          { type: "image", mimeType: "image/png", data: "AAAA" },
        ],
      }))
      const mcp = { tools: () => Effect.succeed({ docs_find: { def, client: find } }) }
      const { result, names, running } = yield* call("docs_find", { what: "it" }, { mcp })
      // The work at the server has gone through `changes.running` exactly once.
      expect(running).toEqual(["call"])
      // No resource tools in between, because `clients` still answers with no servers here.
      expect(names).toEqual(["read", "docs_find"])
      expect(result).toMatchObject({
        title: "",
        output: "find it",
        metadata: { truncated: false },
        attachments: [{ mime: "image/png", messageID: message.id }],
      })
      // The rule names the tool by its key in the tool set, "docs_find".
      const denied = call("docs_find", {}, { mcp, permission: [rule("docs_find", "deny")] })
      expect(yield* Effect.flip(denied)).toBeInstanceOf(Permission.DeniedError)
    }),
  )

  const resource = (client: string, name: string) => ({ client, name, uri: `doc:${name}` })
  // Three connected servers, of which "plain" offers no resources. The entries come as wiki/a,
  // docs/b, docs/a, so the listing has to sort them to pass.
  const mcp: World["mcp"] = {
    clients: () => Effect.succeed({ wiki: server(true), docs: server(true), plain: server(false) }),
    resources: () => Effect.succeed({ 1: resource("wiki", "a"), 2: resource("docs", "b"), 3: resource("docs", "a") }),
    // Any URI but "doc:a" gives undefined, which stands for a read that failed.
    readResource: (_, uri) =>
      Effect.succeed(uri === "doc:a" ? { contents: [{ uri, mimeType: "text/plain", text: "Hello" }] } : undefined),
  }

  it.live("list resources by server and name", () =>
    Effect.gen(function* () {
      // The arguments are an empty string instead of an object, and count as no arguments at all.
      const { result, names } = yield* call("list_mcp_resources", "", { mcp })
      expect(names).toEqual(["read", "list_mcp_resources", "list_mcp_resource_templates", "read_mcp_resource"])
      // The servers are sorted by name, and "plain" is not among them.
      expect(result).toMatchObject({ title: "MCP resources", metadata: { count: 3, servers: ["docs", "wiki"] } })
      const listed = JSON.parse((result as ToolExecuteResult).output).resources
      expect(listed).toEqual([
        { name: "a", uri: "doc:a", server: "docs" },
        { name: "b", uri: "doc:b", server: "docs" },
        { name: "a", uri: "doc:a", server: "wiki" },
      ])
      // The fake `resources` ignores the server it is asked for and returns all three entries, so
      // a count of 1 shows that the tool filters them itself.
      const one = yield* call("list_mcp_resources", { server: "wiki" }, { mcp })
      expect(one.result).toMatchObject({ title: "MCP resources: wiki", metadata: { count: 1, server: "wiki" } })
    }),
  )

  it.live("don't reach the server for a resource that is refused", () =>
    Effect.gen(function* () {
      // Dies rather than fails: `Effect.flip` turns only failures around, so if the server were
      // reached the test would break with this defect.
      const readResource = () => Effect.die(new Error("The server was asked"))
      const world = { mcp: { ...mcp, readResource }, permission: [rule("read", "deny")] }
      const refused = call("read_mcp_resource", { server: "docs", uri: "doc:a" }, world)
      expect(yield* Effect.flip(refused)).toBeInstanceOf(Permission.DeniedError)
    }),
  )

  it.live("read a resource, or tell what is wrong before anybody is asked", () =>
    Effect.gen(function* () {
      const { result } = yield* call("read_mcp_resource", { server: "docs", uri: "doc:a" }, { mcp })
      expect(result).toMatchObject({
        title: "MCP resource: doc:a",
        output: "Resource: doc:a\nMIME: text/plain\nHello",
        metadata: { server: "docs", uri: "doc:a", contents: 1, attachments: 0 },
      })
      const world = { mcp, permission: [rule("read", "deny")] }
      // All but the fifth run where "read" is denied. If the question came before the checks, they
      // would end in a `DeniedError` instead of these messages. The fifth has leave to read, since
      // its failure arises only once the server has answered.
      const refusals = [
        call("read_mcp_resource", { server: "" }, world),
        call("read_mcp_resource", { server: "docs", uri: 1 }, world),
        call("read_mcp_resource", { server: "gone", uri: "a" }, world),
        call("read_mcp_resource", { server: "plain", uri: "a" }, world),
        call("read_mcp_resource", { server: "docs", uri: "doc:b" }, { mcp }),
        call("list_mcp_resources", { server: "plain" }, world),
      ]
      // `forEach` runs the calls one after another and keeps their order, so each message stands
      // at the place of its call.
      expect(yield* Effect.forEach(refusals, fails)).toEqual([
        "server is required",
        "uri must be a string",
        'MCP server "gone" is not connected',
        'MCP server "plain" does not support resources',
        "Failed to read MCP resource: docs/doc:b",
        'MCP server "plain" does not support resources. Available resource servers: docs, wiki',
      ])
    }),
  )
})
