// Draws one of the host's terminals in an element. The shell outlives the drawing: the tabs store stops it.
import "@xterm/xterm/css/xterm.css"
import { FitAddon } from "@xterm/addon-fit"
import { Terminal } from "@xterm/xterm"
import { isTerminalCopyShortcut } from "../../../bridge/keys.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { Frame } from "../../chat-state/frame.ts"
import { copyText } from "../../kit/index.ts"
import { desktopApi, desktopShell } from "../../state/desktop-api.ts"
import { errorMessage } from "../../state/errors.ts"
import { projectOnDisk } from "../../state/project/project-on-disk.ts"
import { TERMINAL_OPTIONS, terminalTheme } from "./terminal-options.ts"

/** Answers the way to take the widget down. */
export function connectTerminal(container: HTMLElement, id: string, workspace: WorkspaceTarget) {
  const root = document.documentElement
  const theme = () => terminalTheme(root.classList.contains("dark"))
  const widget = new Terminal({ ...TERMINAL_OPTIONS, theme: theme() })
  const fitter = new FitAddon()
  widget.loadAddon(fitter)
  widget.attachCustomKeyEventHandler((event) => {
    if (event.type !== "keydown" || !isTerminalCopyShortcut(event)) return true
    event.preventDefault()
    if (widget.hasSelection()) void copyText(widget.getSelection())
    return false
  })
  widget.open(container)
  widget.focus()

  const looks = projectOnDisk(workspace).terminals
  const stopListening = desktopApi.onTerminalEvent((event) => {
    if (event.id !== id) return
    looks.printed(id, event.type === "terminal-output" ? event.data : "")
    if (event.type === "terminal-exit") {
      return widget.writeln(`\r\n[${event.failure ?? `процесс завершился с кодом ${event.code}`}]`)
    }
    // The host holds the shell back until the widget has taken what was sent.
    widget.write(event.data, () => desktopShell()?.acknowledgeTerminalOutput(id, event.data.length))
  })

  const report = (error: unknown) => widget.writeln(errorMessage(error))
  const started = desktopApi.startTerminal(id, workspace).catch(report)
  /** The host would drop keys and sizes that come before the shell runs. */
  const send = (request: () => Promise<unknown>) => void started.then(request).catch(report)
  widget.onData((data) => {
    if (data.includes("\r")) looks.quicken()
    send(() => desktopApi.writeTerminal(id, data))
  })

  const fitting = new Frame(() => {
    // Fitted without a size, the grid would shrink to a few cells and the shell would rewrap its lines to them.
    if (container.clientWidth === 0 || container.clientHeight === 0) return
    fitter.fit()
    send(() => desktopApi.resizeTerminal(id, widget.cols, widget.rows))
  })
  const sizes = new ResizeObserver(() => fitting.request())
  sizes.observe(container)
  const themes = new MutationObserver(() => (widget.options.theme = theme()))
  themes.observe(root, { attributeFilter: ["class"] })

  return () => {
    stopListening()
    sizes.disconnect()
    themes.disconnect()
    fitting.cancel()
    widget.dispose()
  }
}
