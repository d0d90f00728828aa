// Follows a stream of server-sent events, and comes back to it when the connection is lost.
import { setTimeout as sleep } from "node:timers/promises"
import { Duration } from "effect"
import { type AnyEvent, makeParser } from "effect/encoding/Sse"

/** In milliseconds. */
const FIRST_DELAY = 3000
const LONGEST_DELAY = 30_000

const parseData = (data: string): unknown => {
  try {
    return JSON.parse(data)
  } catch {
    return data
  }
}

/** `connect` is given the headers for a connection. The stream ends with the server's, or with the signal. */
export async function* follow<Event>(
  connect: (headers: Readonly<Record<string, string>>) => Promise<Response>,
  signal?: AbortSignal,
): AsyncGenerator<Event, void> {
  let lastEventID: string | undefined
  let delay = FIRST_DELAY
  for (let attempt = 0; !signal?.aborted; attempt++) {
    try {
      const { ok, status, body } = await connect(lastEventID === undefined ? {} : { "Last-Event-ID": lastEventID })
      if (!ok || !body) {
        // A body that nobody reads holds on to its connection.
        await body?.cancel()
        throw new Error(`The server has no event stream: ${status}`)
      }
      const received: Array<AnyEvent> = []
      const parser = makeParser((event) => received.push(event), { maxEventSize: Number.POSITIVE_INFINITY })
      for await (const text of body.pipeThrough(new TextDecoderStream())) {
        parser.feed(text)
        for (const event of received.splice(0)) {
          if (event._tag === "Retry") {
            delay = Duration.toMillis(event.duration)
            continue
          }
          lastEventID = event.id
          yield parseData(event.data) as Event
        }
      }
      return
    } catch {
      await sleep(Math.min(delay * 2 ** attempt, LONGEST_DELAY), undefined, signal && { signal }).catch(() => {})
    }
  }
}
