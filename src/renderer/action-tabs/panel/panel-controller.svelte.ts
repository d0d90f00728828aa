// One panel's tabs with the rules that need more than the tabs: the selected project, the other chats on screen,
// and unsaved edits.
import type { ChatInfo } from "../../../bridge/records/chat.ts"
import { isUsableWorkspace, sameWorkspace, type WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import type { ActionTabsPanelProps } from "../../chat/screen/panel-props.ts"
import { type Loss, lossOf } from "../../kit/modal/loss.ts"
import { projectForWorkspace, projectNameFromDirectory } from "../../state/app/projects.ts"
import { createActionTabs } from "../tabs/action-tabs.svelte.ts"
import type { BrowserOptions } from "../tabs/open-tabs.ts"
import { type FilesTab, fileTabTitle, type ReviewTab, type TabPlace } from "../tabs/tab.ts"

/**
 * Close tabs through this class and not through its store: only the methods here ask about unsaved
 * edits and remember that the user emptied the panel.
 */
export class PanelController {
  /** A closing that waits for the user's word, as it would drop unsaved edits. */
  pendingClose = $state.raw<{ loss: Loss; files: string[]; proceed(): void }>()
  readonly #inputs: () => ActionTabsPanelProps
  /**
   * A plain set is enough, as it is read only at the moment of closing and nothing is drawn from
   * it.
   */
  readonly #dirtyTabIDs = new Set<string>()
  #closedByUser = false

  /**
   * Field initialisers run before the constructor's body, when the inputs are not set yet. The
   * callbacks therefore read them at the time of the call.
   */
  readonly store = createActionTabs({
    requestWidePanel: () => this.inputs.requestWidePanel?.(),
    onLastTabClosed: () => this.inputs.onLastTabClosed?.(),
  })

  constructor(inputs: () => ActionTabsPanelProps) {
    this.#inputs = inputs
  }

  get inputs() {
    return this.#inputs()
  }

  /** Where new tabs work; none without a project. */
  get place(): TabPlace | undefined {
    const { selectedWorkspace: workspace, selectedDirectory: directory = "" } = this.inputs
    return workspace && isUsableWorkspace(workspace) ? { workspace, directory } : undefined
  }

  /** A shown panel has a tab, unless the user has just closed the last one. */
  ensureFirstTab() {
    // Hiding the panel forgets the user's closing. After the last tab is closed the panel stays
    // empty while it is open, but opening it again brings a first tab.
    if (!this.inputs.open) this.#closedByUser = false
    if (!this.inputs.open || this.store.tabs.length > 0 || this.#closedByUser) return
    const { place } = this
    // A terminal needs a folder to work in, so without a usable project an empty tab comes even
    // when a terminal was wanted.
    if (place && this.inputs.initialTab === "terminal") this.store.addTerminal(place.workspace, place.directory)
    else this.store.addEmpty()
  }

  openChat = (chat?: ChatInfo) => {
    const { requestChat, modelID = "", reasoningEffort = "" } = this.inputs
    // The owner may take a saved chat over by answering true, and then no tab opens here. A new
    // chat is not offered to it.
    if (chat && requestChat?.(chat)) return
    const { place } = this
    if (place) this.store.openChat(place.workspace, place.directory, { modelID, reasoningEffort }, chat)
  }

  /** In the project's first browser tab, or in a new one. */
  showInBrowser({ workspace, directory }: TabPlace, page: BrowserOptions) {
    const patch = { workspace, directory, title: projectNameFromDirectory(directory), ...page }
    const tab = this.store.tabs.find((tab) => tab.kind === "browser" && sameWorkspace(tab.workspace, workspace))
    if (!tab) return this.store.addBrowser(workspace, directory, patch)
    // The old page's icon is dropped with its address, or it would stand beside the new page until
    // another arrived.
    this.store.update(tab.id, { ...patch, faviconUrl: undefined })
    this.store.select(tab.id)
  }

  selectProject(tab: FilesTab | ReviewTab, workspace: WorkspaceTarget) {
    const project = projectForWorkspace(this.inputs.projects ?? [], workspace)
    if (!project || sameWorkspace(tab.workspace, workspace)) return
    // The open path belongs to the former project, so a files tab lets go of it. For a review tab
    // this is false, and spreading false adds nothing.
    const noFile = tab.kind === "files" && { initialPath: undefined, title: fileTabTitle(), pinned: false }
    this.store.update(tab.id, { workspace, directory: project.directory, ...noFile })
  }

  selectGitWorktree(tabID: string, { workspace, directory }: TabPlace) {
    this.store.update(tabID, { workspace, directory })
    this.inputs.selectGitWorktree?.(workspace)
  }

  setDirty(tabID: string, dirty: boolean) {
    if (dirty) this.#dirtyTabIDs.add(tabID)
    else this.#dirtyTabIDs.delete(tabID)
  }

  close = (id: string) => this.#askToClose((other) => other === id, this.store.close.bind(null, id))
  closeOthers = (id: string) => this.#askToClose((other) => other !== id, this.store.closeOthers.bind(null, id))
  closeAll = () => this.#askToClose(() => true, this.store.closeAll)

  /**
   * Nothing is closed while the question stands: the closing waits in proceed, and dropping
   * pendingClose without calling it keeps the tabs.
   */
  #askToClose(closes: (id: string) => boolean, close: () => void) {
    const proceed = () => {
      this.pendingClose = undefined
      close()
      // Read after the closing, so it is set only when no tab is left. A workspace closed directly
      // through the store does not touch it.
      this.#closedByUser = this.store.tabs.length === 0
    }
    // Marks are matched against the open tabs, so one left behind by a tab that has gone raises no
    // question.
    const dirty = this.store.tabs.filter(({ id }) => closes(id) && this.#dirtyTabIDs.has(id))
    if (dirty.length === 0) return proceed()
    // An edited tab without a path adds no name, so this list can be shorter than that of the
    // edited tabs.
    const files = dirty.flatMap((tab) => (tab.kind === "files" && tab.initialPath) || [])
    this.pendingClose = { loss: lossOf(dirty.map(({ kind }) => kind === "chat")), files, proceed }
  }
}
