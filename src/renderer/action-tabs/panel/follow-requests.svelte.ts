// What the chat screen asks of a panel through its inputs, and what the panel reports back. The rules run in the order
// in which they stand here. Call it while the panel starts.
import { chatKey, type SessionRef, sessionRefsEqual } from "../../../bridge/records/workspace.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import type { PanelController } from "./panel-controller.svelte.ts"

export function followRequests(panel: PanelController, revealActiveTab: () => void) {
  const { store } = panel
  const chats = $derived(
    store.tabs.flatMap((tab) =>
      tab.kind === "chat" && tab.sessionID ? [{ id: tab.id, workspace: tab.workspace, sessionID: tab.sessionID }] : [],
    ),
  )

  function focusChat(session: SessionRef) {
    const chat = chats.find((chat) => sessionRefsEqual(chat, session))
    if (!chat) return
    store.select(chat.id)
    revealActiveTab()
  }

  function launchBrowser(launchID: string) {
    const { browserUrl: url = "", browserTarget: target } = panel.inputs
    if (panel.place) panel.showInBrowser(panel.place, { url, target, launchID, autoLaunch: true })
  }

  whenChanged(
    () => `${panel.inputs.open} ${store.tabs.length}`,
    () => panel.ensureFirstTab(),
  )
  onceEach(
    () => panel.inputs.openImageRequest,
    ({ nonce }) => nonce,
    store.routeImage,
  )
  whenChanged(
    () => JSON.stringify(chats.map(chatKey)),
    () => panel.inputs.onChatTabsChanged?.(chats.map(({ workspace, sessionID }) => ({ workspace, sessionID }))),
  )
  onceEach(
    () => panel.inputs.focusChatRequest,
    ({ nonce }) => nonce,
    ({ session }) => focusChat(session),
  )
  onceEach(
    () => panel.inputs.removedGitWorktree,
    ({ revision }) => revision,
    ({ workspace }) => store.closeWorkspace(workspace),
  )
  onceEach(
    () => panel.inputs.browserLaunchID,
    (launchID) => launchID,
    launchBrowser,
  )
  onceEach(
    () => panel.inputs.openFileRequest,
    ({ nonce }) => nonce,
    ({ workspace, directory, path }) => store.routeFile(workspace, directory, path),
  )
}

/** A request stays among the inputs after it was served; only its mark tells a new one. */
function onceEach<Request>(
  read: () => Request | undefined,
  markOf: (request: Request) => number | string,
  serve: (request: Request) => void,
) {
  let served: number | string = 0
  whenChanged(read, (request) => {
    if (!request || markOf(request) === served) return
    served = markOf(request)
    serve(request)
  })
}
