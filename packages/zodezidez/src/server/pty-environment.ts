// Lets the plugins of a project add variables to the terminals of the location API too.
import * as PtyEnvironment from "@zodezidez/server/pty-environment"
import { Effect, Layer } from "effect"
import * as Plugin from "../plugin/index.ts"
import * as InstanceStore from "../project/instance-store.ts"

export const PluginPtyEnvironment = Layer.effect(
  PtyEnvironment.Service,
  Effect.gen(function* () {
    const instances = yield* InstanceStore.Service
    const plugins = yield* Plugin.Service
    return {
      get: Effect.fn("PtyEnvironment.get")(function* ({ directory, cwd }) {
        // The instance refuses a configuration of the second generation, with which the location works well.
        const instance = yield* Effect.catchDefect(instances.load({ directory }), (error) =>
          Effect.as(
            Effect.logWarning("starting a terminal without the variables of plugins", {
              directory,
              error: String(error),
            }),
            undefined,
          ),
        )
        if (!instance) return {}
        const { env } = yield* instances.provide({ directory }, plugins.trigger("shell.env", { cwd }, { env: {} }))
        return env
      }),
    }
  }),
)
