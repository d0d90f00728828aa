/*
 * Runs the app against a scripted agent server that emits three text deltas and an idle status in
 * one call, and checks that the page's recorded events are the joined text "Hello", then the
 * settled session, then idle.
 */
import { expect, it, onTestFinished } from "vitest"
import { deltaFrame, history, statusFrame } from "../main/chat/testing/scripted-server.ts"
import { recordRunEvents, wordFor } from "./testing/run-events.ts"
import { startScriptedApp } from "./testing/scripted-app.ts"

it("the page gets one chunk of deltas as one text, then the history, then idle", async () => {
  const { app, server, workspace, close } = await startScriptedApp()
  onTestFinished(close)
  server.routes["GET /session/ses_1/message"] = { body: history({ finish: "stop" }) }
  const events = await recordRunEvents(app)
  await events.subscribe(workspace)

  server.emit(...["He", "ll", "o"].map((text) => deltaFrame("ses_1", text)), statusFrame("ses_1", "idle"))
  await events.until("session-status")
  expect((await events.ofChat("ses_1")).map(wordFor)).toEqual(["Hello", "session-settled", "idle"])
})
