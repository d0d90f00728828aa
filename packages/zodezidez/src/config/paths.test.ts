import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs"
import { homedir, tmpdir } from "node:os"
import { join } from "node:path"
import { it } from "@effect/vitest"
import * as LayerNode from "@zodezidez/core/effect/layer-node"
import * as FSUtil from "@zodezidez/core/fs-util"
import { Path } from "@zodezidez/core/global"
import { Effect } from "effect"
import { expect, onTestFinished } from "vitest"
import * as Paths from "./paths.ts"

const root = mkdtempSync(join(tmpdir(), "paths-"))
const inner = join(root, "a", "b")
const home = join(homedir(), ".zodezidez")
for (const path of [join(inner, ".zodezidez"), join(root, ".zodezidez"), home]) mkdirSync(path, { recursive: true })
const files = [join(root, "zodezidez.json"), join(inner, "zodezidez.json"), join(inner, "zodezidez.jsonc")]
for (const path of files) writeFileSync(path, "")

it.effect("finds project files from the outside in, and directories the other way", () =>
  Effect.gen(function* () {
    expect(yield* Paths.files("zodezidez", inner, root)).toEqual(files)
    const project = [join(inner, ".zodezidez"), join(root, ".zodezidez")]
    expect(yield* Paths.directories(inner, root)).toEqual([Path.config, ...project, home])
    expect(yield* Paths.directories(inner, inner)).toEqual([Path.config, project[0], home])
  }).pipe(Effect.provide(LayerNode.compile(FSUtil.node))),
)

it.effect("follows the environment", () =>
  Effect.gen(function* () {
    onTestFinished(() => {
      delete process.env.ZODEZIDEZ_DISABLE_PROJECT_CONFIG
      delete process.env.RODEZARUR_OZIRUZ_IDI
    })
    process.env.ZODEZIDEZ_DISABLE_PROJECT_CONFIG = "TRUE"
    process.env.RODEZARUR_OZIRUZ_IDI = "/extra"
    expect(yield* Paths.directories(inner, root)).toEqual([Path.config, home, "/extra"])
    process.env.RODEZARUR_OZIRUZ_IDI = Path.config
    expect(yield* Paths.directories(inner, root)).toEqual([Path.config, home])
  }).pipe(Effect.provide(LayerNode.compile(FSUtil.node))),
)
