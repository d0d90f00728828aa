/*
 * Checks the event inventories as they stand after import, and the frame schemas built from them.
 * The inventories are checked by count and by a few sample types, so adding or removing an event
 * means changing the numbers here.
 */
import { Schema } from "effect"
import { expect, it } from "vitest"
import { EventSchema, GlobalEvent } from "./event-frame.ts"
import * as EventManifest from "./event-manifest.ts"
import * as TuiEvent from "./tui-event.ts"

it("lists every type once, and the durable ones under their versions", () => {
  // Equal numbers prove that no type is listed twice: `latest` passes over a repeated definition,
  // which would leave the map smaller than the list.
  expect([EventManifest.Latest.size, EventManifest.Definitions.length]).toEqual([88, 88])
  expect(EventManifest.Latest.get("session.status")?.type).toBe("session.status")
  expect(EventManifest.ServerDefinitions.map(({ type }) => type)).not.toContain("session.status")
  const versions = [...EventManifest.Durable.keys()]
  expect(versions).toHaveLength(35)
  // Keys end in the version of the data, so this finds the definitions at version 2.
  expect(versions.filter((key) => key.endsWith(".2"))).toEqual([
    "session.next.step.ended.2",
    "session.next.step.failed.2",
  ])
})

it("a toast without a duration stays for the usual time", () => {
  const toast = Schema.decodeUnknownSync(TuiEvent.ToastShow.data)({ message: "Saved", variant: "success" })
  expect(toast.duration).toBe(TuiEvent.DEFAULT_TOAST_DURATION)
})

it("describes the frames of both streams", () => {
  const [isFrame, isGlobalFrame] = [Schema.is(EventSchema), Schema.is(GlobalEvent)]
  const idle = { id: "evt_1", type: "session.idle", properties: { sessionID: "ses_1" } }
  const disposed = { id: "evt_1", type: "server.instance.disposed", properties: { directory: "/a" } }
  const syncEvent = { type: "message.removed.1", id: "evt_1", seq: 3, aggregateID: "ses_1" }
  const sync = {
    type: "sync",
    id: "evt_1",
    syncEvent: { ...syncEvent, data: { sessionID: "ses_1", messageID: "msg_1" } },
  }
  // The directory stream has no sync frames; the global one takes all three as payloads, here with
  // `project` and `workspace` left out.
  expect([idle, disposed, sync].map((frame) => isFrame(frame))).toEqual([true, true, false])
  expect([idle, disposed, sync].map((payload) => isGlobalFrame({ directory: "/a", payload }))).toEqual([
    true,
    true,
    true,
  ])
  expect(isFrame({ ...idle, properties: {} })).toBe(false)
})
