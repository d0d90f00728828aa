// The engine's diff view, kept in step with a patch and with the width of its element.
import type { editor } from "monaco-editor/editor"
import { normalizeCodeLanguage } from "../../render/code/languages.ts"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import { createDocument, editorLanguageFor } from "../editor/engine/documents.ts"
import { commonEditorOptions, followHost, withEditorEngine } from "../editor/engine/editor-host.svelte.ts"
import type { EditorEngine } from "../editor/engine/load-engine.ts"
import { codeThemeName } from "../editor/engine/themes.ts"
import { patchToDiffModels, withGitLines } from "./diff-models.ts"

export interface FilePatch {
  patch: string
  path: string
}

const SIDE_BY_SIDE_WIDTH = 760
const LINES_COLOURED_AHEAD = 500

/** The engine forgets these names at every change of options that does not repeat them. */
const SIDE_NAMES = { originalAriaLabel: "Версия до изменения", modifiedAriaLabel: "Версия после изменения" }

const OPTIONS: editor.IStandaloneDiffEditorConstructionOptions = {
  ...SIDE_NAMES,
  enableSplitViewResizing: true,
  // Hunks follow one another, so a fold or a sticky heading would join lines that lie far apart in the file.
  folding: false,
  stickyScroll: { enabled: false },
  glyphMargin: false,
  // Otherwise a change of indentation is not marked.
  ignoreTrimWhitespace: false,
  lineDecorationsWidth: 20,
  originalEditable: false,
  padding: { top: 8, bottom: 8 },
  readOnly: true,
  renderGutterMenu: false,
  renderIndicators: true,
  renderLineHighlightOnlyWhenFocus: true,
  renderMarginRevertIcon: false,
  renderOverviewRuler: true,
  renderSideBySide: true,
  // Otherwise the engine goes to one column at a width of its own.
  useInlineViewWhenSpaceIsLimited: false,
}

export const diffView = (read: () => FilePatch) =>
  withEditorEngine((engine, host) => {
    const view = engine.editor.createDiffEditor(host, { ...commonEditorOptions(), ...OPTIONS })

    let sideBySide = true
    const onWidth = (width: number) => {
      const fits = width >= SIDE_BY_SIDE_WIDTH
      if (fits !== sideBySide) view.updateOptions({ ...SIDE_NAMES, renderSideBySide: fits })
      sideBySide = fits
    }
    followHost(engine, view, host, { onWidth, keptOptions: SIDE_NAMES })

    // Derived one by one, so that a reload which brings the same patch keeps the place in it.
    const patch = $derived(read().patch)
    const path = $derived(read().path)
    // Removed lines that are drawn in one column would keep the colours of the former theme.
    const theme = $derived(codeThemeName())
    let release: (() => void) | undefined
    whenChanged(
      () => ({ patch, path, theme }),
      (change) => {
        const releasePrevious = release
        release = showPatch(engine, view, change)
        releasePrevious?.()
      },
    )

    return () => {
      view.dispose()
      release?.()
    }
  })

/** Answers the function that releases the models, once the view has let go of them. */
function showPatch(engine: EditorEngine, view: editor.IDiffEditor, { patch, path }: FilePatch) {
  const texts = patchToDiffModels(patch)
  const language = editorLanguageFor(normalizeCodeLanguage(path.split(/[\\/.]/).at(-1)))
  const original = createDocument(engine, withGitLines(texts.original), language, `${path}.original`)
  const modified = createDocument(engine, withGitLines(texts.modified), language, `${path}.modified`)
  void colourAhead(engine, original)
  const comparison = view.createViewModel({ original, modified })

  view.getOriginalEditor().updateOptions(gutter(texts.originalLineNumbers))
  view.getModifiedEditor().updateOptions(gutter(texts.modifiedLineNumbers))
  view.setModel(comparison)
  // The engine has no document without a line, and would mark the one of an empty side as changed.
  view.getContainerDomNode().toggleAttribute("data-no-original", texts.originalLineNumbers.length === 0)
  view.getContainerDomNode().toggleAttribute("data-no-modified", texts.modifiedLineNumbers.length === 0)

  // The comparison goes first: one that is still being computed would throw without its models.
  return () => {
    for (const part of [comparison, original, modified]) part.dispose()
  }
}

/** In one column the engine draws the removed lines once, with the colours that it has by then: often none. */
async function colourAhead(engine: EditorEngine, model: editor.ITextModel) {
  // This waits for the language's grammar.
  await engine.editor.colorize("", model.getLanguageId(), {})
  if (model.isDisposed()) return
  // The engine's types leave this out.
  const { tokenization } = model as { tokenization?: { forceTokenization(line: number): void } }
  tokenization?.forceTokenization(Math.min(model.getLineCount(), LINES_COLOURED_AHEAD))
}

const gutter = (numbers: readonly string[]): editor.IEditorOptions => ({
  lineNumbers: (line) => numbers[line - 1] ?? "",
  lineNumbersMinChars: Math.max(2, numbers.at(-1)?.length ?? 0) + 1,
})
