import { createHash } from "node:crypto"
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { get } from "node:http"
import { join } from "node:path"
import { describe, expect, it, onTestFinished, vi } from "vitest"
import type { UsageReport } from "../../bridge/records/account.ts"
import { newShell, playService, startAccountHost } from "../testing/account.ts"
import { gate, startEndpoint, submitSignInForm } from "../testing/endpoint.ts"
import { ACCOUNT_FILE } from "./service.ts"

const start = async () => {
  const endpoint = await startEndpoint()
  onTestFinished(() => endpoint.close())
  const disk = newShell()
  const host = await startAccountHost({}, disk)
  const fields = { address: endpoint.url, key: endpoint.settings.key }
  return { ...host, disk, endpoint, fields }
}

const signedIn = async (more: Record<string, string> = {}) => {
  const host = await start()
  await submitSignInForm(await host.beginSignIn(), { ...host.fields, ...more })
  const token = await host.account.getVeltoToken()
  const chat = (body: object = {}, init: RequestInit = {}) =>
    fetch(`${host.account.gatewayUrl}/v1/chat/completions`, {
      method: "POST",
      headers: { Authorization: `Bearer ${token}`, "x-zodezidez-session": "s", "X-Velto-Instance-ID": "i" },
      body: JSON.stringify({ model: "test-model", messages: [], ...body }),
      ...init,
    })
  return { ...host, token, chat }
}

describe("the form", () => {
  it("finds the endpoint under /v1 and gives its models their limits", async () => {
    const { page, printed, endpoint, fields, beginSignIn } = await start()
    const url = await beginSignIn()
    expect(printed.join()).toContain(url)
    await submitSignInForm(url, { ...fields, address: endpoint.url.replace("v1", ""), context: "100000" })
    const profile = { name: new URL(endpoint.url).host, email: "", personal: true, dictation: false }
    expect(await page.request("auth:status")).toMatchObject({ profile })
    expect(await page.request("models:list")).toMatchObject([
      { id: "test-model", providerID: "zodezidez", contextWindow: 100_000, maxTokens: 16_384 },
      { id: "small-model", contextWindow: 32_000, maxTokens: 8000 },
    ])
    expect((await fetch(url)).status).toBe(400)
  })

  it("comes back with the reason and without the key", async () => {
    const { stored, endpoint, fields, beginSignIn } = await start()
    const other = await playService({
      "/moved/models": (_, response) => void response.writeHead(307, { Location: `${endpoint.url}/models` }).end(),
      "/empty/models": () => ({ data: [] }),
      "/gone/models": (_, response) => void response.destroy(),
      "/closed/models": () => ({ error: "Unexpected endpoint" }),
      "/closed/v1/models": () => 401,
    })
    const url = await beginSignIn()
    for (const [change, reason] of [
      [{ address: '"><script>' }, "начинается с http://"],
      [{ address: "http://me:secret@127.0.0.1" }, "без имени, пароля"],
      [{ key: `${fields.key}я` }, "недопустимые символы"],
      [{ context: "0" }, "целое число"],
      [{ address: `${other.url}/moved` }, "перенаправляет"],
      [{ address: `${other.url}/empty` }, "ни одной модели"],
      [{ address: `${other.url}/gone` }, "не отвечает"],
      [{ address: `${other.url}/closed` }, "не принял ключ"],
      [{ address: other.url }, "(404)"],
    ] as const) {
      const page = await (await submitSignInForm(url, { ...fields, ...change })).text()
      expect(page).toContain(reason)
      expect(page).not.toMatch(new RegExp(`${fields.key}|<script`))
    }
    expect([stored.size, endpoint.asides]).toEqual([0, []])
  })

  it("comes back as it was filled in, but for the key, also after a restart", async () => {
    const entered = { context: "64000", output: "4000", speech: 'ears "1"' }
    const { disk, page, endpoint, fields } = await signedIn(entered)
    await page.request("auth:sign-out")
    const next = await startAccountHost({}, disk)
    const form = await (await fetch(await next.beginSignIn())).text()
    const values = [...form.matchAll(/name="(\w+)" value="([^"]*)"/g)].map(([, name, value]) => [name, value])
    expect(Object.fromEntries(values)).toEqual({
      ...entered,
      address: endpoint.url,
      key: "",
      speech: "ears &quot;1&quot;",
    })
    expect(form).toContain("<details open>")
    for (const file of readdirSync(disk.app.paths.userData)) {
      expect(readFileSync(join(disk.app.paths.userData, file), "utf8")).not.toContain(fields.key)
    }
  })

  it("is served only for the sign-in under way and the app's own listener", async () => {
    const { fields, beginSignIn } = await start()
    const url = await beginSignIn()
    for (const [name, value] of [
      ["state", "other"],
      ["redirect_uri", "http://127.0.0.1:1@evil.example/oauth/callback"],
      ["code_challenge_method", "plain"],
    ] as const) {
      const changed = new URL(url)
      changed.searchParams.set(name, value)
      expect((await submitSignInForm(changed.href, fields, { redirect: "manual" })).status).toBe(400)
    }
    const rebound = await new Promise((resolve) =>
      get(url, { headers: { host: "evil.example" } }, (answer) => resolve(answer.resume().statusCode)),
    )
    expect(rebound).toBe(404)
  })

  it("gives a code that is good once, for a minute, with its verifier; unkept, the account ends with the sign-in", async () => {
    const { account, page, stored, fields, beginSignIn } = await start()
    const url = new URL(await beginSignIn())
    url.searchParams.set("code_challenge", createHash("sha256").update("right").digest("base64url"))
    const newCode = async () => {
      const answer = await submitSignInForm(url.href, fields, { redirect: "manual" })
      return new URL(answer.headers.get("location")!).searchParams.get("code")
    }
    const exchange = (code: string | null, code_verifier = "right") =>
      fetch(`${account.gatewayUrl}/oauth/loopback/exchange`, {
        method: "POST",
        body: JSON.stringify({ code, code_verifier, redirect_uri: url.searchParams.get("redirect_uri") }),
      })

    expect((await exchange(await newCode(), "wrong")).status).toBe(400)
    const code = await newCode()
    const { token } = (await (await exchange(code)).json()) as { token: string }
    expect((await exchange(code)).status).toBe(400)
    const old = await newCode()
    vi.setSystemTime(Date.now() + 60_001)
    onTestFinished(() => void vi.useRealTimers())
    expect((await exchange(old)).status).toBe(400)

    await account.getVeltoModels(token)
    await page.request("auth:cancel-sign-in")
    await expect(account.getVeltoModels(token)).rejects.toMatchObject({ status: 401 })
    expect(stored.size).toBe(0)
  })

  it("stays open when no browser does, and the page is told its address", async () => {
    const { shell, page, printed, fields } = await start()
    shell.system.openUrl = () => Promise.reject(new Error("no browser"))
    await page.request("auth:sign-in")
    const url = /http\S+/.exec(printed.join())![0]
    expect(page.pushed("auth:event")).toEqual([{ type: "auth:error", message: expect.stringContaining(url) }])
    await submitSignInForm(url, fields)
    expect(await page.request("auth:has-session")).toBe(true)
  })
})

describe("the stored account", () => {
  const ids = async ({ account }: Awaited<ReturnType<typeof startAccountHost>>) =>
    (await account.getModelLimits()).map(({ id }) => id)

  it("has the same models for a run, reads them anew at a start, and keeps them while the endpoint is away", async () => {
    const first = await signedIn()
    first.endpoint.settings.models = [{ id: "new" }]
    expect(await ids(first)).toEqual(["test-model", "small-model"])
    expect(await ids(await startAccountHost({}, first.disk))).toEqual(["new"])
    first.endpoint.settings.key = "revoked"
    expect(await ids(await startAccountHost({}, first.disk))).toEqual(["new"])
  })

  it("takes from the list what a model reads and holds, and offers first the one that answered last", async () => {
    const host = await signedIn({ context: "64000" })
    const text = { architecture: { input_modalities: ["text"] } }
    host.endpoint.settings.models = [
      { id: "silent", meta: { n_ctx_train: 1_000_000 }, architecture: { input_modalities: [] } },
      { id: "local", meta: { n_ctx: 40_960, n_ctx_train: 262_144 }, ...text },
      { id: "hosted", max_context_length: 131_072 },
    ]
    const next = await startAccountHost({}, host.disk)
    const limits = async (account: typeof next.account) =>
      (await account.getModelLimits()).map(({ id, context }) => [id, context])
    const [silent, ...others] = [
      ["silent", 64_000],
      ["local", 40_960],
      ["hosted", 131_072],
    ]
    expect(await limits(next.account)).toEqual([silent, ...others])
    const { zodezidez } = (await (await fetch(`${next.account.gatewayUrl}/v1/models`)).json()) as any
    const inputs = Object.values<any>(zodezidez.models).map(({ modalities }) => modalities.input.join())
    expect(inputs).toEqual(["text,image", "text", "text,image"])

    host.endpoint.reply([{ text: "a" }])
    host.endpoint.reply([{ text: "title" }])
    await (await host.chat({ model: "hosted", tools: [{}] })).text()
    await (await host.chat({ model: "local" })).text()
    const first = async () => (await limits((await startAccountHost({}, host.disk)).account))[0]
    await expect.poll(first).toEqual(["hosted", 131_072])
  })

  it("names its file while that can't be decrypted, and gives no 401, which would delete it", async () => {
    const { disk, stored, token } = await signedIn()
    const file = join(disk.app.paths.userData, ACCOUNT_FILE)
    const text = stored.get(file)!
    writeFileSync(file, "locked")
    stored.delete(file)
    const { account } = await startAccountHost({}, disk)
    const ask = () => fetch(`${account.gatewayUrl}/inbox`, { headers: { Authorization: `Bearer ${token}` } })
    expect((await ask()).status).toBe(424)
    expect(await account.authStatus()).toEqual({ authenticated: true, error: expect.stringContaining(file) })
    stored.set(file, text)
    expect((await ask()).status).toBe(204)
    expect(await account.authStatus()).not.toHaveProperty("error")
  })
})

describe("the gateway", () => {
  it("sends the user's key and nothing of ours, streams as it comes, and leaves with the client", async () => {
    const { endpoint, chat } = await signedIn()
    expect((await chat({}, { headers: {} })).status).toBe(401)

    endpoint.reply([{ text: "начало" }, gate()])
    const system = (content: string) => ({ role: "system", content })
    const messages = [system("a"), system("b"), { role: "user", content: "c" }]
    const answer = await chat({ promptCacheKey: "s", include: [], reasoningSummary: "auto", stream: true, messages })
    for await (const text of answer.body!.pipeThrough(new TextDecoderStream())) if (text.includes("начало")) break
    const [request] = endpoint.requests
    expect(request!.body).toEqual({ model: "test-model", messages: [system("a\n\nb"), messages[2]], stream: true })
    expect(request!.headers.authorization).toBe(`Bearer ${endpoint.settings.key}`)
    expect(Object.keys(request!.headers).join()).not.toMatch(/velto|zodezidez/)
    await expect.poll(() => request!.isAborted).toBe(true)
  })

  it("breaks off an answer that broke off", async () => {
    const { endpoint, chat } = await signedIn()
    endpoint.reply([{ text: "a" }, { cut: true }])
    await expect(chat().then((answer) => answer.text())).rejects.toThrow()
  })

  it("takes an address without /v1 that answers anything, and streams whose events have ids and end in a reset", async () => {
    const event = (data: string) => `data: ${data}\nid: 1\n\n`
    const held = gate()
    const server = await playService({
      "/models": () => ({ error: "Unexpected endpoint or method." }),
      "/v1/models": () => ({ data: [{ id: "test-model" }] }),
      "/v1/chat/completions": async (_, response) => {
        response.writeHead(200, { "content-type": "text/event-stream" }).write(event('{"choices":[]}'))
        await held.until
        response.write(event("[DONE]"), () => response.destroy())
      },
    })
    const { chat } = await signedIn({ address: server.url })
    const answer = await chat({ stream: true })
    held.open()
    expect(await answer.text()).toBe(event('{"choices":[]}') + event("[DONE]"))
  })

  it("renames max_tokens once when the endpoint asks for that", async () => {
    const { account, endpoint, fields, beginSignIn, chat } = await signedIn()
    const refusal = { status: 400, body: { error: { message: "Use 'max_completion_tokens' instead." } } }
    endpoint.refuse(refusal)
    endpoint.refuse(refusal)
    expect(await (await chat({ max_tokens: 7 })).json()).toEqual(refusal.body)
    // Some servers answer 200 before they look at the request.
    endpoint.reply([{ error: refusal.body.error }])
    endpoint.reply([{ text: "at last" }])
    expect(await (await chat({ max_tokens: 7 })).text()).toContain("at last")
    const limits = endpoint.requests.map(({ body }) => [body.max_tokens, body.max_completion_tokens])
    const attempts = [
      [7, undefined],
      [undefined, 7],
    ]
    expect(limits).toEqual([...attempts, ...attempts])

    // What was learnt ends with the sign-in.
    endpoint.reply([])
    await submitSignInForm(await beginSignIn(), fields)
    const headers = { Authorization: `Bearer ${await account.getVeltoToken()}` }
    await (await chat({ max_tokens: 7 }, { headers })).text()
    expect(endpoint.requests.at(-1)!.body.max_tokens).toBe(7)
  })

  it("translates the statuses that would mislead, and never repeats the key", async () => {
    const { endpoint, chat } = await signedIn()
    const error = (message: string) => ({ error: { message } })
    for (const [status, body, ours, message] of [
      [402, error("no credit"), 403, "no credit"],
      [500, { error: { message: "out of memory", type: "server_error", code: 500 } }, 400, "out of memory"],
      [500, { error: "model crashed" }, 400, "model crashed"],
      [500, { detail: "Internal Server Error" }, 400, "Сервер моделей не смог выполнить запрос."],
      [307, {}, 424, "Сервер моделей перенаправляет запрос. Укажите при входе его конечный адрес."],
      [403, error(`${endpoint.settings.key} is blocked`), 403, "*** is blocked"],
      [501, error("no tools"), 424, "no tools"],
      [500, [error("runner terminated: no memory")], 400, "runner terminated: no memory"],
    ] as const) {
      const refusal = { status, body, headers: { location: endpoint.url, "retry-after": "0" } }
      for (let count = 0; count < (status === 500 ? 4 : 1); count++) endpoint.refuse(refusal)
      const answer = await chat({ tools: [{}] })
      expect([answer.status, await answer.json()]).toEqual([ours, error(message)])
    }
    endpoint.refuse({ status: 429, headers: { "retry-after": "9" } })
    expect((await chat()).headers.get("retry-after")).toBe("9")
  })

  it("waits for a busy endpoint, but not without end", async () => {
    const { endpoint, chat } = await signedIn()
    const busy = (status: number) =>
      endpoint.refuse({ status, body: { error: { message: "Overloaded" } }, headers: { "retry-after": "0" } })
    for (const status of [502, 500, 503, 504]) busy(status)
    endpoint.reply([{ text: "at last" }])
    expect(await (await chat()).text()).toContain("at last")

    for (let count = 0; count < 7; count++) busy(503)
    const answer = await chat()
    expect([answer.status, await answer.json()]).toEqual([
      424,
      { error: { message: "Сервер моделей сейчас недоступен. Overloaded" } },
    ])
    expect(answer.headers.has("retry-after")).toBe(false)
  })

  it("tells at once that nobody answers, and when to ask again", async () => {
    const { endpoint, chat } = await signedIn()
    await endpoint.close()
    const answer = await chat()
    expect([answer.status, answer.headers.get("retry-after")]).toEqual([424, "3"])
    expect(await answer.json()).toEqual({ error: { message: expect.stringContaining("не отвечает") } })
  })

  it("tries a chat over which the endpoint fails each time with less, and its compaction once", async () => {
    const { endpoint, chat } = await signedIn()
    const fail = (times: number) => {
      const failure = { status: 500, body: { error: { message: "No encoder" } }, headers: { "retry-after": "0" } }
      for (let count = 0; count < times; count++) endpoint.refuse(failure)
    }
    const picture = { type: "image_url", image_url: { url: "data:image/png;base64,AAAA" } }
    const messages = [{ role: "user", content: [picture] }]
    const sent = () =>
      endpoint.requests.map(({ body }) => (JSON.stringify(body).includes("image_url") ? "picture" : "note"))
    fail(4)
    endpoint.reply([{ text: "at last" }])
    expect(await (await chat({ messages, tools: [{}] })).text()).toContain("at last")
    expect(sent()).toEqual([...Array(4).fill("picture"), "note"])

    fail(5)
    expect((await chat({ messages: [], tools: [{}] })).status).toBe(400)
    expect((await chat({ messages: [] })).status).toBe(424)
  })

  it("counts answered requests only", async () => {
    const { page, endpoint, chat } = await signedIn()
    endpoint.reply([{ text: "a" }], { usage: { prompt_tokens: 100, completion_tokens: 10 } })
    endpoint.refuse({ status: 200, body: { usage: { prompt_tokens: 5, completion_tokens: 1 } } })
    endpoint.refuse({ status: 429 })
    for (let count = 0; count < 3; count++) await (await chat()).text()
    const day = (offset: number) => new Date(Date.now() + offset * 86_400_000).toISOString().slice(0, 10)
    const report = (await page.request("usage:daily", { from: day(-1), to: day(1), timezone: "UTC" })) as UsageReport
    expect(report.totals).toMatchObject({ requests: 2, tokens: { input: 105, output: 11, total: 116 } })
  })
})

it("transcribes with the speech model, and says so when there is none", async () => {
  const audio = new TextEncoder().encode("RIFF-sound")
  await expect((await signedIn()).page.request("speech:transcribe", audio)).rejects.toThrow("речи не указана")

  const { page, endpoint } = await signedIn({ speech: "ears-1" })
  expect(await page.request("speech:transcribe", audio)).toBe("Привет, агент")
  expect(endpoint.asides.at(-1)!.body).toMatch(/speech\.wav.*RIFF-sound.*name="model"\s+ears-1/s)

  endpoint.settings.key = "revoked"
  await expect(page.request("speech:transcribe", audio)).rejects.toThrow("не принял ключ")
  expect(await page.request("auth:has-session")).toBe(true)
})
