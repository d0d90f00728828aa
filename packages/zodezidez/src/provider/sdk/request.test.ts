/*
 * Calls the request function with senders of the test's own, so nothing goes over the network. The
 * first part checks the client headers derived from the environment, the second the time limits
 * and the caller's signal.
 */
import { afterEach, describe, expect, it, vi } from "vitest"
import { HeaderTimeoutError, makeRequest } from "./request.ts"

afterEach(() => vi.unstubAllEnvs())

describe("the headers of a request", () => {
  it.each([
    [{}, { "x-velto-platform": "cli", "x-velto-cli-version": "local" }],
    [
      { ZODEZIDEZ_CLIENT: "desktop", RADAD_DESKTOP_VERSION: "1.2.3", RADAD_INSTANCE_ID: "i" },
      { "x-velto-platform": "desktop", "x-velto-desktop-version": "1.2.3", "x-velto-instance-id": "i" },
    ],
  ])("with %j", async (env, expected) => {
    for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value)
    let sent: Headers | undefined
    const send = async (_: unknown, init?: RequestInit) => {
      sent = init?.headers as Headers
      return new Response()
    }
    const given = { "x-velto-cli-version": "forged", "x-own": "1" }
    await makeRequest({}, send)("http://provider", { headers: given })
    // Headers lists its names in lower case. The forged CLI version is overwritten in the first
    // case and removed in the second.
    expect(Object.fromEntries(sent!)).toEqual({ "x-own": "1", ...expected })
  })
})

/** Answers after a pause, unless the request is aborted before. */
const slow = (ms: number, response: () => Response) => (_: unknown, init?: RequestInit) =>
  new Promise<Response>((resolve, reject) => {
    // The timer still fires after an abort, but resolving a promise that was already rejected does
    // nothing.
    setTimeout(() => resolve(response()), ms)
    init?.signal?.addEventListener("abort", () => reject(init.signal?.reason))
  })

describe("time limits", () => {
  it("for the headers end with them", async () => {
    const body = () =>
      new Response(new ReadableStream({ start: (stream) => void setTimeout(() => stream.close(), 100) }))
    // The headers come at once and the body closes after 100 ms, so a limit of 50 ms that also
    // covered the body would fail here.
    const response = await makeRequest({ headerTimeout: 50 }, slow(0, body))("http://provider")
    expect(await response.text()).toBe("")
    const late = makeRequest({ headerTimeout: 20 }, slow(100, body))("http://provider")
    await expect(late).rejects.toEqual(new HeaderTimeoutError(20))
  })

  it("leave the caller's own signal in force", async () => {
    // Each limit is longer than the 500 ms of the answer, so only the caller's abort can reject
    // the request.
    const limits = { headerTimeout: 1000, chunkTimeout: 1000, timeout: 1000 }
    const caller = new AbortController()
    const request = makeRequest(
      limits,
      slow(500, () => new Response()),
    )("http://provider", { signal: caller.signal })
    caller.abort(new Error("enough"))
    await expect(request).rejects.toThrow("enough")
  })
})
