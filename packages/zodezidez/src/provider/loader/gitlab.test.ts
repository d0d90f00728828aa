// GitLab in the real server, with a stand-in for its package, and beside it a Cloudflare gateway that lacks its token.
import { join } from "node:path"
import * as NpmRegistry from "@zodezidez/core/testing/npm-registry"
import { afterAll, expect, it, vi } from "vitest"
import { startServer } from "../../testing/server-process.ts"
import { environmentFor, feedProvider, user } from "../../testing/sign-in.ts"

/**
 * Its workflow asks for approval, and then says which chat it works for and what it was told. Given a list of tool calls
 * as its prompt, it runs them instead and reports their answers.
 */
const standIn = `
  export const isWorkflowModel = () => false
  export const discoverWorkflowModels = async ({ getHeaders }) => {
    const token = getHeaders()["PRIVATE-TOKEN"]
    if (token === "hangs") await new Promise(() => {})
    return { models: [{ id: "duo-workflow-found", name: token, ref: "ref", context: 100000, output: 4000 }] }
  }
  export const createGitLab = () => ({
    workflowChat: (modelId) => ({
      specificationVersion: "v3", provider: "gitlab", modelId, supportedUrls: {},
      async ask() {
        const { approved } = await this.approvalHandler([{ name: "deploy", args: "{}" }])
        return [modelId, this.selectedModelRef, this.sessionID, approved].join(" ")
      },
      async run(calls) {
        const answers = await Promise.all(calls.map(([name, args], index) => this.toolExecutor(name, args, "call" + index)))
        return JSON.stringify({ answers, preapproved: this.sessionPreapprovedTools })
      },
      async doStream({ prompt }) {
        const { text } = prompt.at(-1).content[0]
        const delta = await (text.startsWith("[") ? this.run(JSON.parse(text)) : this.ask())
        const usage = { inputTokens: { total: 1 }, outputTokens: { total: 1 } }
        return { stream: ReadableStream.from([
          { type: "text-start", id: "t" }, { type: "text-delta", id: "t", delta }, { type: "text-end", id: "t" },
          { type: "finish", finishReason: { unified: "stop" }, usage },
        ]) }
      },
    }),
  })`

const npm = await NpmRegistry.start([
  {
    name: "gitlab-ai-provider",
    version: "6.25.1",
    manifest: { type: "module", exports: "./index.js" },
    files: { "index.js": standIn },
  },
])
/**
 * The two empty tokens come after the spread, so they replace whatever it holds under those names.
 * Account and gateway are set, which leaves the token as the one thing that the Cloudflare loader
 * finds missing.
 */
const server = await startServer({
  ...environmentFor("http://127.0.0.1:1", {
    ...feedProvider("gitlab", "gitlab-ai-provider", "", ["claude"]),
    ...feedProvider("cloudflare-ai-gateway", "ai-gateway-provider", "", ["m"]),
  }),
  CLOUDFLARE_ACCOUNT_ID: "account",
  CLOUDFLARE_GATEWAY_ID: "gateway",
  CLOUDFLARE_API_TOKEN: "",
  CF_AIG_TOKEN: "",
})
afterAll(() => Promise.all([server.stop(), npm.close()]))

const signIn = (key: string) => user(server).call("PUT", "/auth/gitlab", { type: "api", key })
/**
 * An empty entry is enough to configure the gateway. Its loader throws only when a model is taken
 * from it, so GitLab must keep working beside it.
 */
const withGateway = { provider: { "cloudflare-ai-gateway": {} } }

// Has to run before the first sign-in, because the server is shared and keeps the stored
// credential for the tests that follow.
it("installs nothing for those who don't use GitLab", async () => {
  expect(await user(server).models("gitlab")).toEqual({})
  // An empty list of models could also follow a download, so the registry's log is checked as
  // well.
  expect(npm.requests.join()).not.toContain("gitlab")
})

it("two chats on one discovered workflow each ask for their own approval", { timeout: 60_000 }, async () => {
  await signIn("Sonnet")
  const { chat, call, models } = user(server, withGateway)
  expect(await models("gitlab")).toMatchObject({ "duo-workflow-found": { name: "Agent Platform (Sonnet)" } })

  const [a, b] = [await chat("gitlab", "duo-workflow-found"), await chat("gitlab", "duo-workflow-found")]
  // Not awaited yet: each answer waits for its approval, which is given only further down.
  const answers = Promise.all([a.say("Go"), b.say("Go")])
  const pending = async () => (await call("GET", "/permission")).body
  // Both requests must be open at once. If the chats shared one model object, the second approval
  // handler would replace the first.
  await vi.waitUntil(async () => (await pending()).length === 2, { timeout: 30_000 })
  for (const { id, sessionID, permission } of await pending()) {
    expect(permission).toBe("workflow_tool_approval")
    // Opposite replies make a mix-up visible, as the two flags would then be swapped.
    await call("POST", `/permission/${id}/reply`, { reply: sessionID === a.id ? "once" : "reject" })
  }
  expect(await answers).toEqual([`duo-workflow ref ${a.id} true`, `duo-workflow ref ${b.id} false`])
})

it("a workflow runs the chat's tools within the user's rules", { timeout: 60_000 }, async () => {
  await signIn("Sonnet")
  const { chat, directory } = user(server, { permission: { bash: "ask", edit: "deny" } })
  const file = (name: string) => JSON.stringify({ filePath: join(directory, name), content: "" })
  // In turn: a file that exists, one that doesn't, arguments that aren't valid JSON, a tool ruled
  // out by `edit: "deny"`, and a name that every plain object inherits, which a careless lookup
  // would take for a tool.
  const calls = [
    ["read", file("note.txt")],
    ["read", file("absent.txt")],
    ["read", "{"],
    ["write", file("note.txt")],
    ["constructor", "{}"],
  ]
  const { say } = await chat("gitlab", "duo-workflow-found")
  const { answers, preapproved } = JSON.parse(await say(JSON.stringify(calls)))
  expect(answers).toMatchObject([
    { result: expect.stringContaining("A note"), title: expect.stringContaining("note.txt") },
    { result: "", error: expect.stringContaining("absent.txt") },
    { result: "", error: expect.stringContaining("JSON") },
    { result: "", error: "Unknown tool: write" },
    { result: "", error: "Unknown tool: constructor" },
  ])
  // Only tools that need no question are approved in advance; `bash` is set to "ask" and so stays
  // out.
  expect(preapproved).toContain("read")
  expect(preapproved).not.toContain("bash")
})

// The test's limit has to exceed the ten seconds after which the loader gives up on the discovery.
it("a discovery that hangs leaves the catalogue's models", { timeout: 60_000 }, async () => {
  await signIn("hangs")
  expect(Object.keys(await user(server).models("gitlab"))).toEqual(["claude"])
})
