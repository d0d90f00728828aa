// The one place where the app controller's stores are made and handed to each other, started and ended.
import type { RunEvent } from "../../../bridge/records/run-event.ts"
import type { SessionRef } from "../../../bridge/records/workspace.ts"
import { ChatPresentation } from "../../chat-state/chat-presentation.ts"
import { ChatSessionController } from "../../chat-state/chat-session-controller.ts"
import { questionDrafts } from "../../chat-state/question-drafts.svelte.ts"
import { forgetQueues } from "../../chat-state/run/prompt-queue.svelte.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../desktop-api.ts"
import { type ErrorReporter, errorMessage } from "../errors.ts"
import { runEventFanout } from "../run-event-fanout.ts"
import { resubscribeAllWorkspaces } from "../workspace-events.ts"
import { AgentsStore } from "./agents-store.svelte.ts"
import { GitState } from "./git-state.svelte.ts"
import { ModelsStore } from "./models-store.svelte.ts"
import { Navigation } from "./navigation.ts"
import { Overview } from "./overview.svelte.ts"
import { HeldStreams } from "./running/held-streams.ts"
import { RunningChats } from "./running/running-chats.svelte.ts"
import { Selection } from "./selection.svelte.ts"
import { ServerConnection } from "./server-connection.svelte.ts"

/**
 * Makes the stores in field order, so that each can be handed those above it, and reaches the ones
 * further down through closures that run later. Control enters with start, which begins listening,
 * enters the default folder and then connects. Loaded overviews, a new server and changes in the
 * running chats come back through the callbacks, and several of these end in #syncStreams, which
 * works out afresh whose event streams to hold. The #destroyed flag is shared by all of this: it
 * silences reports, cuts the start-up short and empties the set of streams.
 */
export interface AppControllerOptions {
  /** The account's balance may have changed. */
  onProfileRefreshRequested?(): void
}

export class AppParts {
  readonly options: AppControllerOptions
  #destroyed = false
  /**
   * True from the beginning of the start-up until its first connection attempt has ended. Events
   * that arrive meanwhile then cause no overview load of their own through refreshUnlessStarting.
   */
  #starting = false
  #startUp: Promise<void> | undefined
  #stopListening: (() => void) | undefined

  readonly #alive = () => !this.#destroyed
  readonly report: ErrorReporter = (error) => {
    if (!this.#destroyed) toasts.error(errorMessage(error))
  }
  /**
   * Looks up the session and the selection at the time of the call. Both fields are initialised
   * further down, so nothing may call this while the stores are still being made.
   */
  readonly isOpen = (chat: SessionRef): boolean =>
    chat.sessionID === this.session.sessionID && this.selection.isCurrent(chat.workspace)

  readonly presentation = new ChatPresentation()
  readonly models = new ModelsStore(this.report)
  readonly #streams = new HeldStreams(this.report)

  /**
   * The type is written out here and on the other stores whose callbacks refer to each other,
   * because TypeScript would otherwise have to infer them in a circle.
   */
  readonly overview: Overview = new Overview({
    alive: this.#alive,
    report: this.report,
    onLoaded: () => {
      // The selection goes first, since the SSH check and the stream sync below both read it.
      this.selection.followOverview()
      // An SSH project has a directory, and so a stream, only once it is listed.
      if (this.selection.workspace.kind === "ssh") this.#syncStreams()
      void this.running.load()
    },
    onFailed: () => this.connection.scheduleReconnect(),
  })

  readonly selection: Selection = new Selection(this.overview)
  readonly agents = new AgentsStore(() => this.selection.workspace)

  readonly connection: ServerConnection = new ServerConnection({
    alive: this.#alive,
    loadOverview: () => this.overview.refresh(),
    onNewServer: () => {
      // The last one's questions ended with it, and nobody says so.
      const local = this.overview.chats.filter(({ workspace }) => workspace.kind === "local")
      questionDrafts.forget((question) => local.some(({ sessionID }) => sessionID === question.sessionID))
      resubscribeAllWorkspaces()
      // Also the streams that could not be had while the server was away.
      this.#syncStreams()
      this.refreshUnlessStarting()
    },
  })

  readonly running: RunningChats = new RunningChats({
    overview: this.overview,
    presentation: this.presentation,
    isOpen: this.isOpen,
    onChanged: () => this.#syncStreams(),
  })

  readonly session: ChatSessionController = new ChatSessionController({
    presentation: this.presentation,
    directory: () => this.selection.directory,
    workspace: () => this.selection.workspace,
    // Puts together a new object at each call, so the caller gets the model and the agent picked
    // at that moment.
    model: () => {
      const { modelID, providerID, reasoningEffort } = this.models
      return { modelID, providerID, reasoningEffort, agentID: this.agents.agentID }
    },
    onSessionChanged: (sessionID) => this.navigation.followSession(sessionID),
    onChatsChanged: () => this.overview.refresh(),
    onError: this.report,
    onRunStatusChange: (change) => this.running.update(change),
    onDeleted: () => this.navigation.newChat(),
  })

  readonly navigation: Navigation = new Navigation({
    selection: this.selection,
    overview: this.overview,
    session: this.session,
    models: this.models,
    agents: this.agents,
    running: this.running,
    syncStreams: () => this.#syncStreams(),
  })

  readonly git = new GitState({
    selection: this.selection,
    overview: this.overview,
    navigation: this.navigation,
    isBusy: (workspace) => this.session.running || this.running.hasWorkspace(workspace),
  })

  constructor(options: AppControllerOptions) {
    // Field initialisers run before this body, so a store cannot read options in its own
    // constructor.
    this.options = options
  }

  /** Only the first call starts anything. */
  async start(onEvent: (event: RunEvent) => void) {
    if (this.#destroyed) return
    // A later call waits for the same start-up, and its onEvent is not used.
    this.#startUp ??= this.#runStartUp(onEvent)
    await this.#startUp
  }

  /** The start-up loads the overview itself. */
  refreshUnlessStarting() {
    if (!this.#starting) void this.overview.refresh()
  }

  destroy() {
    // Set before the rest: with it, #syncStreams asks for an empty list, and failures caused by
    // the shutdown are not shown.
    this.#destroyed = true
    this.#stopListening?.()
    for (const part of [this.connection, this.models, this.session, this.running]) part.destroy()
    this.#syncStreams()
    this.presentation.clear()
    // Queues and question drafts live in modules outside this object, so they would outlast it if
    // they were not emptied here.
    forgetQueues()
    questionDrafts.forget(() => true)
  }

  async #runStartUp(onEvent: (event: RunEvent) => void) {
    this.#starting = true
    this.connection.active = true
    // In this order: the open chat handles each event first.
    this.session.start()
    this.#stopListening = runEventFanout(onEvent)

    // A failure is reported and leaves the directory undefined. The start-up then goes on with an
    // empty one.
    const directory = await desktopApi.getDefaultDirectory().catch(this.report)
    // The app may have been destroyed during the wait, and then nothing below may start.
    if (this.#destroyed) return
    void this.models.refresh()
    this.navigation.enter({ kind: "local", directory: directory ?? "" })
    // Has to follow enter, because the draft scope it sets contains the key of the selected
    // workspace.
    this.navigation.followSession("")
    await this.connection.connect().catch(this.report)
    this.#starting = false
  }

  /** The current project's events are followed, and those of every project in which a chat runs. */
  #syncStreams() {
    const { workspace, directory } = this.selection
    // A project can occur more than once: two chats running in the open project give three entries
    // for it.
    const wanted = [...this.running.list.map((chat) => chat.workspace), ...(directory ? [workspace] : [])]
    this.#streams.holdOnly(this.#destroyed ? [] : wanted)
  }
}
