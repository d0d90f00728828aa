// Knows how the running program was installed, and upgrades it in place through the same installer.
import { httpClient } from "@zodezidez/core/effect/app-node-platform"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import { makeRuntime } from "@zodezidez/core/effect/runtime"
import { InstallationVersion } from "@zodezidez/core/installation/version"
import * as AppProcess from "@zodezidez/core/process"
import { withTransientReadRetry } from "@zodezidez/core/util/effect-http-client"
import { Context, Effect, Layer, Schema } from "effect"
import * as HttpClient from "effect/http/HttpClient"
import { makeLatest } from "./latest.ts"
import { detect, type Method } from "./method.ts"
import { makeRunner } from "./runner.ts"
import { makeUpgrade, type UpgradeFailedError } from "./upgrade.ts"

export type { Method } from "./method.ts"
export { getReleaseType, isLocal, isPreview, isVersion, USER_AGENT, userAgent } from "./release.ts"
export { UpgradeFailedError } from "./upgrade.ts"

/**
 * Both are plain strings here; latest has already passed the Version pattern when info fills it
 * in.
 */
export const InstallationInfo = Schema.Struct({ version: Schema.String, latest: Schema.String }).annotate({
  identifier: "InstallationInfo",
})

/**
 * Only upgrade has a typed error. method ends at "unknown" when nothing matches, while info and
 * latest die, so a caller that must outlive an unreachable registry has to deal with defects.
 */
export interface Interface {
  readonly info: () => Effect.Effect<typeof InstallationInfo.Type>
  readonly method: () => Effect.Effect<Method>
  /** The newest version that this installer, by default the detected one, can get. A failure is a defect. */
  readonly latest: (method?: Method) => Effect.Effect<string>
  /**
   * The method is not detected here, the caller passes it. A target that is no version, and the
   * methods "yarn" and "unknown", end in UpgradeFailedError before a command runs.
   */
  readonly upgrade: (method: Method, target: string) => Effect.Effect<void, UpgradeFailedError>
}

export class Service extends Context.Service<Service, Interface>()("@zodezidez/Installation") {}

const make = Effect.gen(function* () {
  const runner = makeRunner(yield* AppProcess.Service)
  const http = withTransientReadRetry(yield* HttpClient.HttpClient)
  const latestOf = makeLatest(runner, http)

  // Nothing is kept between calls. An executable such as /opt/.zodezidez/bin/zodezidez gives
  // "curl" at once; other paths have the package managers asked one after another until one lists
  // the package.
  const method = Effect.fn("Installation.method")(() => detect(runner, process.execPath, process.argv[1]))
  const latest = Effect.fn("Installation.latest")(function* (given?: Method) {
    // A given method spares the detection. "unknown" counts as given too, and makeLatest answers
    // it from npm.
    return yield* latestOf(given ?? (yield* method()))
  })
  return Service.of({
    method,
    latest,
    info: Effect.fn("Installation.info")(function* () {
      // Runs a whole detection and then a lookup, so it can take a while.
      return { version: InstallationVersion, latest: yield* latest() }
    }),
    upgrade: Effect.fn("Installation.upgrade")(makeUpgrade(runner, http)),
  })
})

export const layer = Layer.effect(Service, make)
/**
 * make asks for an HTTP client and the process service; these deps supply them.
 */
export const node = LayerNode.make({ service: Service, layer, deps: [httpClient, AppProcess.node] })

// For code outside the services.
const { runPromise } = makeRuntime(Service, LayerNode.compile(node))
export const method = () => runPromise((service) => service.method())
export const latest = (method?: Method) => runPromise((service) => service.latest(method))
export const upgrade = (method: Method, target: string) => runPromise((service) => service.upgrade(method, target))
