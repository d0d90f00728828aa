// Sign-in through the whole app: the form in a real browser, the gateway under a real agent server, the key store.
import { execFile } from "node:child_process"
import { randomUUID } from "node:crypto"
import { existsSync, statSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { promisify } from "node:util"
import { repository } from "@zodezidez/core/testing/git-repository"
import { chromium } from "playwright-core"
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from "vitest"
import type { RunEvent } from "../bridge/records/run-event.ts"
import { ACCOUNT_FILE } from "../main/personal-account/service.ts"
import { createSecrets, systemKeyStore } from "../main/shell/secrets.ts"
import { callbackOf, playService } from "../main/testing/account.ts"
import { gate, startEndpoint } from "../main/testing/endpoint.ts"
import { type App, startApp } from "./testing/app.ts"
import { browserForTests } from "./testing/host.ts"
import { hasKeyStore, NO_KEY_STORE, startKeyStore } from "./testing/key-store.ts"
import { placesOf } from "./testing/secrets.ts"
import { beginSignIn, bridgeOf, type SignedInApp, signIn, startSignedIn } from "./testing/signed-in.ts"

/**
 * This variable lives in the page's window: only the functions handed to evaluate and
 * waitForFunction touch it. The declaration creates nothing here, it just lets those functions
 * type-check.
 */
declare global {
  var runEvents: RunEvent[] | undefined
}

const workspace = { kind: "local", directory: repository({ "a.txt": "a" }).path as string } as const

/** Sends a prompt in a new chat, and answers the agent's last words or the run's error. */
const ask = async (app: App) => {
  await app.page.evaluate(() => {
    // The listener is added once per page, since a second one would push each event twice. It
    // looks the array up by name at every event, so it follows the replacement below.
    if (!window.runEvents) veltoDesktop.onRunEvent((event) => runEvents?.push(event))
    // A fresh array for each prompt keeps an earlier run's events out of this answer.
    window.runEvents = []
  })
  const bridge = bridgeOf(app)
  // Subscribing comes before the prompt, so that a quick run's events are not missed.
  await bridge.subscribeEvents(workspace)
  const { sessionID } = await bridge.sendPrompt({
    workspace,
    messageID: `msg_${randomUUID()}`,
    prompt: "Привет",
    // A chat without a title would cost one more request.
    title: "Проверка",
    modelID: "test-model",
    providerID: "zodezidez",
  })
  // The function runs in the page every 50 ms until it returns something truthy. The first
  // matching event decides: an error followed by a settled session gives the error's message. If
  // that first event carries no text, the wait goes on until the timeout.
  const outcome = await app.page.waitForFunction(
    (id) =>
      runEvents?.flatMap((event) => {
        if (event.type === "error" && event.sessionID === id) return [event.message]
        return event.type === "session-settled" && event.sessionID === id ? [event.messages.at(-1)?.text] : []
      })[0],
    sessionID,
    { polling: 50, timeout: 60_000 },
  )
  return outcome.jsonValue()
}

// These tests share one app and depend on their order: usage is counted before other prompts add
// to it, and the shared endpoint is closed by the second test. Later tests start endpoints of
// their own.
describe("without a key store", () => {
  let world: SignedInApp
  beforeAll(async () => {
    world = await startSignedIn({ blankPage: true })
  })
  // The world is undefined if the start failed, and the optional call keeps that first error the
  // one that is reported.
  afterAll(() => world?.close())

  it("counts two answered prompts in today's usage", async () => {
    const { app, bridge, endpoint } = world
    for (const text of ["Первый ответ", "Второй ответ"]) {
      // Each reply reports 100 + 10 tokens, so two of them make the 220 expected below.
      endpoint.reply([{ text }], { usage: { prompt_tokens: 100, completion_tokens: 10 } })
      expect(await ask(app)).toBe(text)
    }
    // From yesterday, for a test that runs over midnight.
    const [from, to] = [86_400_000, 0].map((ago) => new Date(Date.now() - ago).toISOString().slice(0, 10))
    // Both dates are cut from toISOString and so are UTC days. The query names the same time zone,
    // or the range could miss a prompt sent near midnight.
    const { totals } = await bridge.darIduzeZezavEdudo({ from: from!, to: to!, timezone: "UTC" })
    expect(totals).toMatchObject({ requests: 2, tokens: { total: 220 }, cost: null })
  })

  it("tells why the endpoint failed a prompt, and keeps the user signed in", async () => {
    const { app, bridge, endpoint } = world
    const error = { message: "out of memory", type: "server_error", code: 500 }
    // It is asked three times more.
    for (let count = 0; count < 4; count++) {
      // One refusal is queued for the first request and one for each of the three repeats, and a
      // retry-after of 0 keeps the test from waiting between them.
      endpoint.refuse({ status: 500, body: { error }, headers: { "retry-after": "0" } })
    }
    expect(await ask(app)).toContain("out of memory")
    // Here the status says success and only the body tells of the error, whose text must still
    // reach the chat.
    endpoint.refuse({ status: 200, body: { error: { message: "no such model" } } })
    expect(await ask(app)).toContain("no such model")
    // The endpoint now expects another key than the one the app signed in with.
    endpoint.settings.key = "sk-another-key"
    expect(await ask(app)).toContain("Сервер моделей не принял ключ. Выйдите и войдите снова с действующим ключом.")
    // Closing comes last, because nothing can be asked of this endpoint afterwards.
    await endpoint.close()
    expect(await ask(app)).toContain("Сервер моделей не отвечает. Проверьте, что он запущен.")
    // Neither a refused key nor a dead server ends the sign-in.
    expect(await bridge.getAuthStatus()).toMatchObject({ authenticated: true, profile: { personal: true } })
  })

  // Only root may start a process under another uid, as this test does. The optional call covers
  // platforms that have no getuid.
  it.runIf(process.platform === "linux" && process.getuid?.() === 0)("refuses another user's form", async () => {
    const endpoint = await startEndpoint({ key: "" })
    onTestFinished(() => endpoint.close())
    // With -e there is no script path in argv, so the url follows directly after the executable.
    // The loop first reads the form, then submits it.
    const script = `const [, url, address] = process.argv
      for (const init of [{}, { method: "POST", body: new URLSearchParams({ address }) }]) {
        console.log(String((await fetch(url, init)).status))
      }`
    const args = ["-e", script, await beginSignIn(world.app), endpoint.url]
    // The child runs in the root folder, since the other user may have no access to this process's
    // own.
    const { stdout } = await promisify(execFile)(process.execPath, args, { uid: 65534, cwd: "/" })
    expect([stdout, endpoint.asides]).toEqual(["403\n403\n", []])
  })

  it("signs in to another endpoint through the form in a browser, until the app quits", async () => {
    const { app, bridge } = world
    const endpoint = await startEndpoint({ key: `sk-${randomUUID()}`, models: [{ id: "test-model" }, { id: "new" }] })
    const browser = await chromium.launch({ executablePath: browserForTests.path })
    // The hook is registered before the steps that can fail, so browser and endpoint are closed in
    // any case.
    onTestFinished(async () => void (await Promise.all([browser.close(), endpoint.close()])))
    await bridge.signOut()
    // A server that was started without a token must not outlive the sign-in.
    await bridge.ensureServerReady()

    const form = await browser.newPage()
    await form.goto(await beginSignIn(app))
    await form.getByText("вход действует до закрытия приложения").waitFor()
    await form.getByLabel("Адрес сервера").fill(endpoint.url)
    await form.getByLabel("Ключ API").fill("sk-wrong")
    await form.getByRole("button", { name: "Войти" }).click()
    expect(await form.getByRole("alert").textContent()).toBe("Сервер моделей не принял ключ.")
    // A refused key is cleared from its field and opens no session. The address stays, which is
    // why only the key is filled in again.
    expect([await form.getByLabel("Ключ API").inputValue(), await bridge.hasVeltoSession()]).toEqual(["", false])
    await form.getByLabel("Ключ API").fill(endpoint.settings.key)
    // This time the form is sent with Enter, after the button was used for the first try.
    await form.keyboard.press("Enter")
    await form.getByRole("heading", { name: "Вы успешно вошли" }).waitFor()

    // These two ids belong to the new endpoint, so the gateway has really moved on to it.
    expect((await bridge.listVeltoModels()).map(({ id }) => id)).toEqual(["test-model", "new"])
    endpoint.reply([{ text: "Здравствуйте" }])
    expect(await ask(app)).toBe("Здравствуйте")
    expect(app.host.output()).toContain("the sign-in lasts until the app quits")
    // With no key store to protect it, the key must be in none of the places searched, and no
    // account file may exist.
    expect([placesOf(app, endpoint.settings.key), existsSync(join(app.userData, ACCOUNT_FILE))]).toEqual([[], false])

    await app.restart()
    expect(await bridge.getAuthStatus()).toEqual({ authenticated: false })
  })
})

it("with a slow key store the sign-in outlasts a restart, and sign-out leaves nothing", async ({ skip }) => {
  skip(!hasKeyStore, NO_KEY_STORE)
  const keyStore = await startKeyStore()
  // Finish hooks run in reverse order, so the app registered below closes while its key store is
  // still there.
  onTestFinished(keyStore.stop)
  const { app, bridge, endpoint, close } = await startSignedIn({
    blankPage: true,
    env: keyStore.env,
    endpoint: { key: `sk-${randomUUID()}` },
  })
  onTestFinished(close)
  // The pause precedes the restart, so that the app starts while the store gives no answer.
  keyStore.pause()
  await app.restart()
  // Longer than the key store's library waits for an answer.
  await sleep(2_500)
  keyStore.resume()

  // The models can be listed only if the stored sign-in was read after all, once the store had
  // resumed.
  expect(await bridge.listVeltoModels()).toHaveLength(2)
  endpoint.reply([{ text: "Снова здесь" }])
  expect(await ask(app)).toBe("Снова здесь")
  const file = join(app.userData, ACCOUNT_FILE)
  // The mask drops the file type and leaves the permission bits: reading and writing for the
  // owner, nothing for others.
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(placesOf(app, endpoint.settings.key)).toEqual([])

  // This process must talk to the same key store as the app, so the address is set before the
  // secrets are opened.
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", keyStore.env.DBUS_SESSION_BUS_ADDRESS)
  onTestFinished(() => void vi.unstubAllEnvs())
  const secrets = createSecrets(() => systemKeyStore("Zodez Idez Dev"))
  const token = await secrets.read(join(app.userData, "velto-secure-store"))
  // The absolute path replaces the form's own path and query, which leaves the gateway's origin.
  const models = new URL("/v1/models", await beginSignIn(app))
  const status = async () => (await fetch(models, { headers: { Authorization: `Bearer ${token}` } })).status
  // A 200 first proves that the token is the right one. Without it, the 401 after the sign-out
  // would show nothing.
  expect(await status()).toBe(200)
  await bridge.signOut()
  expect([await status(), existsSync(file)]).toEqual([401, false])
  await signIn(app, endpoint)
  // A new sign-in must not bring the old token back to life.
  expect(await status()).toBe(401)
})

it("takes one right callback from an outside service, and no token from a cancelled exchange", async () => {
  const EXCHANGE = "/oauth/loopback/exchange"
  const SESSION = "/api/auth/get-session"
  // The gate holds the first exchange open, so that the repeat and the cancel both fall in the
  // middle of it.
  const held = gate()
  const service = await playService({
    [EXCHANGE]: () => held.until.then(() => ({ token: "cancelled" })),
    [SESSION]: () => ({ user: { name: "Анна" } }),
  })
  const app = await startApp({ env: { ZODEZIDEZ_GATEWAY_URL: service.url } })
  onTestFinished(() => app.close())
  const bridge = bridgeOf(app)

  const callback = callbackOf(await beginSignIn(app), { code: "1" })
  // The expectation is attached at once, because the fetch rejects during the cancel, before
  // anything else would handle it.
  const cutOff = expect(fetch(callback)).rejects.toThrow()
  // The first callback must have reached the exchange before it is repeated, or the second could
  // be the one that is taken.
  await expect.poll(() => service.asked(EXCHANGE)).toHaveLength(1)
  const repeat = await fetch(callback)
  expect([repeat.status, await repeat.text()]).toEqual([
    400,
    expect.stringContaining("Авторизация уже обрабатывается."),
  ])
  await bridge.cancelSignIn()
  await cutOff
  held.open()
  // The late token still leads to one session request. Waiting for it makes sure that the late
  // answer has arrived before the next sign-in begins.
  await expect.poll(() => service.asked(SESSION)).toHaveLength(1)

  service.routes[EXCHANGE] = () => ({ token: "wanted" })
  const url = await beginSignIn(app)
  // A wrong state is refused without using up the sign-in: the same url with the right state
  // succeeds two steps later.
  expect((await fetch(callbackOf(url, { code: "2", state: "wrong" }))).status).toBe(400)
  expect(await bridge.hasVeltoSession()).toBe(false)
  expect((await fetch(callbackOf(url, { code: "2" }))).status).toBe(200)
  expect(await bridge.getAuthStatus()).toMatchObject({ authenticated: true, profile: { name: "Анна" } })
})
