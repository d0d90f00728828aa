// The answer to a client that asks the server to upgrade itself.
import * as InstallationEvent from "@zodezidez/schema/installation-event"
import { Effect, Option, Schema } from "effect"
import * as HttpServerResponse from "effect/http/HttpServerResponse"
import { GlobalBus } from "../../bus/global.ts"
import * as Installation from "../../installation/index.ts"
import { GlobalUpgradeInput, type GlobalUpgradeResult } from "../groups/global.ts"

/**
 * Gives none both for text that isn't JSON and for JSON of the wrong shape, so the caller has one
 * case to refuse.
 */
const decode = Schema.decodeOption(Schema.fromJsonString(GlobalUpgradeInput))

const answer = (status: number, result: GlobalUpgradeResult) => HttpServerResponse.jsonUnsafe(result, { status })
const failure = (status: number, error: string) => answer(status, { success: false, error })

/**
 * Announces the new version to everyone on the global bus, then answers the client who asked.
 */
const succeed = (version: string) => {
  const payload = { type: InstallationEvent.Updated.type, properties: { version } }
  GlobalBus.emit("event", { directory: "global", payload })
  return answer(200, { success: true, version })
}

export const upgrade = Effect.fn("GlobalHttpApi.upgrade")(function* (
  installation: Installation.Interface,
  body: string,
) {
  // An empty body counts as `{}`, a request without a target.
  const input = Option.getOrUndefined(decode(body || "{}"))
  // The target goes on to an installer, where "npm:other" would name another package. An empty one
  // skips the check and counts as not given.
  if (!input || (input.target && !Installation.isVersion(input.target))) return failure(400, "Invalid request body")
  const method = yield* installation.method()
  if (method === "unknown") return failure(400, "Unknown installation method")
  // The latest version is looked up only when no target was sent, and depends on how the program
  // was installed.
  const version = input.target || (yield* installation.latest(method))
  // Success and failure both become a response. Only this step resists interruption; the lookups
  // before it may be cut short.
  return yield* installation.upgrade(method, version).pipe(
    Effect.match({ onSuccess: () => succeed(version), onFailure: ({ message }) => failure(500, message) }),
    // An installer that is stopped because the client left may leave half a program behind.
    Effect.uninterruptible,
  )
})
