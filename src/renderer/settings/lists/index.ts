/** What the sections that manage a list share: modes, MCP servers, rules and skills. */
export { default as DisclosureToggle } from "./disclosure-toggle.svelte"
export { default as EmptyList } from "./empty-list.svelte"
export { default as EntryList } from "./entry-list.svelte"
export { default as EntryRow } from "./entry-row.svelte"
export { default as GuardedScopeToggle } from "./guarded-scope-toggle.svelte"
export { default as Reveal } from "./reveal.svelte"
export { default as SectionTabs } from "./section-tabs.svelte"
export { default as Toolbar } from "./toolbar.svelte"
