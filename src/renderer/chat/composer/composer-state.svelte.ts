/**
 * What the composer's input holds and what may be done with it. The input shows the draft, the answer to a question or,
 * during dictation, the frozen draft; files and transcripts always go to the draft, whatever shows when they arrive.
 */
import { tick } from "svelte"
import type { PromptAttachment, StagedDocument } from "../../../bridge/records/chat.ts"
import { FileIntake } from "./attachments/file-intake.ts"
import type { ComposerProps } from "./props.ts"
import { type Skill, SkillSuggestions } from "./skills/skill-suggestions.svelte.ts"
import { joinTranscript, VoiceRecorder } from "./voice/voice-recorder.svelte.ts"

export const hasDraft = ({ prompt, attachments, stagedDocuments }: ComposerProps) =>
  Boolean(prompt?.trim() || attachments?.length || stagedDocuments?.length)

export class ComposerState {
  input = $state<HTMLTextAreaElement>()
  readonly files: FileIntake
  readonly voice: VoiceRecorder
  readonly suggestions: SkillSuggestions
  readonly #props: ComposerProps

  constructor(props: ComposerProps, skills: () => readonly Skill[]) {
    this.#props = props
    this.files = new FileIntake(() => props)
    this.voice = new VoiceRecorder({
      // Joined to the draft as it is now: a prompt that failed to send may have come back into it meanwhile.
      onTranscript: (_prefix, text) => this.#write(joinTranscript(props.prompt ?? "", text)),
    })
    this.suggestions = new SkillSuggestions({
      skills,
      prompt: () => (this.takesDraft ? this.text : ""),
      setPrompt: (prompt) => this.#write(prompt),
    })
  }

  /** The question form, while a question is active. */
  get answer() {
    const { questionAnswer } = this.#props
    return questionAnswer?.activeQuestion ? questionAnswer : undefined
  }
  get sendingAnswer() {
    return this.answer?.busy(this.answer.activeRequestID) ?? false
  }
  get takesDraft() {
    return !this.answer && !this.voice.active
  }
  get text() {
    return this.voice.active ? this.voice.promptPrefix : (this.#typed?.custom ?? this.#props.prompt ?? "")
  }
  get placeholder() {
    if (!this.#typed) return this.#props.placeholder ?? "Попросите внести изменения"
    return this.#optionsOnly ? "Выберите вариант выше" : "Введите свой ответ"
  }
  get readOnly() {
    return this.voice.active || this.#optionsOnly
  }
  get hasContent() {
    return hasDraft(this.#props)
  }
  get canSubmit() {
    if (this.voice.active) return false
    return this.answer ? this.answer.canSubmit && !this.sendingAnswer : this.hasContent && Boolean(this.#props.modelID)
  }
  /** The form that takes what is typed. While its answers are being sent, the user writes on in the draft. */
  get #typed() {
    return this.sendingAnswer ? undefined : this.answer
  }
  get #optionsOnly() {
    return this.#typed?.activeQuestion?.custom === false
  }

  focus = () => this.input?.focus()

  type(text: string) {
    this.suggestions.noteTyping()
    if (this.#typed) this.#typed.setCustom(text)
    else this.#props.setPrompt?.(text)
  }

  // The buttons behind these operations are replaced or disabled by them, so the focus goes to the input first.

  submit = () => {
    if (!this.canSubmit) return
    this.focus()
    if (this.answer) void this.answer.submit()
    else this.#props.submit?.()
  }

  steer = () => {
    if (this.answer || !this.canSubmit) return
    this.focus()
    this.#props.steer?.()
  }

  stopRun = () => {
    this.focus()
    this.#props.stopRun?.()
  }

  removeAttachment = (removed: PromptAttachment) => {
    this.#focusAfterPointer()
    this.#props.setAttachments?.((this.#props.attachments ?? []).filter((other) => other !== removed))
  }

  removeDocument = (removed: StagedDocument) => {
    this.#focusAfterPointer()
    this.#props.setStagedDocuments?.((this.#props.stagedDocuments ?? []).filter((other) => other !== removed))
  }

  removeFileContext = (path: string) => {
    this.#focusAfterPointer()
    this.#props.removeFileContext?.(path)
  }

  cancelDictation = () => {
    this.focus()
    this.voice.cancel()
  }

  dictate = async () => {
    void this.voice.start(this.text)
    await tick()
    this.input?.form?.querySelector<HTMLElement>("[data-voice-stop]")?.focus()
  }

  handleKey = (event: KeyboardEvent) => {
    if (event.isComposing || this.voice.active) return
    if (this.suggestions.handleKey(event.key)) event.preventDefault()
    else if (event.key === "Enter" && !event.shiftKey) {
      event.preventDefault()
      // A held key was meant for the menu or the button that gave the focus to the input.
      if (!event.repeat) this.submit()
    }
  }

  handlePaste = (event: ClipboardEvent) => {
    const files = [...(event.clipboardData?.files ?? [])]
    if (files.length === 0 || !this.takesDraft) return
    event.preventDefault()
    void this.files.add(files)
  }

  /** After a key the focus comes with the next letter: Enter may be meant for the next file, and would send. */
  #focusAfterPointer() {
    if (!this.input?.form?.querySelector("button:focus-visible")) this.focus()
  }

  #write(prompt: string) {
    this.#props.setPrompt?.(prompt)
    queueMicrotask(this.focus)
  }
}
