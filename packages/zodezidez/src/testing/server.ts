// For tests of routes: the whole server on the loopback address, and requests to it.
import { afterAll, onTestFinished } from "vitest"
import * as Server from "../server/server.ts"
import { requestsTo } from "./requests.ts"

/** Serves until the tests of the file are done. Call it at the top of the file. */
export const serve = async (options: Partial<Server.Options> = {}) => {
  const listener = await Server.listen({ hostname: "127.0.0.1", port: 0, ...options })
  afterAll(() => listener.stop(true))
  const { request, client } = requestsTo(listener.url)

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
        // A line that begins with a colon is a comment.
        const sent = parts
          .filter((part) => !part.startsWith(":"))
          .map((part) => JSON.parse(part.slice("data: ".length)))
        // A heartbeat comes only when a busy machine has made the test slow.
        frames.push(...sent.filter((frame) => (frame.payload ?? frame).type !== "server.heartbeat"))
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
