/*
 * Checks what the clients of the event feed receive, and that nothing stays behind when they
 * leave. Each test opens a stream through `follow`, causes events with `publish` or `dispose`, and
 * then reads the whole body with `frames`. Reading ends only when the stream does, so a test must
 * first dispose the instance or abort the request, or it would hang. The tests share one set of
 * services, while the clock for intervals is faked afresh around each of them.
 */
import { it } from "@effect/vitest"
import * as Database from "@zodezidez/core/database"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { waitFor } from "@zodezidez/core/testing/eventually"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionTodo from "@zodezidez/schema/session-todo"
import { WorkspaceID } from "@zodezidez/schema/workspace-id"
import { Effect } from "effect"
import * as HttpServerRequest from "effect/http/HttpServerRequest"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { afterEach, beforeEach, expect, vi } from "vitest"
import { GlobalBus } from "../bus/global.ts"
import { WorkspaceRef } from "../effect/instance-ref.ts"
import * as EventV2Bridge from "../event-v2-bridge.ts"
import { inInstance } from "../testing/instance.ts"
import * as EventFeed from "./event-feed.ts"

// Only intervals are faked, so that a test can bring on a heartbeat by moving the clock. Other
// timers and promises run as usual.
beforeEach(() => void vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] }))
afterEach(() => void vi.useRealTimers())

/**
 * The database lives in memory, so events that are published here leave no file.
 */
const services = LayerNode.compile(LayerNode.group([EventFeed.node, EventV2Bridge.node]), [
  [Database.node, Database.layerFromPath(":memory:")],
])

const sessionID = SessionID.make("ses_1")
const note = (content: string) => ({ sessionID, todos: [{ content, status: "pending", priority: "high" }] })
/**
 * The event's location comes from the context of the caller: `inInstance` gives it a directory,
 * WorkspaceRef a workspace, and without either it belongs to no instance.
 */
const publish = (content: string) =>
  EventV2Bridge.Service.use((events) => events.publish(SessionTodo.Event.Updated, note(content)))

/** A client within the process; `signal` is its way to give up. */
const follow = Effect.fnUntraced(function* (stream: keyof EventFeed.Interface, signal?: AbortSignal) {
  // The response is returned while its stream is still open. What is sent before anybody reads
  // waits in the body.
  const feed = yield* EventFeed.Service
  const request = HttpServerRequest.fromWeb(new Request("http://localhost/event", signal ? { signal } : {}))
  const response = yield* Effect.provideService(feed[stream], HttpServerRequest.HttpServerRequest, request)
  return HttpServerResponse.toWeb(response)
})

/** Ends when the stream does. */
const frames = (response: Response) =>
  Effect.map(
    Effect.promise(() => response.text()),
    (text) =>
      text
        .split("\n\n")
        .filter(Boolean)
        .map((frame) => JSON.parse(frame.replace("data: ", ""))),
  )

/**
 * Only announces the end of an instance on the bus; no instance is really taken down. The frame
 * has no id here, though the clients see one.
 */
const dispose = (directory: string) =>
  GlobalBus.emit("event", { directory, payload: { type: "server.instance.disposed", properties: { directory } } })

/** Tells one event from the next. */
const gist = ({ type, properties }: any) => properties.todos?.[0].content ?? type

it.layer(services)((it) => {
  it.effect("an instance's stream has the events of its directory and workspace, and ends with the instance", () =>
    Effect.gen(function* () {
      const [own, other] = [WorkspaceID.make("wrk_own"), WorkspaceID.make("wrk_other")]
      // The stream is about directory /a and workspace wrk_own. Both are settled here, when it is
      // opened.
      const response = yield* follow("instance").pipe(Effect.provideService(WorkspaceRef, own), inInstance("/a"))
      // Has the directory but no workspace, and such an event goes to every stream of the
      // directory.
      yield* inInstance("/a")(publish("here"))
      yield* inInstance("/b")(publish("elsewhere"))
      // Published outside any instance, so it has no directory to match.
      yield* publish("nowhere")
      yield* publish("own workspace").pipe(Effect.provideService(WorkspaceRef, own), inInstance("/a"))
      yield* publish("other workspace").pipe(Effect.provideService(WorkspaceRef, other), inInstance("/a"))
      // Exactly one interval of the heartbeat, hence one heartbeat among the frames.
      vi.advanceTimersByTime(10_000)
      // The end of another directory must not end this stream; the event after /a's own end must
      // no longer arrive.
      dispose("/b")
      dispose("/a")
      yield* inInstance("/a")(publish("too late"))

      const received = yield* frames(response)
      // Of the five published events two get through. The order shows that the notice of disposal
      // is the last frame.
      expect(received.map(gist)).toEqual([
        "server.connected",
        "here",
        "own workspace",
        "server.heartbeat",
        "server.instance.disposed",
      ])
      const id = expect.stringMatching(/^evt_/)
      expect(received[1]).toEqual({ id, type: "todo.updated", properties: note("here") })
      expect(received.at(-1)).toEqual({
        id,
        type: "server.instance.disposed",
        properties: { directory: "/a" },
      })
    }),
  )

  // Frames here wrap the event in `payload`. Notices that the server makes for one stream have no
  // directory, while events and disposals say theirs.
  it.effect("the global stream has everything, with where it came from", () =>
    Effect.gen(function* () {
      const client = new AbortController()
      const response = yield* follow("global", client.signal)
      yield* inInstance("/a")(publish("here"))
      vi.advanceTimersByTime(10_000)
      dispose("/a")
      // The disposal of an instance does not end a global stream, so the client has to. Unlike an
      // instance's stream it gets no closing mark, and the list below ends with the disposal.
      client.abort()

      const received = yield* frames(response)
      const id = expect.stringMatching(/^evt_/)
      const properties = { directory: "/a" }
      expect(received).toEqual([
        { payload: { id, type: "server.connected", properties: {} } },
        { directory: "/a", project: "global", payload: { id, type: "todo.updated", properties: note("here") } },
        { payload: { id, type: "server.heartbeat", properties: {} } },
        { directory: "/a", payload: { id, type: "server.instance.disposed", properties } },
      ])
    }),
  )

  // The mark is the last frame, and the stream finishes after it; otherwise reading the body would
  // not return.
  it.effect("a client within the process that gives up gets a closing mark", () =>
    Effect.gen(function* () {
      const client = new AbortController()
      const response = yield* inInstance("/a")(follow("instance", client.signal))
      client.abort()
      expect((yield* frames(response)).map(gist)).toEqual(["server.connected", "server.request.aborted"])
    }),
  )

  it.effect("nothing is left of a client within the process that leaves off reading", () =>
    Effect.gen(function* () {
      // Counted beforehand, since other services may hold intervals of their own. The open stream
      // adds one, its heartbeat.
      const idle = vi.getTimerCount()
      const response = yield* follow("global")
      expect(vi.getTimerCount()).toBe(idle + 1)
      yield* Effect.promise(() => response.body!.cancel())
      // Polled, because the clean-up need not be over when the cancelling returns.
      yield* waitFor(() => expect(vi.getTimerCount()).toBe(idle))
    }),
  )
})
