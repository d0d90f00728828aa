/*
 * Builds the flags from stubbed environment variables and compares the result. Each row of the
 * table names only the flags it is about, since `toMatchObject` ignores the others. The remaining
 * tests cover a value that cannot be parsed and flags that are handed in directly.
 */
import { Effect } from "effect"
import { afterEach, expect, it, vi } from "vitest"
import * as RuntimeFlags from "./runtime-flags.ts"

afterEach(() => vi.unstubAllEnvs())

/**
 * Provides the layer on each call, so that the service is built after the test has stubbed its
 * variables.
 */
const read = () => Effect.runPromise(Effect.provide(Effect.service(RuntimeFlags.Service), RuntimeFlags.layer))

it.each<[environment: Record<string, string>, flags: Partial<RuntimeFlags.Service["Service"]>]>([
  [{}, { client: "cli", pure: false, enableExa: false, experimentalWorkspaces: false, outputTokenMax: undefined }],
  [
    { EXPERIMENTAL: "1" },
    { experimentalWorkspaces: true, enableExa: true, enableParallel: false, experimentalLspTy: false },
  ],
  [
    { EXPERIMENTAL: "1", EXPERIMENTAL_WORKSPACES: "0" },
    { experimentalWorkspaces: false, experimentalLspTool: true },
  ],
  [{ DISABLE_CLAUDE_CODE_SKILLS: "true" }, { disableClaudeCodeSkills: true, disableClaudeCodePrompt: false }],
  [
    { EXPERIMENTAL_OUTPUT_TOKEN_MAX: "8000", CLIENT: "desktop" },
    { outputTokenMax: 8000, client: "desktop" },
  ],
  [{ EXPERIMENTAL_OUTPUT_TOKEN_MAX: "1.5" }, { outputTokenMax: undefined }],
  [{ EXPERIMENTAL_OUTPUT_TOKEN_MAX: "0" }, { outputTokenMax: undefined }],
  [{ EXPERIMENTAL_OUTPUT_TOKEN_MAX: "many" }, { outputTokenMax: undefined }],
])("%o", async (environment, flags) => {
  // The table leaves out the common prefix: "CLIENT" stands for ZODEZIDEZ_CLIENT.
  for (const [name, value] of Object.entries(environment)) vi.stubEnv(`ZODEZIDEZ_${name}`, value)
  expect(await read()).toMatchObject(flags)
})

it("is not built from a malformed switch", async () => {
  // The default of false stands in for an absent variable only, so this text makes the build fail.
  vi.stubEnv("ZODEZIDEZ_PURE", "maybe")
  await expect(read()).rejects.toThrow("ZODEZIDEZ_PURE")
})

it("takes given values in place of the environment", async () => {
  const given = { ...(await read()), pure: true }
  const layer = RuntimeFlags.Service.configLayer(given)
  expect(await Effect.runPromise(Effect.provide(Effect.service(RuntimeFlags.Service), layer))).toBe(given)
})
