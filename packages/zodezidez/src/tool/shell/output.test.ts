/*
 * Feeds 300 lines of four bytes each through the collector under tiny limits, then compares the
 * returned end with the start and end of the saved file.
 */
import { readFileSync } from "node:fs"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Effect, Layer } from "effect"
import { expect } from "vitest"
import * as Config from "../../config/config.ts"
import * as Truncate from "../truncate.ts"
import * as Output from "./output.ts"

const config = Layer.mock(Config.Service, { get: () => Effect.succeed({}) })
const services = Layer.merge(LayerNode.compile(FSUtil.node), LayerNode.compile(Truncate.node, [[Config.node, config]]))

it.effect("stops saving at a limit, says so, and still gives the end", () =>
  Effect.gen(function* () {
    const output = yield* Output.make({ maxLines: 10, maxBytes: 20 }, 1000)
    for (let line = 100; line < 400; line++) yield* output.add(`${line}\n`)
    const { text, path, incomplete } = yield* output.finish()
    // Six lines are still in memory, 394 to 399, and 20 bytes have room for the last five.
    expect([text, incomplete]).toEqual(["395\n396\n397\n398\n399\n", true])
    const saved = readFileSync(path!, "utf8")
    expect(saved.startsWith("100\n101\n")).toBe(true)
    expect(saved.endsWith("349\n\n\n...output beyond 0.001 MB was not saved...\n")).toBe(true)
  }).pipe(Effect.provide(services)),
)
