/** What the sections of the settings are made of, beside the kit. */
export { Banner as SettingsErrorBanner, SkeletonList as SettingsListSkeleton } from "../../kit/index.ts"
export { default as BrandMark } from "./brand-mark.svelte"
export { default as ScopeToggle } from "./scope-toggle.svelte"
export { default as SettingsFormCard } from "./settings-form-card.svelte"
export { default as SettingsGroup } from "./settings-group.svelte"
export { default as SettingsNote } from "./settings-note.svelte"
export { default as SettingsRow } from "./settings-row.svelte"
export { default as SettingsSection } from "./settings-section.svelte"
