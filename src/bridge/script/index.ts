/**
 * The page's first script. It opens the socket to the host, publishes `veltoDesktop` and `veltoShell`, and makes a
 * browser's window behave like the app's own.
 */

import { BRIDGE_NAME, createBridge } from "../api.ts"
import { createEmitter } from "../emitter.ts"
import { isDevToolsShortcut } from "../keys.ts"
import type { VeltoShell } from "../shell-messages.ts"
import type { ShellInfo } from "../shell-wire.ts"
import { askPath, download, showDisconnected } from "./dialogs.ts"
import { installTextEditingContextMenu } from "./edit-menu.ts"
import { clearPartition } from "./frame.ts"
import { cancelBrowserShortcuts, cancelWheelZoom, catchPaletteShortcut, catchShortcut } from "./key-guard.ts"
import { guardNavigation } from "./navigation-guard.ts"
import { showNotification } from "./notifications.ts"
import { connect, type Host, keepTicket } from "./socket.ts"
import { createViews } from "./views.ts"

const publish = (name: string, value: object) => Object.defineProperty(window, name, { value, enumerable: true })

/** The app's content policy demands a policy for markup and workers. This one sanitises nothing. */
function allowMarkup() {
  const asIs = (text: string) => text
  Reflect.get(window, "trustedTypes")?.createPolicy("default", { createHTML: asIs, createScriptURL: asIs })
}

function start() {
  const pushes = createEmitter<Record<string, unknown[]>>()
  const welcomed = Promise.withResolvers<ShellInfo>()
  const views = createViews(() => host)
  const openWindow = window.open.bind(window)
  let info: ShellInfo | undefined

  const host: Host = connect(
    {
      welcome(first, ticket) {
        keepTicket(ticket)
        info = first
        welcomed.resolve(first)
        // A tab stays the browser's: its keys and its menu are the user's to keep.
        if (first.mode === "tab") return
        cancelBrowserShortcuts()
        cancelWheelZoom()
        installTextEditingContextMenu()
        if (first.developerTools) catchShortcut(isDevToolsShortcut, () => host.notify("devToolsShortcut"))
      },
      push: pushes.emit,
      hasFocus: () => document.hasFocus(),
      notify: (id, options) => showNotification(options, (clicked) => host.notify("notificationEnded", id, clicked)),
      openTab: (url) => void openWindow(url, "_blank", "noopener,noreferrer"),
      askPath,
      download,
      clearPartition,
      viewReported: views.viewReported,
      fileSiteAdded: views.fileSiteAdded,
    },
    () => {
      // A window of our own ends with the host.
      if (!info || info.mode === "tab") showDisconnected()
    },
  )

  const shell: VeltoShell = {
    info: () => welcomed.promise,
    // A missing picture is all that a lost connection means to the caller.
    fetchPicture: (url) => host.call("fetchPicture", url).catch(() => undefined),
    acknowledgeTerminalOutput: (id, characters) => host.notify("acknowledgeTerminalOutput", id, characters),
    createView(container, options) {
      if (location.protocol !== "isolated-app:") throw new Error("Встроенный браузер недоступен в этом режиме")
      return views.create(container, options)
    },
  }

  try {
    allowMarkup()
    publish("veltoShell", shell)
    publish(
      BRIDGE_NAME,
      createBridge({ request: (channel, args) => host.call("request", channel, args), listen: pushes.on }),
    )
    catchPaletteShortcut(() => host.notify("paletteShortcut"))
    guardNavigation((url) => host.notify("openUrl", url))
  } catch (error) {
    host.notify("scriptFailed")
    throw error
  }
}

if (window === window.top && !(BRIDGE_NAME in window)) start()
