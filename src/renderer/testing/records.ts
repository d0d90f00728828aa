// Small builders of the records that cross the bridge: a test names only the fields that matter to it.
import type { AccountModel } from "../../bridge/records/account.ts"
import type * as Chat from "../../bridge/records/chat.ts"
import type { LocalWorkspace } from "../../bridge/records/workspace.ts"
import type { PresentedMessage, PresentedToolBlock } from "../chat-state/presented-message.ts"

export const localWorkspace = (directory: string): LocalWorkspace => ({ kind: "local", directory })

/** The project that everything belongs to unless a test says otherwise. */
export const workspace = localWorkspace("/home/anna/shop")

/**
 * The name shown is the id unless `fields` gives another.
 */
export const accountModel = (id: string, fields: Partial<AccountModel> = {}): AccountModel => ({
  id,
  providerID: "velto",
  name: id,
  ...fields,
})

/**
 * The name is the last part of the path: "/home/anna/shop" gives "shop", and a path ending in a
 * slash gives an empty name. `fields` changes only what it names, so a `directory` in it leaves
 * the name and workspace as derived from the argument.
 */
export const chatProject = (directory: string, fields: Partial<Chat.ChatProject> = {}): Chat.ChatProject => ({
  name: directory.split("/").at(-1) ?? "",
  workspace: localWorkspace(directory),
  directory,
  ...fields,
})

/**
 * `fields.directory` also decides the project name and the workspace: "/home/anna/blog" gives
 * project "blog" and a local workspace there. It does not work the other way round: a `workspace`
 * alone leaves the project and directory at their defaults.
 */
export function chatInfo(sessionID: string, fields: Partial<Chat.ChatInfo> = {}): Chat.ChatInfo {
  const project = chatProject(fields.directory ?? workspace.directory)
  return {
    id: sessionID,
    sessionID,
    title: `Чат ${sessionID}`,
    time: "",
    activityAt: 0,
    project: project.name,
    workspace: project.workspace,
    directory: project.directory,
    ...fields,
  }
}

export const textBlock = (id: string, text: string): Chat.TextBlock => ({ id, type: "text", text })

/**
 * The time stays empty until the reasoning has ended.
 */
export const reasoningBlock = (id: string, text: string, running = false): Chat.ReasoningBlock => ({
  id,
  type: "reasoning",
  text,
  running,
  time: running ? "" : "2s",
})

/**
 * Starts as running; a settled compaction needs its `status` in `fields`.
 */
export const compactionBlock = (id: string, fields: Partial<Chat.CompactionBlock> = {}): Chat.CompactionBlock => ({
  id,
  type: "compaction",
  auto: true,
  overflow: false,
  status: "running",
  summary: "",
  ...fields,
})

/** A completed call; `input` and `metadata` are JSON texts. */
export const toolBlock = (id: string, name: string, fields: Partial<PresentedToolBlock> = {}): PresentedToolBlock => ({
  id,
  type: "tool",
  name,
  title: name,
  status: "completed",
  input: "",
  output: "",
  metadata: "",
  time: "1s",
  ...fields,
})

/**
 * A `subtask` in `fields` replaces the whole object, and `sessionID` is then unused.
 */
export const taskBlock = (id: string, sessionID: string, fields: Partial<PresentedToolBlock> = {}) =>
  toolBlock(id, "task", { subtask: { sessionID, background: false }, ...fields })

/** A text, which becomes one text block, or the blocks themselves. */
type Content = string | Chat.ChatBlock[]
/**
 * Blocks can come only from `content`, but a `text` given here overrides the derived one.
 */
type MessageFields = Partial<Omit<PresentedMessage, "blocks">>

/**
 * The message text is derived from its text blocks alone, joined by line breaks: text "A", a tool
 * call and text "B" give "A\nB". A string for message "m1" becomes the block "m1-text", even when
 * it is empty, whereas an empty array gives no blocks.
 */
function message(id: string, role: Chat.ChatRole, content: Content, fields: MessageFields) {
  const blocks = typeof content === "string" ? [textBlock(`${id}-text`, content)] : content
  const text = blocks.flatMap((block) => (block.type === "text" ? block.text : [])).join("\n")
  return { id, role, text, blocks, ...fields } as PresentedMessage & Chat.ChatMessage
}

export const userMessage = (id: string, content: Content, fields: MessageFields = {}) =>
  message(id, "user", content, fields)

/** Completed, unless `fields` has `completed: undefined`. */
export const assistantMessage = (id: string, content: Content, fields: MessageFields = {}) =>
  message(id, "assistant", content, { completed: true, ...fields })

/**
 * The default question is used only when `questions` is left out; an empty array stays empty. The
 * in-page host resolves questions and permissions by id across both lists, so an id must not be
 * used in both.
 */
export const questionRequest = (id: string, sessionID: string, questions?: Chat.Question[]): Chat.QuestionRequest => ({
  id,
  sessionID,
  questions: questions ?? [{ question: "Продолжить?", header: "План", options: [{ label: "Да", description: "" }] }],
})

export const permissionRequest = (
  id: string,
  sessionID: string,
  fields: Partial<Chat.PermissionRequest> = {},
): Chat.PermissionRequest => ({
  id,
  sessionID,
  permission: "bash",
  patterns: ["npm test"],
  metadata: {},
  always: ["npm *"],
  ...fields,
})
