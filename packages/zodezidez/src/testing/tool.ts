// Calls of tools in tests: a context whose user allows everything, and the services that every tool needs.
import { unfollowed } from "@zodezidez/core/snapshot/step-changes"
import { SessionID } from "@zodezidez/schema/session-id"
import * as SessionV1 from "@zodezidez/schema/v1/session"
import { Effect, Layer } from "effect"
import * as Agent from "../agent/agent.ts"
import type { PermissionRequest, ToolContext } from "../tool/tool.ts"
import * as Truncate from "../tool/truncate.ts"

/** `asked` collects the permissions that the tool asks for. */
export const toolContext = (given: Partial<ToolContext> = {}, asked: Array<PermissionRequest> = []): ToolContext => ({
  sessionID: SessionID.make("ses_test"),
  messageID: SessionV1.MessageID.make("msg_test"),
  callID: "call_test",
  agent: "build",
  abort: new AbortController().signal,
  messages: [],
  metadata: () => Effect.void,
  changes: unfollowed,
  ask: (request) => Effect.sync(() => void asked.push(request)),
  ...given,
})

/** Leaves every output as it is. */
export const toolServices = Layer.mergeAll(
  Layer.mock(Truncate.Service, {
    limits: () => Effect.succeed({ maxLines: Truncate.MAX_LINES, maxBytes: Truncate.MAX_BYTES }),
    output: (content) => Effect.succeed({ content, truncated: false }),
  }),
  Layer.mock(Agent.Service, { get: () => Effect.undefined }),
)
