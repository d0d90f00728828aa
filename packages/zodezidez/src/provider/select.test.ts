/*
 * Checks which model is picked as the small one. `choose` builds a provider from pairs of family
 * and date and returns the id of the pick, or undefined; one table varies the provider, the other
 * the Bedrock region.
 */
import { describe, expect, it } from "vitest"
import { model } from "../testing/provider.ts"
import type { Info } from "./record.ts"
import { smallModel } from "./select.ts"

const choose = (
  id: string,
  models: Readonly<Record<string, readonly [family: string, date: string]>>,
  region?: string,
) =>
  smallModel({
    id,
    options: { region },
    models: Object.fromEntries(
      Object.entries(models).map(([name, [family, release_date]]) => [name, model(name, { family, release_date })]),
    ),
  } as unknown as Info)?.id

describe("the small model", () => {
  // The older haiku stands first, so "new" can win by its date but not by its place. On openrouter
  // the family decides before any date, and gpt-nano ranks above claude-haiku.
  const haikus = {
    old: ["claude-haiku", "2024-10-22"],
    new: ["claude-haiku", "2025-10-01"],
    nano: ["gpt-nano", ""],
  } as const
  it.each([
    ["anthropic", { old: haikus.old, new: haikus.new }, "new"],
    ["openrouter", haikus, "nano"],
    ["zodezidez", { old: haikus.old }, undefined],
    ["azure", haikus, undefined],
  ] as const)("of %s among %j is %s", (id, models, expected) => {
    expect(choose(id, models)).toBe(expected)
  })

  // No known prefix matches "ap", so the id without a prefix is taken. A model for "eu." alone is
  // no use in a "us" region.
  it.each([
    ["eu-west-1", ["eu.x", "global.x"], "global.x"],
    ["eu-west-1", ["x", "eu.x", "us.x"], "eu.x"],
    ["ap-northeast-1", ["x", "eu.x"], "x"],
    ["us-east-1", ["eu.x"], undefined],
  ])("of Bedrock in %s among %j is %s", (region, ids, expected) => {
    const models = Object.fromEntries(ids.map((id) => [id, ["claude-haiku", ""] as const]))
    expect(choose("amazon-bedrock", models, region)).toBe(expected)
  })
})
