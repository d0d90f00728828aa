import { holdPort } from "@zodezidez/core/testing/port"
import { chromium } from "playwright"
import { afterAll, beforeEach, describe, expect, it, onTestFinished } from "vitest"
import { testBrowser } from "../../../../scripts/test-browser.ts"
import * as ModelServer from "../testing/model-server.ts"
import * as Service from "../testing/outside-service.ts"
import { startServer } from "../testing/server-process.ts"
import { environmentFor, feedProvider, storedCredential, user } from "../testing/sign-in.ts"

const { events, refuse } = Service
const COMPATIBLE = "@ai-sdk/openai-compatible"

const service = await Service.startService()
const server = await startServer({
  ...environmentFor(service.url, {
    ...feedProvider("github-copilot", COMPATIBLE, "", ["chatty", "withdrawn"]),
    ...feedProvider("digitalocean", COMPATIBLE, `${service.url}/v1`, ["llama"]),
    ...feedProvider("snowflake-cortex", COMPATIBLE, "", ["claude"]),
    ...feedProvider("xai", "@ai-sdk/xai", `${service.url}/xai`, ["grok"]),
  }),
  CLOUDFLARE_ACCOUNT_ID: "account",
  CLOUDFLARE_GATEWAY_ID: "",
})
afterAll(async () => {
  await server.stop()
  service.close()
})
beforeEach(service.reset)

const store = (providerID: string, credential: object) => user(server).call("PUT", `/auth/${providerID}`, credential)
const signOutAfterwards = (providerID: string) =>
  onTestFinished(async () => void (await user(server).call("DELETE", `/auth/${providerID}`)))

const chatStream =
  (said: Service.Said): Service.Route =>
  (_, response) =>
    ModelServer.stream(response, "m", [typeof said === "string" ? { text: said } : said], {
      prompt_tokens: 10,
      completion_tokens: 5,
    })

it("asks only for what the environment does not tell", async () => {
  const { body } = await user(server).call("GET", "/provider/auth")
  expect(body["cloudflare-ai-gateway"][0].prompts).toMatchObject([{ key: "gatewayId" }])
  expect(body.azure[0].prompts).toMatchObject([{ key: "resourceName" }])
})

describe("Copilot", () => {
  const entry = (id: string, endpoint: string, supports: object = {}, more: object = {}) => ({
    ...{ id, name: `Published ${id}`, version: `${id}-2026-02-03`, model_picker_enabled: true },
    supported_endpoints: [endpoint],
    capabilities: {
      family: "f",
      limits: { max_output_tokens: 8000, max_prompt_tokens: 100_000 },
      supports: { tool_calls: true, ...supports },
    },
    ...more,
  })
  const prices = { batch_size: 1_000_000, default: { input_price: 100, output_price: 300, cache_price: 10 } }
  const data = [
    entry("chatty", "/chat/completions"),
    entry("responsive", "/responses", { reasoning_effort: ["low"] }, { billing: { token_prices: prices } }),
    entry("claude", "/v1/messages", { max_thinking_budget: 32_000 }),
    entry("gpt-4.1", "/chat/completions", {}, { model_picker_enabled: false }),
    entry("banned", "/responses", {}, { policy: { state: "disabled" } }),
    { id: "malformed" },
  ]
  const signedIn = () => {
    signOutAfterwards("github-copilot")
    return store("github-copilot", { type: "oauth", refresh: "gho", access: "gho", expires: 0 })
  }
  beforeEach(() =>
    service.on("/models", ({ headers }) => (headers.authorization === "Bearer gho" ? { data } : refuse(401))),
  )

  it("signs in by device code, and lists the published models", async () => {
    signOutAfterwards("github-copilot")
    service.on("/login/device/code", () => ({ verification_uri: "https://a.test", user_code: "AB", device_code: "d" }))
    service.on("/login/oauth/access_token", ({ body }) =>
      body.device_code === "d" ? { access_token: "gho" } : refuse(400),
    )
    const signer = user(server)
    expect((await signer.authorize("github-copilot")).body.instructions).toBe("Enter code: AB")
    expect((await signer.callback("github-copilot")).body).toBe(true)

    const models = await user(server).models("github-copilot")
    expect(Object.keys(models)).toEqual(["chatty", "responsive", "claude"])
    expect(models).toMatchObject({
      chatty: { name: "chatty", limit: { context: 100_000, output: 8000 } },
      responsive: {
        release_date: "2026-02-03",
        cost: { input: 1, output: 3 },
        variants: { low: { reasoningEffort: "low" } },
      },
      claude: {
        variants: { max: { thinking: { budgetTokens: 31_999 } }, high: { thinking: { budgetTokens: 16_000 } } },
      },
    })
  })

  it("keeps the catalogue's models when the list is not to be had", async () => {
    await signedIn()
    service.on("/models", () => refuse(500))
    expect(Object.keys(await user(server).models("github-copilot"))).toEqual(["chatty", "withdrawn"])
  })

  it.each<[string, string, (said: Service.Said) => Service.Route]>([
    ["chatty", "/chat/completions", chatStream],
    ["responsive", "/responses", (said) => () => events(Service.responsesEvents(said))],
    ["claude", "/v1/messages", (said) => () => events(Service.messagesEvents(said))],
  ])("tells the user's request to %s from the agent's", async (model, path, stream) => {
    await signedIn()
    const steps = [{ tool: "read", input: { filePath: "note.txt" } }, "Read"]
    service.on(path, (request, response) => stream(steps.shift()!)(request, response))
    expect(await (await user(server).chat("github-copilot", model)).say("Read the note")).toBe("Read")
    const sent = service.sentTo(path)
    expect(sent.map(({ headers }) => [headers["x-initiator"], headers.authorization, headers["x-api-key"]])).toEqual([
      ["user", "Bearer gho", undefined],
      ["agent", "Bearer gho", undefined],
    ])
    expect(JSON.stringify(sent[1]!.body)).toContain("A note")
  })

  it("counts a subagent's prompt as the agent's, and has titles made by a model that is not offered", async () => {
    await signedIn()
    service.on("/chat/completions", chatStream("Done"))
    const { chat } = user(server)
    const parent = await chat("github-copilot", "chatty", {})
    await (await chat("github-copilot", "chatty", { parentID: parent.id })).say("Look")
    expect(service.sentTo("/chat/completions")[0]!.headers["x-initiator"]).toBe("agent")
    await parent.say("Hello")
    const titles = () => service.requests.filter(({ headers }) => headers["x-interaction-type"])
    await expect.poll(titles).toMatchObject([{ body: { model: "gpt-4.1" } }])
  })
})

describe("Snowflake", () => {
  const id = "snowflake-cortex"
  const [TOKEN, CHAT] = ["/org-a/oauth/token-request", "/org-a/api/v2/cortex/v1/chat/completions"]

  it("signs in, refreshes once at a 401, and takes a complete conversation for an answer", async () => {
    signOutAfterwards(id)
    service.on(TOKEN, ({ body }) => (body.code ? { access_token: "a1", refresh_token: "r1" } : { access_token: "a2" }))
    const signer = user(server)
    const inputs = { account: " https://org-a.snowflakecomputing.com/", role: "DATA ANALYST" }
    const asked = new URL((await signer.authorize(id, 0, inputs)).body.url).searchParams
    expect(asked.get("scope")).toBe("refresh_token session:role-encoded:DATA%20ANALYST")
    await fetch(`${asked.get("redirect_uri")}?${new URLSearchParams({ code: "c", state: asked.get("state")! })}`)
    expect((await signer.callback(id)).body).toBe(true)

    service.on(CHAT, ({ headers }) =>
      headers.authorization === "Bearer a2" ? refuse(400, { message: "Conversation complete." }) : refuse(401),
    )
    expect(await (await user(server).chat(id, "claude")).say("Hello")).toBe("")
    expect(service.requests.map(({ path }) => path)).toEqual([TOKEN, CHAT, TOKEN, CHAT])
    for (const { body } of service.sentTo(CHAT)) {
      expect([body.max_completion_tokens, body.max_tokens]).toEqual([16_000, undefined])
    }
    expect(storedCredential(id)).toMatchObject({ access: "a2", refresh: "r1", accountId: "org-a" })
  })

  it("refuses an account that names another host, before any request", async () => {
    signOutAfterwards(id)
    const account = "evil.example/x"
    const { status, body } = await user(server).authorize(id, 0, { account })
    expect([status, body.name]).toEqual([400, "ProviderAuthValidationFailed"])
    for (const credential of [
      { type: "api", key: "pat", metadata: { account } },
      { type: "oauth", refresh: "r", access: "a", expires: 1, accountId: account },
    ]) {
      await store(id, credential)
      expect(await (await user(server).chat(id, "claude")).say("Hello")).toContain(
        "failed: A Snowflake account identifier",
      )
    }
    expect(service.requests).toEqual([])
  })
})

describe("DigitalOcean", () => {
  const ROUTERS = "/v2/gen-ai/models/routers"
  beforeEach(() =>
    service.on(ROUTERS, ({ headers }) =>
      headers.authorization === "Bearer token" ? { model_routers: [{ name: "fast", uuid: "1" }] } : refuse(401),
    ),
  )

  it("takes the token from the address of the browser, and offers the routers", async () => {
    signOutAfterwards("digitalocean")
    service.on("/v1/oauth/authorize", ({ query }) =>
      Response.redirect(`${query.redirect_uri}#access_token=token&expires_in=3600&state=${query.state}`),
    )
    const browser = await chromium.launch({ executablePath: (await testBrowser()).path })
    onTestFinished(() => browser.close())
    await using _port = await holdPort(1456)
    const signer = user(server)
    const { url } = (await signer.authorize("digitalocean")).body
    const flood = await fetch("http://localhost:1456/auth/token", { method: "POST", body: "x".repeat(65 * 1024) })
    expect(flood.status).toBe(413)

    const finished = signer.callback("digitalocean")
    const page = await browser.newPage()
    await page.goto(url)
    await page.getByText("Authorization successful").waitFor()
    expect((await finished).body).toBe(true)
    expect(storedCredential("digitalocean")).toMatchObject({ type: "api", key: "token" })
    expect(Object.keys(await user(server).models("digitalocean"))).toEqual(["llama", "router:fast"])
    expect(service.sentTo(ROUTERS)).toHaveLength(1)
  })

  it("lists the routers again when the stored list is old", async () => {
    signOutAfterwards("digitalocean")
    const metadata = { oauth_access: "token", oauth_expires: `${Date.now() + 3_600_000}`, routers: "not json" }
    await store("digitalocean", { type: "api", key: "token", metadata })
    expect(await user(server).models("digitalocean")).toHaveProperty(["router:fast"])
    expect(JSON.parse(storedCredential("digitalocean").metadata.routers)).toEqual([{ name: "fast", uuid: "1" }])
  })
})

describe("xAI", () => {
  it("stores nothing when the user denies the device", async () => {
    service.on("/oauth2/device/code", () => ({ device_code: "d", user_code: "AB", verification_uri: "https://a.test" }))
    service.on("/oauth2/token", () => refuse(400, { error: "access_denied" }))
    const signer = user(server)
    expect((await signer.authorize("xai")).body.url).toBe("https://a.test")
    expect(await signer.callback("xai")).toMatchObject({
      status: 400,
      body: { name: "ProviderAuthOauthCallbackFailed" },
    })
    expect(storedCredential("xai")).toBeUndefined()
  })

  it("refreshes a token that says of itself that it is about to expire", async () => {
    signOutAfterwards("xai")
    const access = Service.jwt({ exp: Date.now() / 1000 + 60 })
    await store("xai", { type: "oauth", refresh: "r1", access, expires: Date.now() + 3_600_000 })
    service.on("/oauth2/token", () => ({ access_token: "a2" }))
    service.on("/xai/responses", () => refuse(400, { error: { message: "Enough" } }))
    await (await user(server).chat("xai", "grok")).say("Hello")
    expect(service.sentTo("/xai/responses")[0]!.headers.authorization).toBe("Bearer a2")
    expect(storedCredential("xai")).toMatchObject({ access: "a2", refresh: "r1" })
  })
})
