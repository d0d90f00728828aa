// One editor of the engine, kept in step with the text and the document that its owner names.
import type { editor } from "monaco-editor/editor"
import { untrack } from "svelte"
import { whenChanged } from "../../state/when-changed.svelte.ts"
import { createDocument } from "./engine/documents.ts"
import { commonEditorOptions, followHost, withEditorEngine } from "./engine/editor-host.svelte.ts"
import type { EditorEngine } from "./engine/load-engine.ts"

interface EditedText {
  content: string
  key: string
  path: string
  editorLanguage: string
  readOnly: boolean
}

interface Owner {
  write(text: string): void
  save(): void
}

const OPTIONS: editor.IStandaloneEditorConstructionOptions = {
  bracketPairColorization: { enabled: true },
  cursorBlinking: "smooth",
  cursorSmoothCaretAnimation: "on",
  detectIndentation: true,
  // The engine would write whatever is dropped, also a file of the tree, and an escaped text with "$0" at its end.
  dropIntoEditor: { enabled: false },
  // Suggestions may reach beyond a low panel.
  fixedOverflowWidgets: true,
  model: null,
  padding: { top: 12, bottom: 12 },
  parameterHints: { enabled: true },
  quickSuggestions: { other: true, comments: true, strings: true },
  renderLineHighlight: "all",
  roundedSelection: false,
  // None is selected before the user walks to it: Enter would take it in place of the new line.
  suggest: { selectionMode: "never" },
  suggestOnTriggerCharacters: true,
  tabSize: 2,
}

export class TextEditor {
  readonly #text: () => EditedText
  readonly #owner: Owner
  #view: editor.IStandaloneCodeEditor | undefined
  #key: string | undefined
  /** The owner's text as the editor last saw or wrote it. */
  #known = ""
  /** The owner's last own text and what the engine made of it: it unifies mixed line ends, which is no edit. */
  #given = { text: "", unified: "" }
  #isOwnChange = false

  constructor(text: () => EditedText, owner: Owner) {
    this.#text = text
    this.#owner = owner
  }

  readonly attach = withEditorEngine((engine, host) => {
    const view = engine.editor.create(host, { ...commonEditorOptions(), ...OPTIONS })
    this.#view = view
    followHost(engine, view, host)
    view.onDidChangeModelContent(() => this.#writeBack())
    // Not `addCommand`: that gives the key to the editor made last, whichever has the focus.
    const saveKey = view.addAction({
      id: "save",
      label: "Сохранить",
      keybindings: [engine.KeyMod.CtrlCmd | engine.KeyCode.KeyS],
      run: () => this.save(),
    })

    $effect(() => {
      const { key, content } = this.#text()
      if (key !== this.#key) untrack(() => this.#open(engine, view))
      else if (content !== this.#known) this.#replace(view, content)
    })
    whenChanged(
      () => this.#text().editorLanguage,
      (language) => engine.editor.setModelLanguage(view.getModel()!, language),
    )
    whenChanged(
      () => this.#text().readOnly,
      (readOnly) => view.updateOptions({ readOnly }),
    )

    return () => {
      const model = view.getModel()
      saveKey.dispose()
      view.dispose()
      model?.dispose()
      this.#view = this.#key = undefined
    }
  })

  /** What is typed from here on can be taken back without what was saved. */
  save = () => {
    this.#view?.pushUndoStop()
    this.#owner.save()
  }

  run(command: "undo" | "redo") {
    this.#view?.focus()
    this.#view?.trigger("toolbar", command, null)
  }

  /** A new model starts at the top, with the cursor at its first character. */
  #open(engine: EditorEngine, view: editor.ICodeEditor) {
    const { key, content, editorLanguage, path } = this.#text()
    const previous = view.getModel()
    view.setModel(createDocument(engine, content, editorLanguage, path))
    previous?.dispose()
    this.#key = key
    this.#remember(content)
  }

  #replace(view: editor.ICodeEditor, content: string) {
    const cursorAndScroll = view.saveViewState()
    this.#isOwnChange = true
    view.setValue(content)
    this.#isOwnChange = false
    view.restoreViewState(cursorAndScroll)
    this.#remember(content)
  }

  #remember(text: string) {
    this.#known = text
    this.#given = { text, unified: this.#read() }
  }

  #writeBack() {
    if (this.#isOwnChange) return
    const text = this.#read()
    this.#known = text === this.#given.unified ? this.#given.text : text
    this.#owner.write(this.#known)
  }

  /** With the byte order mark, which the engine drops unless asked. */
  #read() {
    return this.#view?.getModel()?.getValue(undefined, true) ?? ""
  }
}
