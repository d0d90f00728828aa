// A conversation in a tab, independent of the main one. Its session, title and choices live in the tab's record: they
// come in as inputs, and every change goes out as a patch. Create it while the view starts; it ends with the view.
import { onMount } from "svelte"
import type { AccountModel } from "../../../bridge/records/account.ts"
import { type WorkspaceTarget, workspaceKey } from "../../../bridge/records/workspace.ts"
import type { ModelChoices } from "../../chat/transcript/model-choices.ts"
import { ChatSessionController } from "../../chat-state/chat-session-controller.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { AgentsStore } from "../../state/app/agents-store.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import { subscribeWorkspaceEvents } from "../../state/workspace-events.ts"
import type { ChatTab, TabPlace } from "../tabs/tab.ts"

export interface SideChatInputs extends TabPlace, Pick<ChatTab, "title" | "modelID" | "reasoningEffort" | "agentID"> {
  /** Empty until the first prompt. */
  sessionID: string
  models: AccountModel[]
  modelsLoading: boolean
  modelsError: string
  update: (patch: Partial<Omit<ChatTab, "id" | "kind">>) => void
  closeTab: () => void
  onChatsChanged: () => unknown
}

const NEW_CHAT_TITLE = "Новый чат"
const TITLE_LENGTH = 80

/**
 * Spreading splits the text by code points, so the cut at 80 cannot halve a surrogate pair. Runs
 * of white space become one space, and a blank prompt gets the title of a new chat.
 */
const titleFromPrompt = (prompt: string) =>
  [...prompt.replace(/\s+/g, " ").trim()].slice(0, TITLE_LENGTH).join("") || NEW_CHAT_TITLE

const reportAs = (fallback: string) => (error: unknown) => void toasts.error(errorMessage(error, fallback))

export function createSideChat(inputs: () => SideChatInputs) {
  // Derived, so each name gives the present input wherever it is read, also inside callbacks that
  // run much later.
  const { workspace, directory, sessionID, title, agentID, update, onChatsChanged } = $derived(inputs())
  const { models, modelsLoading, modelsError, modelID, reasoningEffort } = $derived(inputs())
  const model = $derived(models.find(({ id }) => id === modelID))
  const agents = new AgentsStore(() => workspace)
  const onError = reportAs("Не удалось обработать чат")

  // While the list is loaded again, the chat can still be sent to the model that it had.
  let lastListed: AccountModel | undefined
  // While the list loads, a missing model leaves the remembered one in place. Once loading has
  // ended without it, the memory is cleared too.
  $effect(() => {
    if (model || !modelsLoading) lastListed = model
  })
  // The remembered model counts only while its id is still the chosen one; otherwise the provider
  // is empty, not that of another model.
  const providerID = () => (model ?? (lastListed?.id === modelID ? lastListed : undefined))?.providerID ?? ""

  // The controller gets functions and not values, so it reads the directory, workspace and model
  // of the moment. A new session id goes out to the tab's record and comes back as an input.
  const chat: ChatSessionController = new ChatSessionController({
    directory: () => directory,
    workspace: () => workspace,
    model: () => ({ modelID, providerID: providerID(), reasoningEffort, agentID: agents.agentID }),
    onSessionChanged: (sessionID) => update({ sessionID }),
    // Renaming runs beside the chat: its failure is only reported and does not hold up the
    // conversation.
    onSessionCreated: (created) => void rename(created).catch(reportAs("Не удалось переименовать чат")),
    onChatsChanged: () => onChatsChanged(),
    onError,
    onDeleted() {
      // With no prompts held, the tab has nothing to keep and closes. Otherwise it stays, and the
      // default title lets rename name the next session from its first prompt.
      if (!chat.holdsPrompts) return inputs().closeTab()
      chat.reset()
      update({ title: NEW_CHAT_TITLE })
    },
  })

  async function rename(created: { sessionID: string; title: string }) {
    // Only an empty or default title is replaced, so a chat that already has a name keeps it.
    if (title && title !== NEW_CHAT_TITLE) return
    // Taken before the wait, as the inputs may have changed by the time the host answers.
    const refreshLists = onChatsChanged
    const firstTitle = titleFromPrompt(created.title)
    // The tab shows the name at once, and keeps it even if the host then fails to rename the chat.
    update({ title: firstTitle })
    await desktopApi.renameChat({ workspace, sessionID: created.sessionID }, firstTitle)
    await refreshLists()
  }

  onMount(() => {
    chat.start()
    // The session is opened only once, at mounting. Ids that come later are reported by this same
    // controller and need no opening.
    if (sessionID) chat.open({ workspace, sessionID, directory }).catch(onError)
    return () => chat.destroy()
  })
  whenChanged(
    () => agentID,
    (id) => agents.useSessionAgent(id),
  )
  // Compared by key, so another object for the same workspace does not count as a change of
  // stream.
  whenChanged(
    () => workspaceKey(workspace),
    () => holdEventStream(workspace),
  )

  const choices: ModelChoices = $derived({
    models,
    modelsLoading,
    modelsError,
    modelID,
    reasoningEffort,
    agents: agents.agents,
    agentID: agents.agentID,
    agentsLoading: agents.loading,
    agentsError: agents.error,
    // The effort is set together with the model, as the former one may not exist there. An id that
    // is not in the list changes nothing.
    selectModel(id) {
      const chosen = models.find((listed) => listed.id === id)
      if (chosen) update({ modelID: id, reasoningEffort: chosen.reasoningEffort ?? "" })
    },
    selectReasoningEffort(effort) {
      // An effort that the present model does not list is ignored, as is any while the model is
      // unknown.
      if (model?.supportsReasoningEffort?.includes(effort)) update({ reasoningEffort: effort })
    },
    selectAgent(id) {
      agents.select(id)
      // The record gets what the store holds after the choice, not the id that was asked for.
      update({ agentID: agents.agentID })
    },
  })

  return {
    chat,
    // A getter, because a plain property would keep the choices of the moment at which the side
    // chat was created.
    get choices() {
      return choices
    },
  }
}

/** Answers the way to let go, which may be called before the host has answered. */
function holdEventStream(workspace: WorkspaceTarget) {
  // Lowered on release, so that a connection failing afterwards raises no toast for a workspace
  // already left.
  let wanted = true
  const subscribed = subscribeWorkspaceEvents(workspace).catch((error) => {
    if (wanted) reportAs("Не удалось подключить поток событий")(error)
  })
  return () => {
    wanted = false
    // Waits for the subscription, so a release asked for early still happens. A failed one
    // resolves to nothing, and there is nothing to call.
    void subscribed.then((release) => release?.())
  }
}
