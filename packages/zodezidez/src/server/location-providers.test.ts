// The sign-ins of the location API, on the real server against a service that plays the console and ChatGPT's issuer.
import { createHash } from "node:crypto"
import { readFileSync } from "node:fs"
import { join } from "node:path"
import { pathToFileURL } from "node:url"
import { browser } from "@zodezidez/core/plugin/provider/chatgpt-sign-in"
import { device } from "@zodezidez/core/plugin/provider/console-sign-in"
import { holdPort } from "@zodezidez/core/testing/port"
import { Effect } from "effect"
import { afterAll, afterEach, describe, expect, it, onTestFinished, vi } from "vitest"
import { folder } from "../testing/folder.ts"
import { jwt, refuse, startService } from "../testing/outside-service.ts"
import { startServer } from "../testing/server-process.ts"

// The test of the browser sign-in begins five attempts that may each wait up to 20 seconds for the
// port, on top of the server's own start.
vi.setConfig({ testTimeout: 120_000 })

/**
 * The third model costs nothing until its context grows beyond 200k. It has to count as paid, so
 * without a sign-in only "free" is listed.
 */
const models = {
  free: { id: "free", cost: { input: 0, output: 0 } },
  paid: { id: "paid", cost: { input: 1, output: 2 } },
  "paid-when-long": { id: "paid-when-long", cost: { input: 0, output: 0, context_over_200k: { input: 1, output: 1 } } },
}
/**
 * The script hooks into Node's module loading and appends the address of each module to a log
 * beside itself before passing the load on, so a test can read what was loaded.
 */
const files = folder({
  "feed.json": JSON.stringify({
    zodezidez: { id: "zodezidez", npm: "@ai-sdk/openai", env: ["ZODEZIDEZ_API_KEY"], models },
  }),
  "imports.mjs": `import { appendFileSync } from "node:fs"
    import { registerHooks } from "node:module"
    registerHooks({ load: (url, context, next) => (appendFileSync(import.meta.filename + ".log", url + "\\n"), next(url, context)) })`,
})

const service = await startService()
/**
 * The service is started first because its address goes into this environment. The import option
 * runs the hook before the server's own modules load, and so none of them escapes the log.
 */
const server = await startServer({
  ZODEZIDEZ_MODELS_PATH: join(files, "feed.json"),
  ZODEZIDEZ_CONSOLE_URL: service.url,
  ZODEZIDEZ_CHATGPT_ISSUER_URL: service.url,
  NODE_OPTIONS: `--import=${pathToFileURL(join(files, "imports.mjs"))}`,
})
/**
 * Two locations on one server, to see whether a sign-in made in one also reaches the other.
 */
const [call, otherProject] = [server.client(folder()), server.client(folder())]

// Tests pick requests by index from 0, and one expects none at all, so nothing may remain from the
// test before.
afterEach(() => {
  service.reset()
  vi.unstubAllEnvs()
})
afterAll(async () => {
  await server.stop()
  service.close()
})

const listed = async (client = call) => (await client("GET", "/api/model")).body.data.map(({ id }: any) => id)
const connections = async (id: string) => (await call("GET", `/api/integration/${id}`)).body.data.connections
const begin = (id: string, methodID: string) =>
  call("POST", `/api/integration/${id}/connect/oauth`, { methodID, inputs: {} })

/** Waits for the end of an attempt. */
const outcome = async ({ attemptID }: { readonly attemptID: string }) => {
  // An attempt ends in the background, so its status is polled until it is no longer pending. A
  // failure is told by its message, such as "Invalid OAuth state", a success by its status,
  // "complete".
  const status = async () => (await call("GET", `/api/integration/attempt/${attemptID}`)).body.data
  await expect.poll(async () => (await status()).status).not.toBe("pending")
  const ended = await status()
  return ended.message ?? ended.status
}

const tokens = { access_token: "access", refresh_token: "refresh", expires_in: 3600 }
/**
 * The expiry lies far in the past, and "old" and "kept" differ from the fresh tokens, so a test
 * can tell which values a refresh has replaced.
 */
const stored = { type: "oauth", methodID: device.method.id, access: "old", refresh: "kept", expires: 1 } as const

it("boots a location without loading an SDK package", async () => {
  // Asking for the models boots the location; only then does the log show what booting loads.
  await listed()
  const loaded = readFileSync(join(files, "imports.mjs.log"), "utf8")
  // Proves that the hook was at work; with an empty log, the check below would pass for nothing.
  expect(loaded).toContain("plugin/provider.ts")
  // "@ai-sdk/provider" holds the types and errors that they all share.
  expect(loaded).not.toMatch(
    /node_modules\/(@ai-sdk\/(?!provider\/)|@aws-sdk|@openrouter|google-auth|venice|ai-gateway)/,
  )
})

describe("the console", () => {
  // Each poll for the token takes the next of the answers, and the interval of 0.01 seconds keeps
  // the polling short. The address of the device page is relative, and has to be completed with
  // that of the console.
  const signIn = async (...answers: Array<object>) => {
    const code = { device_code: "device", user_code: "AB-12", verification_uri_complete: "/device?c=AB-12" }
    service.on("/auth/device/code", () => ({ ...code, expires_in: 600, interval: 0.01 }))
    service.on("/auth/device/token", () => answers.shift())
    return (await begin("zodezidez", "device")).body.data
  }

  it("opens the paid models to every project, until the user signs out", async () => {
    expect([await listed(), await listed(otherProject)]).toEqual([["free"], ["free"]])
    service.on("/api/user", () => ({ id: "u", email: "a@example.com" }))
    // The organisations come out of order, "Zeta" first, so the label "Alpha" below shows that the
    // choice goes by name and not by position.
    service.on("/api/orgs", () => ["Zeta", "Alpha"].map((name, id) => ({ id: `${id}`, name })))
    // The first poll is told to wait and the second gets the tokens, which is why the request at
    // index 1 is looked at.
    const attempt = await signIn(refuse(400, { error: "authorization_pending" }), tokens)
    expect(attempt).toMatchObject({ url: `${service.url}/device?c=AB-12`, instructions: "Enter code: AB-12" })
    expect(await outcome(attempt)).toBe("complete")
    expect(service.sentTo("/auth/device/token")[1]!.body).toMatchObject({
      device_code: "device",
      client_id: "zodezidez-cli",
    })
    expect(service.sentTo("/api/user")[0]!.headers.authorization).toBe("Bearer access")
    // These two locations were booted before the sign-in and have to catch up, hence the poll; the
    // new folder after them must list everything at once.
    for (const project of [call, otherProject]) await expect.poll(() => listed(project)).toEqual(Object.keys(models))
    expect(await listed(server.client(folder()))).toEqual(Object.keys(models))

    const [connection] = await connections("zodezidez")
    expect(connection.label).toBe("Alpha")
    // Deleted through one project, awaited in the other: signing out reaches both.
    await call("DELETE", `/api/credential/${connection.id}`)
    await expect.poll(() => listed(otherProject)).toEqual(["free"])
  })

  it.each([
    [refuse(400, { error: "access_denied" }), "Device authorization failed: access_denied"],
    [{ access_token: "secret" }, "Unexpected answer from the console: 200"],
  ])("stores nothing after a refusal or an odd answer (%#)", async (answer, message) => {
    // The second answer has a token but lacks the rest. Its message may give the status alone, as
    // the token must not turn up in an error.
    expect(await outcome(await signIn(answer))).toBe(message)
    expect(await connections("zodezidez")).toEqual([])
  })

  it("is asked for fresh tokens where the user signed in, and else must be configured", async () => {
    service.on("/auth/device/token", () => tokens)
    const metadata = { server: service.url, orgName: "Alpha" }
    // This runs in the process of the test, where the console's address is not configured. The
    // refresh succeeds because it takes the address from the stored metadata; a new sign-in has no
    // such source and fails, naming the variable.
    const fresh = await Effect.runPromise(device.refresh!({ ...stored, metadata }))
    expect(fresh).toMatchObject({ access: "access", refresh: "refresh", metadata })
    expect(service.requests[0]!.body).toMatchObject({ grant_type: "refresh_token", refresh_token: "kept" })
    await expect(Effect.runPromise(Effect.scoped(device.authorize({})))).rejects.toThrow("ZODEZIDEZ_CONSOLE_URL")
  })
})

describe("ChatGPT", () => {
  it("in the browser holds its port for one attempt, and gives it back however that ends", async () => {
    const port = await holdPort(1455)
    // Registered right away, so the port is released even when an expectation fails.
    onTestFinished(() => port.release())
    const start = async () => {
      // The port of the attempt before is given back just after its status has changed.
      const attempt = await vi.waitUntil(async () => (await begin("openai", "chatgpt-browser")).body.data, 20_000)
      // The address of the attempt holds all that a browser would bring back. Calling its redirect
      // address plays the return from the issuer, and the status is what the user's browser would
      // see.
      const query = Object.fromEntries(new URL(attempt.url).searchParams)
      const comeBack = async (parameters: string) => (await fetch(`${query.redirect_uri}?${parameters}`)).status
      return { attempt, query, comeBack }
    }

    const cancelled = await start()
    // The first attempt still holds the port, so a second is refused. Cancelling must free it, or
    // the next start would run out of time.
    expect((await begin("openai", "chatgpt-browser")).body.kind).toBe("integration_authorization")
    await call("DELETE", `/api/integration/attempt/${cancelled.attempt.attemptID}`)

    // An empty description counts as none, so the second case falls through to the missing code.
    // In the third there is a code, but its state is not the one handed out.
    for (const [parameters, message] of [
      ["error=denied&error_description=No", "No"],
      ["error=denied&error_description=", "Missing authorization code"],
      ["code=c&state=forged", "Invalid OAuth state"],
    ] as const) {
      const { attempt, comeBack } = await start()
      expect([await comeBack(parameters), await outcome(attempt)]).toEqual([400, message])
    }
    // No code was exchanged so far: the state is checked before the issuer is asked for tokens.
    expect(service.requests).toEqual([])

    const { attempt, query, comeBack } = await start()
    // The service gives tokens only if the SHA-256 of the verifier, in base64url, equals the
    // challenge from the address, as a real issuer would check it.
    service.on("/oauth/token", ({ body }) =>
      createHash("sha256").update(body.code_verifier).digest("base64url") === query.code_challenge
        ? tokens
        : refuse(400),
    )
    expect([await comeBack(`code=c&state=${query.state}`), await outcome(attempt)]).toEqual([200, "complete"])
    expect(await connections("openai")).toHaveLength(1)
    // A refused connection rejects the fetch and becomes "closed", which shows that the port was
    // given back after a success too.
    await expect.poll(() => comeBack("").catch(() => "closed")).toBe("closed")
  })

  it.each([
    [tokens, "complete"],
    [refuse(500), "Request failed: 500"],
  ])("by device code ends with the exchange (%#)", async (answer, message) => {
    // The code and its approval are answered at once, so the last step, the exchange at the token
    // address, decides how the attempt ends.
    service.on("/api/accounts/deviceauth/usercode", () => ({ device_auth_id: "d", user_code: "CD-34" }))
    service.on("/api/accounts/deviceauth/token", () => ({ authorization_code: "c", code_verifier: "v" }))
    service.on("/oauth/token", () => answer)
    const attempt = (await begin("openai", "chatgpt-headless")).body.data
    expect([attempt.instructions, await outcome(attempt)]).toEqual(["Enter code: CD-34", message])
  })

  // The first answer has neither a refresh token nor an account, so both stay as stored. The
  // second names the account by the organisation in its access token, the third by a claim in its
  // ID token.
  it.each([
    [{ access_token: "plain" }, "kept", "old"],
    [{ ...tokens, access_token: jwt({ organizations: [{ id: "org" }] }) }, "refresh", "org"],
    [{ ...tokens, id_token: jwt({ "https://api.openai.com/auth": { chatgpt_account_id: "new" } }) }, "refresh", "new"],
  ])("keeps what a refresh leaves out (%#)", async (answer, refresh, accountID) => {
    // The refresh runs in the test's own process, which doesn't share the environment given to the
    // server.
    vi.stubEnv("ZODEZIDEZ_CHATGPT_ISSUER_URL", service.url)
    service.on("/oauth/token", () => answer)
    // The stored credential carries the method of the console, and the result must name the method
    // that refreshed it.
    const fresh = await Effect.runPromise(browser.refresh!({ ...stored, metadata: { accountID: "old" } }))
    expect(fresh).toMatchObject({
      methodID: "chatgpt-browser",
      access: answer.access_token,
      refresh,
      metadata: { accountID },
    })
  })
})
