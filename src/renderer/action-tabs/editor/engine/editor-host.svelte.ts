// What the code editor and the diff view share: waiting for the engine, the common options, and following their
// element's size and the user's appearance.

import type { editor } from "monaco-editor/editor"
import type { Attachment } from "svelte/attachments"
import { toasts } from "../../../kit/index.ts"
import { appearanceStore } from "../../../render/appearance/appearance-store.svelte.ts"
import { fontStack } from "../../../render/appearance/preferences.ts"
import { type EditorEngine, loadEditorEngine } from "./load-engine.ts"
import { applyCodeThemes, codeThemeName } from "./themes.ts"

/** What `--viruz-azed-ozev` holds. Taken from the store, as the property may be written only after our effect ran. */
const codeFont = () => fontStack(appearanceStore.codeFont, true)

export const commonEditorOptions = () => ({
  automaticLayout: false,
  fontFamily: codeFont(),
  fontLigatures: true,
  fontSize: 13,
  hideCursorInOverviewRuler: true,
  lineHeight: 20,
  lineNumbersMinChars: 4,
  minimap: { enabled: false },
  overviewRulerBorder: false,
  scrollBeyondLastLine: false,
  scrollbar: { horizontalScrollbarSize: 10, verticalScrollbarSize: 10 },
  smoothScrolling: true,
  theme: codeThemeName(),
  // Otherwise Russian letters that look like Latin ones are framed as suspicious.
  unicodeHighlight: { allowedLocales: { ru: true as const } },
  wordWrap: "off" as const,
})

/** Runs `setUp` once the engine is there, unless the element has gone. It may make effects and answer a clean-up. */
export function withEditorEngine(
  setUp: (engine: EditorEngine, host: HTMLElement) => () => void,
): Attachment<HTMLElement> {
  return (host) => {
    let isRemoved = false
    let tearDown: (() => void) | undefined
    loadEditorEngine().then(
      (engine) => {
        if (!isRemoved) tearDown = $effect.root(() => setUp(engine, host))
      },
      (error) => {
        console.error("The editor's engine could not be loaded", error)
        if (!isRemoved) toasts.error("Не удалось загрузить редактор")
      },
    )
    return () => {
      isRemoved = true
      tearDown?.()
    }
  }
}

/** For use inside `setUp`. `onWidth` hears of each new width before the layout; `keptOptions` go with every update. */
export function followHost(
  engine: EditorEngine,
  view: editor.IEditor,
  host: HTMLElement,
  { onWidth, keptOptions }: { onWidth?: (width: number) => void; keptOptions?: object } = {},
) {
  $effect(() => {
    applyCodeThemes(engine)
    view.updateOptions({ ...keptOptions, fontFamily: codeFont() })
  })

  $effect(() => {
    // An observer also reports the size that it finds, which gives the first layout.
    const sizes = new ResizeObserver(([entry]) => {
      if (!entry) return
      const { width, height } = entry.contentRect
      onWidth?.(width)
      view.layout({ width, height })
    })
    sizes.observe(host)
    return () => sizes.disconnect()
  })
}
