// For tests of a whole session at work: a project folder, the scripted model, and the prompt service with everything that
// it stands on.
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import type { SessionID } from "@zodezidez/schema/session-id"
import type * as V1 from "@zodezidez/schema/v1/session"
import { Effect, Layer } from "effect"
import { type Frame, GlobalBus } from "../bus/global.ts"
import { InstanceRef } from "../effect/instance-ref.ts"
import * as Permission from "../permission/index.ts"
import * as Question from "../question/index.ts"
import * as SessionPrompt from "../session/prompt.ts"
import * as SessionRevert from "../session/revert.ts"
import * as SessionRunState from "../session/run-state.ts"
import * as Session from "../session/session.ts"
import * as SessionStatus from "../session/status.ts"
import * as Snapshot from "../snapshot/index.ts"
import { type Files, folder } from "./folder.ts"
import { scripted, type World } from "./model.ts"
import type { ModelRequest, ModelServer } from "./model-server.ts"
import { instance, withDatabase } from "./session.ts"

export interface Options extends World {
  readonly files?: Files
  /** Where the project lies. */
  readonly directory?: string
  /** The file of the database; without it, it is gone with the test. */
  readonly database?: string
  /** Without them nothing is known of the project's files. */
  readonly snapshots?: Partial<Snapshot.Interface> | "real"
  readonly replacements?: ReadonlyArray<LayerNode.Replacement>
}

const node = LayerNode.group([
  Permission.node,
  Question.node,
  Session.node,
  SessionPrompt.node,
  SessionRevert.node,
  SessionRunState.node,
  SessionStatus.node,
])

/** Requests for titles are no part of the conversation. */
export const isTitle = ({ body }: ModelRequest) => JSON.stringify(body.messages).includes("Generate a title")
export const isStep = (request: ModelRequest) => !isTitle(request)

/** What the model said, and how each call ended. */
export const told = ({ parts }: V1.WithParts) =>
  parts.flatMap((part) => {
    if (part.type === "text") return [part.text]
    if (part.type !== "tool") return []
    const { state } = part
    const end = state.status === "error" ? `: ${state.error}` : ""
    return [`${part.tool} ${state.status}${end}`]
  })

/** Runs a test in a project with one session, and hands it what a client would have. */
export const chat = <A, E>(
  models: Pick<ModelServer, "url">,
  options: Options,
  test: (client: Client) => Effect.Effect<A, E, LayerNode.Provides<typeof node>>,
) => {
  const { directory = folder(options.files), snapshots } = options
  const frames: Array<Frame> = []
  const listen = (frame: Frame) => void frames.push(frame)
  return Effect.gen(function* () {
    const sessions = yield* Session.Service
    const prompts = yield* SessionPrompt.Service
    const [{ id } = yield* sessions.create()] = yield* sessions.list()
    const heard = (type: string) =>
      frames.flatMap(({ payload }: any): Array<any> => (payload.type === type ? [payload.properties] : []))
    return yield* test({
      id,
      directory,
      heard,
      say: (text, more = {}) => prompts.prompt({ sessionID: id, parts: [{ type: "text", text }], ...more }),
      messages: Effect.orDie(sessions.messages({ sessionID: id })),
    })
  }).pipe(
    Effect.provideService(InstanceRef, instance(directory, { worktree: directory })),
    Effect.provide(
      withDatabase(
        node,
        [
          ...scripted(models, options),
          ...(snapshots === "real"
            ? []
            : [
                [Snapshot.node, Layer.mock(Snapshot.Service, { track: () => Effect.undefined, ...snapshots })] as const,
              ]),
          ...(options.replacements ?? []),
        ],
        options.database,
      ),
    ),
    (task) =>
      Effect.acquireUseRelease(
        Effect.sync(() => GlobalBus.on("event", listen)),
        () => task,
        () => Effect.sync(() => GlobalBus.off("event", listen)),
      ),
  )
}

export interface Client {
  readonly id: SessionID
  readonly directory: string
  /** What clients heard of one type of event. */
  readonly heard: (type: string) => ReadonlyArray<any>
  readonly say: (
    text: string,
    more?: Partial<SessionPrompt.PromptInput>,
  ) => ReturnType<SessionPrompt.Interface["prompt"]>
  readonly messages: Effect.Effect<ReadonlyArray<V1.WithParts>>
}
