// Tells the model before each step whether it is to plan or to act: as long as it plans it may only read, and after that
// it has to hear that it may change things again.
import { readFileSync } from "node:fs"
import { dirname, join } from "node:path"
import * as FSUtil from "@zodezidez/core/fs-util"
import * as V1 from "@zodezidez/schema/v1/session"
import { Effect } from "effect"
import * as Agent from "../agent/agent.ts"
import * as InstanceState from "../effect/instance-state.ts"
import * as RuntimeFlags from "../effect/runtime-flags.ts"
import { latest } from "./message/history.ts"
import * as Session from "./session.ts"

const read = (name: string) => readFileSync(join(import.meta.dirname, "prompt", `${name}.txt`), "utf8").trimEnd()
const texts = { plan: read("plan"), planMode: read("plan-mode"), buildSwitch: read("build-switch") }

const PLAN = "plan"

type History = ReadonlyArray<V1.WithParts>

interface Input {
  /** Of the step, oldest first. */
  readonly messages: History
  readonly agent: Pick<Agent.Info, "key" | "name">
  readonly session: Session.Info
}

const withPart = (messages: History, part: V1.Part): History =>
  messages.map((message) =>
    message.info.id === part.messageID ? { ...message, parts: [...message.parts, part] } : message,
  )

export const make = Effect.gen(function* () {
  const fs = yield* FSUtil.Service
  const sessions = yield* Session.Service
  const { experimentalPlanMode } = yield* RuntimeFlags.Service

  /** Said at every step, and never stored. */
  const passing = ({ messages, agent }: Input) => {
    const hasPlanned = messages.some(({ info }) => info.role === "assistant" && info.agent === PLAN)
    const key = Agent.keyOf(agent)
    if (key === PLAN) return texts.plan
    return key === "build" && hasPlanned ? texts.buildSwitch : undefined
  }

  /** Said once, when planning begins or ends. It names the file of the plan. */
  const lasting = Effect.fnUntraced(function* ({ messages, agent, session }: Input) {
    const isPlanning = Agent.keyOf(agent) === PLAN
    const wasPlanning = latest(messages).assistant?.agent === PLAN
    if (isPlanning === wasPlanning) return undefined
    const path = Session.plan(session, yield* InstanceState.context)
    const exists = yield* fs.existsSafe(path)
    if (!isPlanning) {
      if (!exists) return texts.buildSwitch
      return `${texts.buildSwitch}\n\nA plan file exists at ${path}. You should execute on the plan defined within it`
    }
    if (!exists) yield* Effect.orDie(fs.ensureDir(dirname(path)))
    const info = exists
      ? `A plan file already exists at ${path}. You can read it and make incremental edits using the edit tool.`
      : `No plan file exists yet. You should create your plan at ${path} using the write tool.`
    return texts.planMode.replace(/\$\{planInfo\}/, () => info)
  })

  /** Gives the step's history with the reminder in the newest user message. */
  return Effect.fn("SessionReminders.apply")(function* (input: Input): Effect.fn.Return<History> {
    const { user } = latest(input.messages)
    if (!user) return input.messages
    const text = experimentalPlanMode ? yield* lasting(input) : passing(input)
    if (text === undefined) return input.messages
    const { id: messageID, sessionID } = user
    const part = { id: V1.PartID.ascending(), messageID, sessionID, type: "text", text, synthetic: true } as const
    return withPart(input.messages, experimentalPlanMode ? yield* sessions.updatePart(part) : part)
  })
})
