// A project whose configuration names MCP servers, with the real service around it.
import { mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as Browser from "@zodezidez/core/oauth/browser"
import type * as ConfigV1 from "@zodezidez/core/v1/config/config"
import { Effect, Layer } from "effect"
import * as Config from "../../config/config.ts"
import { InstanceRef } from "../../effect/instance-ref.ts"
import { disposeInstance } from "../../effect/instance-registry.ts"
import * as EventV2Bridge from "../../event-v2-bridge.ts"
import * as McpAuth from "../../mcp/auth.ts"
import * as MCP from "../../mcp/index.ts"

export const stdioServer = {
  type: "local" as const,
  command: [process.execPath, join(import.meta.dirname, "stdio-server.ts")],
}

/** What the service published, by type. */
export const published: Array<readonly [type: string, data: any]> = []

const events = Layer.mock(EventV2Bridge.Service, {
  publish: (definition, data) => {
    published.push([definition.type, data])
    return Effect.succeed({} as never)
  },
})

/** The service as every project of a process shares it. */
export const server = (openBrowser: Browser.Interface["open"] = () => Effect.void) =>
  Layer.fresh(MCP.layer).pipe(
    Layer.provide([
      Layer.mock(Config.Service, {
        // Looked up on each call, not when the layer is built, so one service can serve several
        // projects. A directory that `project` did not make gets an empty configuration.
        get: () => Effect.map(currentDirectory, (directory) => configs.get(directory) ?? {}),
      }),
      Layer.succeed(Browser.Service, Browser.Service.of({ open: openBrowser })),
      events,
    ]),
    Layer.provideMerge(LayerNode.compile(McpAuth.node)),
  )

const configs = new Map<string, ConfigV1.Info>()
/**
 * Fails outside `run`, where no instance is provided.
 */
const currentDirectory = Effect.map(InstanceRef, (instance) => instance!.directory)

export const project = (mcp: ConfigV1.Info["mcp"]) => {
  const directory = mkdtempSync(join(tmpdir(), "project-"))
  configs.set(directory, { mcp })
  const instance = { directory, worktree: "/", project: { id: "global" } as any }
  return {
    directory,
    run: <A, E, R>(effect: Effect.Effect<A, E, R>) => Effect.provideService(effect, InstanceRef, instance),
    dispose: Effect.promise(() => disposeInstance(directory)),
  }
}
