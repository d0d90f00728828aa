// Sorts the chats into their projects, and the projects into the sidebar's two sections.
import { chatKey, type SessionRef, workspaceKey } from "../../../bridge/records/workspace.ts"
import type { ListedChat, ListedProject } from "../../state/app/overview.svelte.ts"

export interface ChatEntry extends ListedChat {
  key: string
  active: boolean
  running: boolean
}

export interface ProjectEntry extends ListedProject {
  key: string
  chats: ChatEntry[]
}

/**
 * Every project gets a group, also one without chats. A chat goes to the project with its
 * workspace key, else to the one that lists its folder as a worktree.
 */
export function groupSidebarEntries(
  projects: readonly ListedProject[],
  chats: readonly ListedChat[],
  runningChats: readonly SessionRef[],
  activeChat: SessionRef | undefined,
) {
  const running = new Set(runningChats.map(chatKey))
  const activeKey = activeChat && chatKey(activeChat)
  const groups = new Map<string, ProjectEntry>()
  // Holds the same group objects as groups, so a chat found by either map lands in one list.
  const byFolder = new Map<string, ProjectEntry>()
  for (const project of projects) {
    const key = workspaceKey(project.workspace)
    const group = { ...project, key, chats: [] }
    groups.set(key, group)
    // When two projects list the same folder, the later one gets its chats.
    for (const directory of project.worktrees ?? []) byFolder.set(workspaceKey({ kind: "local", directory }), group)
  }
  const groupOf = ({ workspace }: SessionRef) => {
    const key = workspaceKey(workspace)
    return groups.get(key) ?? byFolder.get(key)
  }

  // Only the pinned chats whose project is not listed: the others stay with their project.
  const pinnedChats: ChatEntry[] = []
  // Sorting before the grouping leaves each list newest first, as chats are only appended.
  // toSorted spares the caller's array.
  for (const chat of chats.toSorted((left, right) => right.activityAt - left.activityAt)) {
    const key = chatKey(chat)
    const list = groupOf(chat)?.chats ?? (chat.pinned ? pinnedChats : undefined)
    // Without a list the chat is dropped: it is unpinned and its project is not listed.
    list?.push({ ...chat, key, active: key === activeKey, running: running.has(key) })
  }

  const sorted = [...groups.values()].sort((left, right) => left.name.localeCompare(right.name))
  return {
    pinnedProjects: sorted.filter((project) => project.pinned),
    unpinnedProjects: sorted.filter((project) => !project.pinned),
    pinnedChats,
  }
}
