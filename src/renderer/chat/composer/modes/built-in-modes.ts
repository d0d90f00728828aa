/** The ready-made modes that the settings can install, and how the page names and draws any agent. */
import type { LucideIcon } from "@lucide/svelte"
import Bot from "@lucide/svelte/icons/bot"
import Bug from "@lucide/svelte/icons/bug"
import CodeXml from "@lucide/svelte/icons/code-xml"
import FileText from "@lucide/svelte/icons/file-text"
import MessageCircle from "@lucide/svelte/icons/message-circle"
import ScanSearch from "@lucide/svelte/icons/scan-search"
import { modePrompts } from "./prompts.ts"

/**
 * A mode of the library; its `id` is the key for the lookups below and is reserved through
 * `reservedModeIDs`.
 */
export interface BuiltInMode {
  id: string
  title: string
  description: string
  prompt: string
  icon: LucideIcon
}

/**
 * An entry added here is also reserved, titled and drawn by the code below, so its id must differ
 * from those of the server's agents.
 */
export const builtInModes: readonly BuiltInMode[] = [
  {
    id: "conversation",
    title: "Общение",
    description: "Пообщайтесь с Вельто на любые темы",
    prompt: modePrompts.conversation,
    icon: MessageCircle,
  },
  {
    id: "review",
    title: "Ревью",
    description: "Проверяет изменения перед отправкой",
    prompt: modePrompts.review,
    icon: ScanSearch,
  },
  {
    id: "debug",
    title: "Дебаг",
    description: "Находит и исправляет причину проблемы",
    prompt: modePrompts.debug,
    icon: Bug,
  },
  {
    id: "docs",
    title: "Документация",
    description: "Готовит понятную документацию",
    prompt: modePrompts.docs,
    icon: FileText,
  },
]

/**
 * These have no description or prompt: `modeDescription("build")` is empty and
 * `isBuiltInMode("build")` is false, though both agents get a title and an icon.
 */
const serverAgents = [
  { id: "build", title: "Код", icon: CodeXml },
  { id: "plan", title: "План", icon: FileText },
]

/** The library's modes and the agents that every server has. A new mode with such an id would take one's place. */
export const reservedModeIDs: readonly string[] = [
  ...builtInModes.map(({ id }) => id),
  ...["build", "plan", "general", "explore", "compaction", "title", "summary"],
]

const findBuiltIn = (id: string) => builtInModes.find((mode) => mode.id === id)
/**
 * The library is asked first, so a mode with the id "plan" would hide the server agent's title and
 * icon.
 */
const findKnown = (id: string) => findBuiltIn(id) ?? serverAgents.find((agent) => agent.id === id)

export const isBuiltInMode = (id: string) => findBuiltIn(id) !== undefined

/**
 * A known id keeps its own title whatever `displayName` says: "build" is always "Код". For other
 * ids an empty `displayName` falls through to the id, which `??` alone would not do.
 */
export const modeTitle = (id: string, displayName = "") => findKnown(id)?.title ?? (displayName || id)

export const modeDescription = (id: string) => findBuiltIn(id)?.description ?? ""

/**
 * Any agent that isn't known here gets the robot.
 */
export const modeIcon = (id: string): LucideIcon => findKnown(id)?.icon ?? Bot
