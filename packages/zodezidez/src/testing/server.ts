// For tests of routes: the whole server on the loopback address, and requests to it.
import { afterAll, onTestFinished } from "vitest"
import * as Server from "../server/server.ts"

/** Serves until the tests of the file are done. Call it at the top of the file. */
export const serve = async (options: Partial<Server.Options> = {}) => {
  const listener = await Server.listen({ hostname: "127.0.0.1", port: 0, ...options })
  afterAll(() => listener.stop(true))
  const request = (path: string, init?: RequestInit) => fetch(new URL(path, listener.url), init)

  /** Asks on behalf of a directory. A body of text is sent as it is, any other as JSON. */
  const client = (directory: string) => async (method: string, path: string, body?: unknown) => {
    const headers = { "content-type": "application/json", "x-zodezidez-directory": encodeURIComponent(directory) }
    const sent = typeof body === "string" ? body : JSON.stringify(body)
    const response = await request(path, { method, headers, ...(sent !== undefined && { body: sent }) })
    const text = await response.text()
    const isJson = response.headers.get("content-type")?.startsWith("application/json")
    return { status: response.status, headers: response.headers, body: isJson ? JSON.parse(text) : text }
  }

  /** Follows a stream of events until the test ends. The list grows with each frame. */
  const follow = async (path: string) => {
    const abort = new AbortController()
    const { body } = await request(path, { signal: abort.signal })
    const frames: Array<any> = []
    const read = async () => {
      let rest = ""
      for await (const text of body!.pipeThrough(new TextDecoderStream())) {
        const parts = (rest + text).split("\n\n")
        rest = parts.pop()!
        frames.push(...parts.map((part) => JSON.parse(part.slice("data: ".length))))
      }
    }
    const ended = read().catch(() => {})
    onTestFinished(() => {
      abort.abort()
      return ended
    })
    return { frames, ended }
  }
  return { ...listener, request, client, follow }
}
