// Opening tabs: which tab shows the thing, and whether it is a new one. The tab that shows it becomes active.
import type { ChatInfo } from "../../../bridge/records/chat.ts"
import { sameWorkspace } from "../../../bridge/records/workspace.ts"
import { selectTab, updateTab } from "./edit-tabs.ts"
import {
  type ActionTab,
  activeTabOf,
  type BrowserTab,
  type FilesTab,
  fileTabTitle,
  samePath,
  type TabPlace,
  type TabState,
} from "./tab.ts"

/**
 * Works out the next `TabState` when something is opened. Image, file and chat openers first look
 * for a matching tab to select; the other openers make a tab each time. New tabs go through `add`,
 * which may reuse an active empty tab, or straight to `append`, which leaves it alone. Builders
 * are handed their id because a reused tab keeps its own, so `newID` is called only for a tab that
 * is appended.
 */
type NewID = () => string

export type BrowserOptions = Partial<
  Pick<BrowserTab, "title" | "workspace" | "directory" | "url" | "target" | "launchID" | "autoLaunch">
>

export interface FilesOptions {
  path?: string | undefined
  directory?: string | undefined
  treeVisible?: boolean | undefined
  pinned?: boolean | undefined
  openFolders?: readonly string[] | undefined
}

export interface RouteFileOptions extends Pick<FilesOptions, "treeVisible" | "pinned" | "openFolders"> {
  /** The files tab in which the user chose the file. */
  sourceTabID?: string | undefined
  /** That tab has unsaved edits. */
  sourceDirty?: boolean | undefined
}

export interface TabImage {
  url: string
  mime: string
  filename: string
}

export interface ChatDefaults {
  modelID: string
  reasoningEffort: string
}

const append = (state: TabState, tab: ActionTab): TabState => ({ tabs: [...state.tabs, tab], activeTabID: tab.id })

/** An active empty tab gives its place and its id to the new one. */
function add(state: TabState, newID: NewID, build: (id: string) => ActionTab): TabState {
  // `activeTabID` needs no update after a replacement, because the new tab carries the same id.
  const active = activeTabOf(state)
  if (active?.kind !== "empty") return append(state, build(newID()))
  return { ...state, tabs: state.tabs.with(state.tabs.indexOf(active), build(active.id)) }
}

function filesTab(id: string, place: TabPlace, options: FilesOptions): FilesTab {
  // Without a path the tree is shown, as there is no file to look at. `directory` falls back to
  // that of `place` and is spread after it below, so that an explicit one wins.
  const { path, directory = place.directory, treeVisible = !path, pinned = false, openFolders } = options
  const file = path ? { initialPath: path } : {}
  return {
    id,
    kind: "files",
    title: fileTabTitle(path),
    ...place,
    directory,
    ...file,
    treeVisible,
    pinned,
    openFolders,
  }
}

export const addEmptyTab = (state: TabState, newID: NewID) =>
  append(state, { id: newID(), kind: "empty", title: "Новая вкладка" })

/**
 * The terminal's id derives from the tab's: tab `t1` gets `terminal-t1`, also when it took over an
 * empty tab.
 */
export const addTerminalTab = (state: TabState, place: TabPlace, newID: NewID) =>
  add(state, newID, (id) => ({ id, kind: "terminal", title: "Терминал", ...place, terminalID: `terminal-${id}` }))

export const addFilesTab = (state: TabState, place: TabPlace, options: FilesOptions, newID: NewID) =>
  add(state, newID, (id) => filesTab(id, place, options))

export const addReviewTab = (state: TabState, place: TabPlace, newID: NewID) =>
  add(state, newID, (id) => ({ id, kind: "review", title: "Изменения", ...place }))

export function addBrowserTab(state: TabState, place: TabPlace, options: BrowserOptions, newID: NewID) {
  // `launch` keeps what is left, `launchID` and `autoLaunch`. An empty title gets the default
  // name, whereas workspace and directory fall back only when undefined.
  const { title, workspace = place.workspace, directory = place.directory, url, target, ...launch } = options
  return add(state, newID, (id) => ({
    id,
    kind: "browser",
    title: title || "Браузер",
    workspace,
    directory,
    ...launch,
    ...(url && { url }),
    ...(target && { target }),
  }))
}

export function routeImageTab(state: TabState, { url, mime, filename }: TabImage, newID: NewID) {
  // Only the address identifies an image; a tab found by it keeps its old title and type.
  const shown = state.tabs.find((tab) => tab.kind === "image" && tab.url === url)
  return shown ? selectTab(state, shown.id) : append(state, { id: newID(), kind: "image", title: filename, url, mime })
}

export function routeFileTab(before: TabState, place: TabPlace, path: string, options: RouteFileOptions, newID: NewID) {
  const { sourceTabID = "", sourceDirty, treeVisible, pinned, openFolders } = options
  const isSource = (tab: ActionTab) => tab.kind === "files" && tab.id === sourceTabID
  // Pinned, a tab with unsaved edits is no preview that another file may replace.
  const state = sourceDirty && before.tabs.some(isSource) ? updateTab(before, sourceTabID, { pinned: true }) : before

  // Read from `state`, not `before`, so that a source tab pinned just above counts as pinned here.
  const files = state.tabs.filter((tab) => tab.kind === "files")
  const ofProject = files.filter((tab) => sameWorkspace(tab.workspace, place.workspace))
  // Either slash matches: `src\a.ts` finds the tab of `src/a.ts`. Pinned tabs are searched too, so
  // a file already on show is selected rather than opened twice.
  const shown = ofProject.find((tab) => samePath(tab.initialPath ?? "", path))
  if (shown) return updateTab(selectTab(state, shown.id), shown.id, openFolders ? { openFolders } : {})

  // Sought among the files tabs of all projects, since the user may have chosen a file of another
  // project in it.
  const source = files.find((tab) => isSource(tab) && !tab.pinned)
  const previews = ofProject.filter((tab) => !tab.pinned)
  // The source tab comes first, then a preview that shows a file, then one without a file. A
  // request for a pinned tab replaces none of them and gets a new tab.
  const preview = pinned ? undefined : (source ?? previews.find((tab) => tab.initialPath) ?? previews[0])
  if (!preview) {
    return append(state, filesTab(newID(), place, { path, treeVisible: treeVisible ?? false, pinned, openFolders }))
  }

  // Only the source can belong to another place, so only it is moved to `place`; any other preview
  // keeps its directory. `pinned` is not patched, so the tab remains a preview for the next file.
  return updateTab(selectTab(state, preview.id), preview.id, {
    ...(source && place),
    initialPath: path,
    title: fileTabTitle(path),
    treeVisible: treeVisible ?? preview.treeVisible,
    openFolders: openFolders ?? preview.openFolders,
  })
}

export function openChatTab(
  state: TabState,
  place: TabPlace,
  defaults: ChatDefaults,
  chat: ChatInfo | undefined,
  newID: NewID,
) {
  // Without a `chat` nothing matches, so asking for a new chat makes a new tab each time.
  const shown = state.tabs.find(
    (tab) =>
      chat && tab.kind === "chat" && tab.sessionID === chat.sessionID && sameWorkspace(tab.workspace, chat.workspace),
  )
  if (shown) return selectTab(state, shown.id)
  // An empty title or directory falls back like a missing one, while the model and its variant
  // fall back to `defaults` only when null or undefined.
  return add(state, newID, (id) => ({
    id,
    kind: "chat",
    title: chat?.title || "Новый чат",
    workspace: chat?.workspace ?? place.workspace,
    directory: chat?.directory || place.directory,
    modelID: chat?.model?.id ?? defaults.modelID,
    reasoningEffort: chat?.model?.variant ?? defaults.reasoningEffort,
    ...(chat && { sessionID: chat.id }),
    ...(chat?.agentID && { agentID: chat.agentID }),
  }))
}
