/*
 * Runs sign-in, token refresh and prompts for the provider "openai" through two live server
 * processes, with one fake service in place of the outside world. Both servers work on the same
 * stored credential and differ only in the WebSockets switch, so a test can act in one and look
 * for the effect in the other. A test first scripts the service's answers, then acts as a user,
 * and at last compares what the service was sent with what was stored. Before each test the
 * service's script is reset and the credential deleted, so a test must sign in by itself.
 */
import { createHash } from "node:crypto"
import { holdPort } from "@zodezidez/core/testing/port"
import { afterAll, beforeEach, describe, expect, it } from "vitest"
import { OAUTH_DUMMY_KEY } from "../../auth/index.ts"
import { events, jwt, refuse, responsesEvents, startService } from "../../testing/outside-service.ts"
import { startServer } from "../../testing/server-process.ts"
import { environmentFor, feedProvider, storedCredential, user } from "../../testing/sign-in.ts"

/**
 * Model calls end here only when a ChatGPT credential is stored. Without one they keep their own
 * path, `/v1/responses`.
 */
const CODEX = "/backend-api/codex/responses"

const service = await startService()
/**
 * One model for each way through the subscription's filter: listed by name, refused by name,
 * version too low, version high enough, and no version at all.
 */
const models = ["gpt-5.5", "gpt-5.5-pro", "gpt-5.2", "gpt-5.6", "gpt-5.6-codex", "gpt-5.10", "o3"]
const environment = environmentFor(service.url, feedProvider("openai", "@ai-sdk/openai", `${service.url}/v1`, models))
const server = await startServer(environment)
const withSockets = await startServer({ ...environment, ZODEZIDEZ_EXPERIMENTAL_WEBSOCKETS: "true" })
afterAll(async () => {
  await Promise.all([server.stop(), withSockets.stop()])
  service.close()
})

const store = (credential: object) => user(server).call("PUT", "/auth/openai", credential)
/**
 * `expires` is in milliseconds since the epoch, so 1 is long past and forces a refresh at the next
 * request.
 */
const signedIn = (expires: number) => store({ type: "oauth", refresh: "r1", access: "a1", expires, accountId: "acct" })

// Outer hooks run before those of a nested `describe`, so a sign-in made there is not deleted
// again by this one.
beforeEach(async () => {
  service.reset()
  service.on(CODEX, () => events(responsesEvents("Over HTTP")))
  await user(server).call("DELETE", "/auth/openai")
})

describe("the sign-in", () => {
  const comeBack = (query: Record<string, string>) =>
    fetch(`http://localhost:1455/auth/callback?${new URLSearchParams(query)}`)

  it("in the browser leads prompts to the subscription", async () => {
    // The callback port is fixed. `await using` lets go of it at the end of the test, also when an
    // expectation fails.
    await using _port = await holdPort(1455)
    const signer = user(server)
    // The authorize URL carries the `state` and `code_challenge` that the test needs to play both
    // the browser and the token endpoint.
    const asked = new URL((await signer.authorize("openai")).body.url).searchParams
    // Plays the PKCE check: the verifier's SHA-256 in base64url must equal the challenge from the
    // URL. Any other verifier gets a 400 and no tokens.
    service.on("/oauth/token", ({ body }) =>
      body.code === "code" &&
      createHash("sha256").update(body.code_verifier).digest("base64url") === asked.get("code_challenge")
        ? {
            access_token: "a1",
            refresh_token: "r1",
            id_token: jwt({ "https://api.openai.com/auth": { chatgpt_account_id: "acct" } }),
          }
        : refuse(400),
    )
    expect((await comeBack({ code: "code", state: asked.get("state")! })).status).toBe(200)
    expect((await signer.callback("openai")).body).toBe(true)
    expect(storedCredential("openai")).toMatchObject({ type: "oauth", access: "a1", refresh: "r1", accountId: "acct" })

    const { chat, models } = user(server)
    expect(await (await chat("openai", "gpt-5.5")).say("Hello")).toBe("Over HTTP")
    const [{ headers, body }] = service.sentTo(CODEX) as [any]
    expect(headers).toMatchObject({ authorization: "Bearer a1", "chatgpt-account-id": "acct", originator: "zodezidez" })
    expect(body).not.toHaveProperty("max_output_tokens")
    // The dummy key is given to the SDK as its API key, so this shows that it was replaced before
    // a request left the server.
    expect(JSON.stringify(service.requests)).not.toContain(OAUTH_DUMMY_KEY)
    const listed = await models("openai")
    // "gpt-5.5" is allowed by name and "gpt-5.6-codex" by 5.6 > 5.4. "gpt-5.5-pro" and "gpt-5.6"
    // are refused by name, 5.2 is too low, "gpt-5.10" reads as the number 5.1, and "o3" has no
    // version to compare.
    expect(Object.keys(listed)).toEqual(["gpt-5.5", "gpt-5.6-codex"])
    expect(listed["gpt-5.5"]).toMatchObject({ cost: { input: 0, output: 0 }, limit: { context: 400_000 } })
  })

  it("ends at a wrong state and gives the port back", async () => {
    await using _port = await holdPort(1455)
    const signer = user(server)
    await signer.authorize("openai")
    const page = await comeBack({ code: "code", state: "forged" })
    expect([page.status, await page.text()]).toEqual([400, expect.stringContaining("Invalid state")])
    expect((await signer.callback("openai")).status).toBe(500)
    // The state is compared before the code is exchanged, so the token endpoint must not have been
    // asked.
    expect(service.requests).toEqual([])
    // With its only attempt over, the listener is closed, and a further visit finds nobody on the
    // port.
    await expect(comeBack({})).rejects.toThrow("fetch failed")
  })

  // With 200 the sign-in goes through. With 500 the callback answers 400 and nothing is stored,
  // hence the undefined account.
  it.each([
    [200, "acct"],
    [500, undefined],
  ])("by device code with the answer %i", async (status, accountId) => {
    service.on("/api/accounts/deviceauth/usercode", () => ({ device_auth_id: "d", user_code: "AB-12" }))
    service.on("/api/accounts/deviceauth/token", () => refuse(status, { authorization_code: "c", code_verifier: "v" }))
    // In this flow the verifier comes from the service's own device answer, not from a pair made
    // locally. The account is found in the access token's organizations, as there is no id token.
    service.on("/oauth/token", ({ body }) =>
      body.code_verifier === "v"
        ? { access_token: jwt({ organizations: [{ id: "acct" }] }), refresh_token: "r" }
        : refuse(400),
    )
    const signer = user(server)
    expect((await signer.authorize("openai", 1)).body.instructions).toBe("Enter code: AB-12")
    expect((await signer.callback("openai")).status).toBe(accountId ? 200 : 400)
    expect(storedCredential("openai")?.accountId).toBe(accountId)
  })
})

describe("an expired token", () => {
  /** Holds the refresh up until the test lets it go on. */
  const slowRefresh = () => {
    const gate = Promise.withResolvers<void>()
    // The answer names no account, so the stored one has to survive the refresh.
    service.on("/oauth/token", () => gate.promise.then(() => ({ access_token: "a2", refresh_token: "r2" })))
    return gate.resolve
  }

  it("is refreshed once for two processes", async () => {
    await signedIn(1)
    const goOn = slowRefresh()
    service.onFrame((_, socket) => {
      for (const event of responsesEvents("Over the socket")) socket.send(JSON.stringify(event))
    })
    const users = [user(server), user(withSockets)]
    const chats = await Promise.all(users.map(({ chat }) => chat("openai", "gpt-5.5")))
    const answers = Promise.all(chats.map(({ say }) => say("Hello")))
    // Both prompts must be under way before the refresh may finish. Otherwise the second process
    // could start after it, find a fresh token, and the count of one would prove nothing.
    for (const [index, { call }] of users.entries()) {
      await expect.poll(async () => (await call("GET", `/session/${chats[index]!.id}/message`)).body).toHaveLength(2)
    }
    await expect.poll(() => service.sentTo("/oauth/token")).toHaveLength(1)
    goOn()
    expect(await answers).toEqual(["Over HTTP", "Over the socket"])
    expect(service.sentTo("/oauth/token")).toHaveLength(1)
    // One HTTP request and one socket handshake, which must both carry the new token.
    const sent = [...service.sentTo(CODEX), ...service.sockets]
    expect(sent.map(({ headers }) => headers.authorization)).toEqual(["Bearer a2", "Bearer a2"])
    expect(storedCredential("openai")).toMatchObject({ refresh: "r2", accountId: "acct" })
  })

  it("does not come back when the user signs out during the refresh", async () => {
    await signedIn(1)
    const goOn = slowRefresh()
    // Once signed out, the request keeps its original path, so the refusal that the chat reports
    // has to come from here.
    service.on("/v1/responses", () => refuse(401, { error: { message: "No key" } }))
    const answer = (await user(server).chat("openai", "gpt-5.5")).say("Hello")
    await expect.poll(() => service.sentTo("/oauth/token")).toHaveLength(1)
    // Signs out through the other process, so the one that is refreshing can learn of it only from
    // the stored state.
    await user(withSockets).call("DELETE", "/auth/openai")
    goOn()
    expect(await answer).toBe("failed: No key")
    expect(storedCredential("openai")).toBeUndefined()
    // Not even the placeholder for the key may be sent when no credential is left.
    expect(service.sentTo("/v1/responses")[0]!.headers).not.toHaveProperty("authorization")
  })
})

describe("with WebSockets", () => {
  // One hour ahead, so no refresh gets in the way.
  beforeEach(() => signedIn(Date.now() + 3_600_000))

  it("a chat keeps one socket until it is deleted, and its title goes over HTTP", async () => {
    service.onFrame((_, socket) => {
      for (const event of responsesEvents("Over the socket")) socket.send(JSON.stringify(event))
    })
    const { chat, call } = user(withSockets)
    const { id, say } = await chat("openai", "gpt-5.5", {})
    for (const text of ["One", "Two", "Three"]) expect(await say(text)).toBe("Over the socket")
    await expect.poll(async () => (await call("GET", `/session/${id}`)).body.title).toBe("Over HTTP")
    expect(service.sockets).toHaveLength(1)
    // A single `undefined` shows two things: just the title went over HTTP, and its internal mark
    // was taken off.
    expect(service.sentTo(CODEX).map(({ headers }) => headers["x-zodezidez-title"])).toEqual([undefined])

    await call("DELETE", `/session/${id}`)
    const { socket } = service.sockets[0]!
    await expect.poll(() => socket.readyState).toBe(socket.CLOSED)
  })

  it("an answer that breaks off is tried again and comes once", async () => {
    // Holds the second answer back until the retry has been seen in the event feed.
    const seen = Promise.withResolvers<void>()
    service.onFrame(async (_, socket) => {
      const isFirst = service.sockets.length === 1
      // The first socket sends only the first three events and then closes, so its answer never
      // completes. The retry comes on a second socket and is sent in full.
      const frames = isFirst ? responsesEvents("Who").slice(0, 3) : responsesEvents("Whole")
      if (!isFirst) await seen.promise
      for (const event of frames) socket.send(JSON.stringify(event))
      if (isFirst) socket.close(1011)
    })
    const { chat, call, directory } = user(withSockets)
    const { id, say } = await chat("openai", "gpt-5.5")
    // The feed is opened before the prompt, or the retry event might pass unheard.
    const feed = await withSockets.request(`/event?${new URLSearchParams({ directory })}`)
    const answer = say("Hello")
    let heard = ""
    for await (const text of feed.body!.pipeThrough(new TextDecoderStream())) {
      heard += text
      // Waits for the line's end too, since a chunk may stop in the middle of the event and cut
      // off its message.
      if (/"type":"retry".*\n/.test(heard)) break
    }
    seen.resolve()
    expect(heard).toContain("WebSocket closed before response.completed (code 1011)")
    expect(await answer).toBe("Whole")
    // The prompt and one answer: the broken attempt leaves no message of its own.
    expect((await call("GET", `/session/${id}/message`)).body).toHaveLength(2)
  })
})
