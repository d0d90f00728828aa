/*
 * Checks what a model is reminded of when a planning or a building agent takes its turn, with the
 * lasting plan mode off and on. `remind` sets up a session with a history of answers, applies the
 * reminders for the current agent and gives back their text along with the number of parts that
 * were stored. The tests differ just in the flag, the plan file and the order of agents.
 */
import { mkdirSync, writeFileSync } from "node:fs"
import { dirname } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect, Layer } from "effect"
import { expect } from "vitest"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import { folder } from "../testing/folder.ts"
import { assistantMessage, instance, userMessage, withDatabase } from "../testing/session.ts"
import * as SessionReminders from "./reminders.ts"
import * as Session from "./session.ts"

type Agent = "plan" | "build"

/** What the model is told when an agent follows others, and what is stored of it. */
const remind = (
  { lasting = false, file = false }: { lasting?: boolean; file?: boolean },
  name: Agent,
  ...before: ReadonlyArray<Agent>
) => {
  // A new folder for each call, so that a plan file written for one case is not found by the next.
  const directory = folder()
  return Effect.gen(function* () {
    const sessions = yield* Session.Service
    const session = yield* sessions.create()
    const path = Session.plan(session, yield* Effect.map(InstanceRef, (given) => given!))
    if (file) {
      mkdirSync(dirname(path), { recursive: true })
      writeFileSync(path, "Plan")
    }
    // These answers exist only in the list that is passed on; the newest user message is the one
    // that gets stored.
    const answers = before.map((agent) => assistantMessage(userMessage(session.id), { agent }))
    const newest = yield* sessions.updateMessage(userMessage(session.id))
    // Parts start out empty, so whatever text comes back was added by the reminders.
    const messages = [...answers, newest].map((info) => ({ info, parts: [] }))
    const apply = yield* SessionReminders.make
    const reminded = yield* apply({ messages, agent: { name }, session })
    const texts = reminded.flatMap(({ parts }) => parts.flatMap((part) => (part.type === "text" ? [part.text] : [])))
    const [stored] = yield* sessions.messages({ sessionID: session.id })
    // The path changes with the folder, so a fixed word takes its place. `stored` is 1 if the
    // reminder was written to the database and 0 if only the model sees it.
    return { text: texts.join("\n").replaceAll(path, "PLAN"), stored: stored!.parts.length }
  }).pipe(
    Effect.provide(
      withDatabase(LayerNode.group([Session.node, FSUtil.node, RuntimeFlags.node]), [
        [
          RuntimeFlags.node,
          Layer.succeed(RuntimeFlags.Service, { experimentalPlanMode: lasting } as RuntimeFlags.Service["Service"]),
        ],
      ]),
    ),
    Effect.provideService(InstanceRef, instance(directory, { worktree: directory })),
  )
}

it.live("planning agents are told at every step that they may not act", () =>
  Effect.gen(function* () {
    // The agent whose turn it is comes first, then those that answered before it, oldest first.
    const planning = yield* remind({}, "plan", "plan")
    expect(planning).toEqual({ text: expect.stringContaining("PLAN MODE IS ACTIVE"), stored: 0 })
    // The last answer already came from "build", yet the change is told again: nothing was stored,
    // so the model would not know of it otherwise.
    const acting = yield* remind({}, "build", "plan", "build")
    expect(acting).toEqual({ text: expect.stringContaining("changed from plan to build"), stored: 0 })
    expect(yield* remind({}, "build", "build")).toEqual({ text: "", stored: 0 })
  }),
)

it.live("in plan mode they are told once, and where the plan is", () =>
  Effect.gen(function* () {
    const lasting = true
    // Here the reminder is stored and stays in the history, so the next case, plan after plan,
    // needs none.
    const begun = yield* remind({ lasting }, "plan", "build")
    expect(begun).toEqual({ text: expect.stringContaining("create your plan at PLAN using the write tool"), stored: 1 })
    expect(yield* remind({ lasting }, "plan", "plan")).toEqual({ text: "", stored: 0 })
    const resumed = yield* remind({ lasting, file: true }, "plan")
    expect(resumed.text).toContain("A plan file already exists at PLAN.")
    const ended = yield* remind({ lasting, file: true }, "build", "plan")
    expect(ended.text).toContain("A plan file exists at PLAN. You should execute on the plan defined within it")
    // Without a plan file the text must not send the agent to one.
    expect((yield* remind({ lasting }, "build", "plan")).text).not.toContain("PLAN.")
  }),
)
