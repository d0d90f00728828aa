/** The rows of the model menu: models by family, each with its cost and its reasoning efforts. */
import type { AccountModel } from "../../../../bridge/records/account.ts"
import type { MenuGroup, MenuItem } from "../../../kit/menu/entries.ts"

/**
 * The order here is the order in the menu and also the order of matching. The empty prefix fits
 * any ID, so the last entry must stay last or it would take models from the families after it.
 */
const FAMILIES = [
  { id: "claude", label: "CLAUDE", prefix: "claude-" },
  { id: "openai", label: "OPENAI", prefix: "gpt-" },
  { id: "gemini", label: "GEMINI", prefix: "gemini-" },
  { id: "velto", label: "VELTO", prefix: "velto-" },
  { id: "other", label: "ДРУГИЕ МОДЕЛИ", prefix: "" },
]

/**
 * Lower-casing puts "GPT-x" under "gpt-". The result is the very object from `FAMILIES`, which
 * lets `modelGroups` compare by identity.
 */
const familyOf = (model: AccountModel) => FAMILIES.find(({ prefix }) => model.id.toLowerCase().startsWith(prefix))

export const effortLabel = (effort: string) => effort.charAt(0).toUpperCase() + effort.slice(1)

export function modelGroups(models: readonly AccountModel[], modelID: string, effort: string): MenuGroup[] {
  // A cost of 0 is a number and shows as "0×"; a missing one shows as a dash. A model without
  // reasoning efforts gets an empty list of options.
  const row = ({ id, name, badge, multiplier, supportsReasoningEffort = [] }: AccountModel): MenuItem => ({
    id,
    label: name,
    badge,
    trailing: Number.isFinite(multiplier) ? `${multiplier}×` : "—",
    selected: id === modelID,
    options: supportsReasoningEffort.map((id) => ({ id, label: effortLabel(id), selected: id === effort })),
  })
  return FAMILIES.map((family) => ({
    id: family.id,
    label: family.label,
    trailingLabel: "СТОИМОСТЬ",
    items: models.filter((model) => familyOf(model) === family).map(row),
  })).filter(({ items }) => items.length > 0)
}
