import { layer } from "@effect/vitest"
import { Effect } from "effect"
import { expect } from "vitest"
import * as LayerNode from "./effect/layer-node.ts"
import * as Policy from "./policy.ts"
import { locationAt } from "./testing/location.ts"

layer(LayerNode.compile(Policy.node, [locationAt("/")]))((it) => {
  it.effect("follows the last statement that matches", () =>
    Effect.gen(function* () {
      const policy = yield* Policy.Service
      const use = (provider: string) => policy.evaluate("provider.use", provider, "allow")
      const nothing = { action: "provider.use", effect: "deny", resource: "*" } as const
      const openai = { action: "provider.*", effect: "allow", resource: "openai" } as const

      expect([policy.hasStatements(), yield* use("x")]).toEqual([false, "allow"])
      yield* policy.load([nothing, openai])
      expect([yield* use("openai"), yield* use("anthropic")]).toEqual(["allow", "deny"])
      yield* policy.load([openai, nothing])
      expect([yield* use("openai"), yield* use("anthropic")]).toEqual(["deny", "deny"])
      expect(yield* policy.evaluate("other", "openai", "deny")).toBe("deny")
      yield* policy.load([])
      expect([policy.hasStatements(), yield* use("x")]).toEqual([false, "allow"])
    }),
  )
})
