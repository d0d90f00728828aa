/*
 * Checks that `modelGroups` sorts models into families regardless of the case of their IDs, keeps
 * the given order within a family, leaves out empty families and shows a dash for an unknown cost.
 */
import { expect, test } from "vitest"
import { accountModel } from "../../../testing/records.ts"
import { modelGroups } from "./model-menu.ts"

test("models stand by family in a fixed order, each with its cost", () => {
  const models = [
    accountModel("local"),
    accountModel("velto-pro", { multiplier: 0.5 }),
    accountModel("GPT-x", { multiplier: 2 }),
    accountModel("velto-lite", { multiplier: 0 }),
  ]
  const groups = modelGroups(models, "", "")
  expect(groups.map(({ label, items }) => [label, ...items.map(({ id, trailing }) => `${id} ${trailing}`)])).toEqual([
    ["OPENAI", "GPT-x 2×"],
    ["VELTO", "velto-pro 0.5×", "velto-lite 0×"],
    ["ДРУГИЕ МОДЕЛИ", "local —"],
  ])
})
