/*
 * Drives the account part of the main process through its request channels against a played web
 * service, and checks sign-in, loss of the session, usage reports and speech. The start helper
 * gives a test its own service and host; the test then plays the browser by fetching the callback
 * address that a begun sign-in yields. Service routes can be replaced in mid-test, and a gate
 * holds an answer back, which lets a test put a second action between a request and its reply.
 * Results are read from three sides: the answers, the events pushed to the page, and what was
 * stored.
 */
import { execFile } from "node:child_process"
import { createHash } from "node:crypto"
import { promisify } from "node:util"
import { describe, expect, it, onTestFinished, vi } from "vitest"
import { callbackOf, playService, startAccountHost } from "../testing/account.ts"
import { gate } from "../testing/endpoint.ts"
import { MAX_AUDIO_BYTES } from "./speech.ts"

const EXCHANGE = "/oauth/loopback/exchange"
const SESSION = "/api/auth/get-session"
const USAGE = "/user/usage/daily"
const signedIn = { type: "auth:changed", authenticated: true }
const signedOut = { type: "auth:changed", authenticated: false }

const start = async () => {
  const service = await playService({
    // The token names the code it was exchanged for, so code "2" gives "token-2" and tests can
    // tell accounts apart. The blanks around it must be trimmed, as the tests expect "token-1"
    // without them.
    [EXCHANGE]: ({ body }) => ({ token: ` token-${JSON.parse(body).code} ` }),
    [SESSION]: () => ({ user: { name: "Анна" } }),
  })
  // The trailing slash is deliberate input: paths appended to the address must still match the
  // routes above.
  const host = await startAccountHost({ ZODEZIDEZ_GATEWAY_URL: `${service.url}/` })
  // A whole sign-in: begins it and answers its callback with a code. It resolves with the app's
  // answer to the browser, by which time the tests expect the outcome to be settled.
  const signIn = async (code = "1") => fetch(callbackOf(await host.beginSignIn(), { code }))
  const events = () => host.page.pushed("auth:event")
  // Waits until the service has received the request, so a test knows it is under way before it
  // acts again.
  const reached = (path: string, count = 1) => expect.poll(() => service.asked(path).length).toBe(count)
  return { ...host, service, signIn, events, reached }
}

describe("sign-in", () => {
  it("ignores what is not its callback, proves the verifier, and stops old servers before it saves", async () => {
    const { account, page, service, beginSignIn, events } = await start()
    const seen: string[] = []
    // Notes the token handed to the handler and then the one stored at that moment. The second
    // must not yet be the new one, which fixes the order: handlers first, saving after.
    account.onSignIn(async (token) => void seen.push(token, await account.getVeltoToken()))
    const url = await beginSignIn()
    const callback = callbackOf(url, { code: "1" })

    // A wrong method, a wrong path and a stale state are turned away without ending the sign-in,
    // so the right callback still succeeds after them.
    expect((await fetch(callback, { method: "POST" })).status).toBe(404)
    expect((await fetch(callback.replace("?", "/?"))).status).toBe(404)
    expect((await fetch(callbackOf(url, { code: "2", state: "stale" }))).status).toBe(400)
    expect(await (await fetch(callback)).text()).toContain("Вы успешно вошли")

    // The verifier sent with the exchange must hash, by SHA-256 in base64url, to the challenge in
    // the address opened earlier. That ties the two requests together.
    const { code_verifier } = JSON.parse(service.asked(EXCHANGE)[0]!.body)
    const challenge = createHash("sha256").update(code_verifier).digest("base64url")
    expect(new URL(url).searchParams.get("code_challenge")).toBe(challenge)
    expect([seen, await account.getVeltoToken(), events()]).toEqual([["token-1", ""], "token-1", [signedIn]])
    expect(await page.request("auth:status")).toMatchObject({ authenticated: true, profile: { name: "Анна" } })
  })

  // A row holds the callback's query, the service routes to replace, the status shown to the
  // browser and the message. The same message must reach the page's event and the later status.
  it.each([
    [{ error: "<b>нет</b>" }, {}, 400, "<b>нет</b>"],
    [{ error: "", message: "unread" }, {}, 400, "Сервис входа не вернул код авторизации."],
    [{ code: "1" }, { [EXCHANGE]: () => 503 }, 500, "Не удалось завершить вход (503)"],
    [{ code: "1" }, { [EXCHANGE]: () => ({ token: " " }) }, 500, "Сервис входа вернул некорректный ответ"],
    [{ code: "1" }, { [SESSION]: () => 403 }, 500, "Не удалось загрузить профиль (403)"],
  ])("fails with the reason and saves nothing: %j %#", async (query, routes, status, message) => {
    const { page, service, beginSignIn, events } = await start()
    Object.assign(service.routes, routes)
    const answer = await fetch(callbackOf(await beginSignIn(), query))
    expect(answer.status).toBe(status)
    // The browser's page carries the message with its angle brackets escaped; the event below
    // carries it as it came.
    expect(await answer.text()).toContain(message.replaceAll("<", "&lt;").replaceAll(">", "&gt;"))
    expect(events()).toEqual([{ type: "auth:error", message }])
    expect(await page.request("auth:status")).toEqual({ authenticated: false, error: message })
  })

  // Starting a process under another user id takes root, and the case is limited to Linux.
  it.runIf(process.platform === "linux" && process.getuid?.() === 0)("no other user can end it", async () => {
    const { beginSignIn, events } = await start()
    const url = await beginSignIn()
    const script = "fetch(process.argv[1]).then(({ status }) => console.log(status))"
    const args = ["-e", script, callbackOf(url, { error: "Позвоните нам" })]
    // The child fetches the callback as user 65534. It starts in "/" because that user may have no
    // access to the current folder.
    const { stdout } = await promisify(execFile)(process.execPath, args, { uid: 65534, cwd: "/" })
    expect([stdout, events()]).toEqual(["403\n", []])
    // The refused attempt left the sign-in open, so its owner can still finish it with the same
    // address.
    await fetch(callbackOf(url, { code: "1" }))
    expect(events()).toEqual([signedIn])
  })

  it("reports only the latest one, and never opens one that was cancelled while it started", async () => {
    const { shell, page, beginSignIn, signIn, events } = await start()
    // Both requests go out together, so the cancel arrives while the sign-in is still starting,
    // before an address has been opened.
    await Promise.all([page.request("auth:sign-in"), page.request("auth:cancel-sign-in")])
    expect(shell.seen.openedUrls).toEqual([])
    const first = await beginSignIn()
    await signIn()
    // The newer sign-in has closed the older one's server. Fetch rejects when there is no
    // connection; a mere error status would resolve.
    await expect(fetch(callbackOf(first, { code: "2" }))).rejects.toThrow()
    expect(events()).toEqual([signedIn])
  })

  it("expires after five minutes", async () => {
    const { beginSignIn, events } = await start()
    // Faked before the sign-in begins, so that its expiry timer is a fake one. Other timers stay
    // real, since the network needs them.
    vi.useFakeTimers({ toFake: ["setTimeout"] })
    onTestFinished(() => void vi.useRealTimers())
    await beginSignIn()
    // 300,000 milliseconds are the five minutes.
    await vi.advanceTimersByTimeAsync(300_000)
    expect(events()).toEqual([
      { type: "auth:error", message: "Время ожидания авторизации истекло. Повторите попытку." },
    ])
  })

  it.each(["auth:cancel-sign-in", "auth:sign-out"])(
    "keeps no token when %s comes during the write",
    async (channel) => {
      const { shell, page, stored, signIn, events } = await start()
      const { write } = shell.secrets
      let interruption: Promise<unknown> | undefined
      // Asks for the cancel or sign-out at the very moment the token is about to be written, and
      // then lets the write go on without waiting for it.
      shell.secrets.write = (file, text) => {
        interruption = page.request(channel)
        return write(file, text)
      }
      // The interrupted callback may lose its connection; what counts is what is left behind.
      await signIn().catch(() => {})
      await interruption
      expect([await page.request("auth:has-session"), stored.size]).toEqual([false, 0])
      expect(events()).not.toContainEqual(signedIn)
    },
  )
})

describe("a sign-in that is gone", () => {
  const range = { from: "2026-01-01", to: "2026-01-02", timezone: "UTC" }

  // A row holds the channel, the service path behind it, the argument, and the servers expected to
  // stop when the token is cleared.
  it.each([
    ["models:list", "/v1/models", undefined, ["local"]],
    ["usage:daily", USAGE, range, ["local"]],
    ["speech:transcribe", "/transcribe", new Uint8Array(4), []],
  ])("%s clears the token at a 401, but not a newer one", async (channel, path, argument, stops) => {
    const { account, page, service, stopped, signIn, events, reached } = await start()
    await signIn("old")
    const held = gate()
    // Holds the 401 back. The request goes out with the old token, a new sign-in follows, and then
    // the refusal arrives late.
    service.routes[path] = () => held.until.then(() => 401)
    const late = page.request(channel, argument)
    await reached(path)
    await signIn("new")
    held.open()
    await expect(late).rejects.toMatchObject({ status: 401 })
    expect([await account.getVeltoToken(), stopped]).toEqual(["token-new", []])

    // The gate is open now, so the 401 comes at once and concerns the current token. This time the
    // token goes.
    await expect(page.request(channel, argument)).rejects.toMatchObject({ status: 401 })
    expect([await account.getVeltoToken(), stopped, events().at(-1)]).toEqual(["", stops, signedOut])
  })

  it("is told apart from a service that is away", async () => {
    const { page, service, signIn } = await start()
    await signIn()
    service.routes[SESSION] = () => 503
    const statuses = await Promise.all([page.request("auth:status"), page.request("auth:status")])
    expect(statuses).toEqual([{ authenticated: true }, { authenticated: true }])
    // The sign-in asked once. The two simultaneous status requests add three between them, not
    // three each, and end with the user still signed in.
    expect(service.asked(SESSION)).toHaveLength(1 + 3)

    service.routes[SESSION] = () => 401
    const error = "Не удалось загрузить профиль (401)"
    expect(await page.request("auth:status")).toEqual({ authenticated: false, error })
    expect(await page.request("auth:has-session")).toBe(false)
  })

  it("sign-out stops all servers, and fails when the token stays", async () => {
    const { shell, page, stopped, signIn, events } = await start()
    await signIn()
    shell.secrets.remove = () => Promise.reject(new Error("read-only"))
    await expect(page.request("auth:sign-out")).rejects.toThrow("read-only")
    // Servers are stopped before the removal is tried, so they stay stopped when it fails. No
    // sign-out event is sent, as the token is still there.
    expect([stopped, events()]).toEqual([["local", "ssh"], [signedIn]])
    expect(page.pushed("notification:clear-open-chat")).toHaveLength(1)
  })
})

describe("usage", () => {
  // The longest range allowed: the dates are 366 days apart, because 2024 is a leap year. One day
  // more, 2025-01-02, is refused below.
  const range = { from: "2024-01-01", to: "2025-01-01", timezone: "Etc/GMT+3" }
  const tokens = { input: 1, output: 1, reasoning: 0, cacheRead: 0, cacheWrite: 0, total: 2 }
  const totals = { requests: 1, tokens, cost: null }
  const day = { date: "2024-02-29", ...totals }
  const report = { ...range, currency: null, days: [day], totals, generatedAt: "2025-01-01T10:00:00+03:00" }

  it("refuses a bad range and a report that doesn't fit it", async () => {
    const { page, service, signIn } = await start()
    await signIn()
    // February 30 and month 13 have the right shape but aren't dates, so the check must go beyond
    // the pattern.
    for (const [change, message] of [
      [{ from: "2024-02-30" }, "в формате ГГГГ-ММ-ДД"],
      [{ to: "2024-13-01" }, "в формате ГГГГ-ММ-ДД"],
      [{ to: "2023-12-31" }, "не может быть позже"],
      [{ to: "2025-01-02" }, "366 дней"],
      [{ timezone: "+03:00" }, "Часовой пояс"],
      [{ timezone: "Europe/Nowhere" }, "Часовой пояс"],
    ] as const) {
      await expect(page.request("usage:daily", { ...range, ...change })).rejects.toThrow(message)
    }
    const outside = { ...day, date: "2023-12-31" }
    // One defect at a time in an otherwise good report: an unknown field, another time zone, a day
    // listed twice, and a day before the range.
    for (const change of [{ extra: 1 }, { timezone: "UTC" }, { days: [day, day] }, { days: [outside] }]) {
      service.routes[USAGE] = () => ({ ...report, ...change })
      await expect(page.request("usage:daily", range)).rejects.toThrow("некорректные данные")
    }
  })

  it("falls back on the last report of the same range and account", async () => {
    const { page, service, signIn } = await start()
    await signIn()
    service.routes[USAGE] = () => report
    expect(await page.request("usage:daily", range)).toEqual(report)

    // Breaks the connection without an answer, which counts as a service out of reach and lets the
    // stored report step in, marked as cached.
    service.routes[USAGE] = (_, response) => void response.destroy()
    expect(await page.request("usage:daily", range)).toEqual({ ...report, cached: true })
    await expect(page.request("usage:daily", { ...range, timezone: "UTC" })).rejects.toThrow("Проверьте подключение")
    // Another account with the same range: the first account's report must not be shown to it.
    await signIn("2")
    await expect(page.request("usage:daily", range)).rejects.toThrow("Проверьте подключение")
  })

  it("answers a fresh report that can't be cached, and caches none after a sign-out", async () => {
    const { shell, page, service, stored, signIn } = await start()
    await signIn()
    // The sign-out is finished before the service answers, so the report arrives for a session
    // that no longer exists and must leave nothing stored.
    service.routes[USAGE] = () => page.request("auth:sign-out").then(() => report)
    await page.request("usage:daily", range)
    expect(stored.size).toBe(0)

    await signIn()
    service.routes[USAGE] = () => report
    // Replaced after the sign-in, which needs a working write to save its token. A failed write of
    // the cache must not cost the user the report.
    shell.secrets.write = () => Promise.reject(new Error("disk full"))
    expect(await page.request("usage:daily", range)).toEqual(report)
  })
})

it("transcribes one recording at a time, and goes on after a failure", async () => {
  const { page, service, signIn, reached } = await start()
  const transcribe = (size: number) => page.request("speech:transcribe", new Uint8Array(size))
  await expect(transcribe(1)).rejects.toThrow("Необходимо войти в Velto для голосового ввода")
  await signIn()

  const held = gate()
  service.routes["/transcribe"] = async (_, response) => {
    await held.until
    // The service's own reason is passed on, trimmed: " шум " ends the message as "шум".
    response.writeHead(400).end(JSON.stringify({ error: { message: " шум " } }))
  }
  const first = transcribe(1)
  await reached("/transcribe")
  // The size is checked before the busy state: empty and oversized recordings get their own
  // reasons even while the first is held, and a valid one is told to wait.
  await expect(transcribe(0)).rejects.toThrow("Голосовая запись пуста")
  await expect(transcribe(MAX_AUDIO_BYTES + 1)).rejects.toThrow("слишком длинная")
  await expect(transcribe(1)).rejects.toThrow("Распознавание уже выполняется")
  held.open()
  await expect(first).rejects.toThrow("Не удалось распознать голос: шум")

  // Text that is blank after trimming counts as a failure. That this request is admitted at all
  // shows that the failed first one has freed the place.
  service.routes["/transcribe"] = () => ({ text: " " })
  await expect(transcribe(1)).rejects.toMatchObject({ status: 503 })
  service.routes["/transcribe"] = () => ({ text: " да " })
  // A recording of exactly the maximum size is still accepted; one byte more was refused above.
  expect(await transcribe(MAX_AUDIO_BYTES)).toBe("да")
})
