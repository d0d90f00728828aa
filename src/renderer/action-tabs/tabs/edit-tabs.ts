// Selecting, changing, moving and closing tabs. Each transition answers the very same state when nothing changes.
import { sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { ActionTab, TabPatch, TabState } from "./tab.ts"

/**
 * Each function here takes a `TabState` and answers the next one, without mutating the one it was
 * given. Selecting, patching and moving find their tab by id and answer the given state for an
 * unknown one. The closing functions differ only in their predicate: `closeWhere` does the removal
 * for them and chooses which tab is active afterwards.
 */
export const noTabs: TabState = { tabs: [], activeTabID: "" }

const findTab = (state: TabState, id: string) => state.tabs.find((tab) => tab.id === id)

export const selectTab = (state: TabState, id: string): TabState =>
  id !== state.activeTabID && findTab(state, id) ? { ...state, activeTabID: id } : state

export function updateTab(state: TabState, id: string, patch: TabPatch): TabState {
  const tab = findTab(state, id)
  // Values are compared by identity, so an equal but newly built `openFolders` list counts as a
  // change, while an empty patch does not.
  if (!tab || Object.entries(patch).every(([field, value]) => Reflect.get(tab, field) === value)) return state
  return { ...state, tabs: state.tabs.with(state.tabs.indexOf(tab), { ...tab, ...patch } as ActionTab) }
}

export function moveTab(state: TabState, id: string, index: number): TabState {
  const tab = findTab(state, id)
  if (!tab || index < 0 || index >= state.tabs.length) return state
  // `index` is the place in the finished list, since the tab is taken out first: moving `a` in
  // `[a, b, c]` to 2 gives `[b, c, a]`.
  return { ...state, tabs: state.tabs.filter((other) => other !== tab).toSpliced(index, 0, tab) }
}

export const closeTab = (state: TabState, id: string) => closeWhere(state, (tab) => tab.id === id)

export const keepOnlyTab = (state: TabState, id: string) =>
  findTab(state, id) ? closeWhere(state, (tab) => tab.id !== id) : state

export const closeAllTabs = (state: TabState) => closeWhere(state, () => true)

export const closeWorkspaceTabs = (state: TabState, workspace: WorkspaceTarget) =>
  closeWhere(state, (tab) => "workspace" in tab && sameWorkspace(tab.workspace, workspace))

/** A closed active tab hands over to the nearest survivor on its left, or else to the first one. */
function closeWhere(state: TabState, closes: (tab: ActionTab) => boolean): TabState {
  const tabs = state.tabs.filter((tab) => !closes(tab))
  if (tabs.length === state.tabs.length) return state
  const activeIndex = state.tabs.findIndex((tab) => tab.id === state.activeTabID)
  // The slice ends with the active tab itself, so an active tab that survives is found first and
  // stays active. With `b` active in `[a, b, c]`, closing `b` activates `a`; closing both `a` and
  // `b` activates `c`.
  const active = state.tabs.slice(0, activeIndex + 1).findLast((tab) => !closes(tab)) ?? tabs[0]
  return { tabs, activeTabID: active?.id ?? "" }
}
