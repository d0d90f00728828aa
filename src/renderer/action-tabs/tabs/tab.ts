// The records of a panel's tabs. They live in memory only.
import { lastSegment } from "../../../bridge/last-segment.ts"
import type { BrowserTarget } from "../../../bridge/records/chat.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"

interface Tab<Kind extends string> {
  id: string
  kind: Kind
  title: string
}

export interface TabPlace {
  workspace: WorkspaceTarget
  /** The project's folder, or that of one of its worktrees. */
  directory: string
}

export type EmptyTab = Tab<"empty">

export interface TerminalTab extends Tab<"terminal">, TabPlace {
  terminalID: string
}

export interface FilesTab extends Tab<"files">, TabPlace {
  /** The file on show. */
  initialPath?: string | undefined
  treeVisible: boolean
  /** Those of the tree in which the user chose the file. */
  openFolders?: readonly string[] | undefined
  /** An unpinned tab is a preview, which the next opened file replaces. */
  pinned: boolean
}

export type ReviewTab = Tab<"review"> & TabPlace

export interface ImageTab extends Tab<"image"> {
  url: string
  mime: string
}

export interface BrowserTab extends Tab<"browser">, TabPlace {
  url?: string | undefined
  target?: BrowserTarget | undefined
  /** The launch that last configured the tab. */
  launchID?: string | undefined
  /** Load the target as soon as the tab is shown. */
  autoLaunch?: boolean | undefined
  faviconUrl?: string | undefined
  loading?: boolean | undefined
}

export interface ChatTab extends Tab<"chat">, TabPlace {
  modelID: string
  reasoningEffort: string
  sessionID?: string | undefined
  agentID?: string | undefined
}

export type ActionTab = EmptyTab | TerminalTab | FilesTab | ReviewTab | ImageTab | BrowserTab | ChatTab

type Fields<Of> = Of extends ActionTab ? Partial<Omit<Of, "id" | "kind">> : never

/** Some fields of one kind of tab; a field given as `undefined` is cleared. */
export type TabPatch = Fields<ActionTab>

export interface TabState {
  tabs: readonly ActionTab[]
  /** Empty only when there are no tabs. */
  activeTabID: string
}

export const activeTabOf = ({ tabs, activeTabID }: TabState): ActionTab | undefined =>
  tabs.find((tab) => tab.id === activeTabID) ?? tabs[0]

export const fileTabTitle = (path = "") => lastSegment(path) ?? "Файлы"

export const samePath = (left: string, right: string) => left.replaceAll("\\", "/") === right.replaceAll("\\", "/")
