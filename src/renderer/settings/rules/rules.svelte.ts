// The rules of one scope. An edited text lives in the list itself until it is saved or the list is loaded again.
import { SvelteSet } from "svelte/reactivity"
import type { ProjectRule, ScopeRequest } from "../../../bridge/records/agent-settings.ts"
import type { Scope } from "../../../bridge/records/common.ts"
import type { WorkspaceTarget } from "../../../bridge/records/workspace.ts"
import { toasts } from "../../kit/toast/toasts.svelte.ts"
import { desktopApi } from "../../state/desktop-api.ts"
import { uniqueBy } from "../lists/unique-by.ts"
import { SectionRequest } from "../requests/section-request.svelte.ts"

const LOAD_FAILED = "Не удалось загрузить правила"

/**
 * The key by which a list from the host is freed of duplicates; `source` also identifies a rule in
 * every other step here.
 */
const bySource = ({ source }: ProjectRule) => source

/**
 * Each change goes through a `SectionRequest` and touches the list only when its answer is
 * accepted. Create it while the component starts, because those requests register `onDestroy`.
 */
export class Rules {
  scope = $state<Scope>("global")
  /**
   * Raw state: a change shows only when the array is replaced, which is why every step below
   * builds a new one.
   */
  list = $state.raw<ProjectRule[]>([])
  formOpen = $state(false)
  draft = $state({ title: "", content: "" })
  /** The source of the rule whose editor is open. */
  editorOf = $state<string>()
  /** The source that is spelled out under its row. */
  shownSource = $state<string>()
  /** The source of the rule that is being saved or removed. */
  busySource = $state<string>()
  awaitingRemoval = $state.raw<ProjectRule>()

  readonly #editedSources = new SvelteSet<string>()
  /**
   * Counts the fields that hold more than white space, from 0 to 2. A title "a" with a blank text
   * gives 1: the draft is dirty but not yet complete.
   */
  readonly #filledFields = $derived(Object.values(this.draft).filter((text) => text.trim() !== "").length)
  readonly busy = $derived(this.busySource !== undefined)
  readonly draftComplete = $derived(this.#filledFields === 2)
  /** Closing the form keeps its texts, so they count also then. */
  readonly dirty = $derived(this.#editedSources.size > 0 || this.#filledFields > 0)

  readonly loading = new SectionRequest()
  /**
   * This request and the two below are tied to `loading`: a load that starts while they run drops
   * their outcome, so an answer for the previous scope cannot enter the new list.
   */
  readonly adding = new SectionRequest({ within: this.loading })
  readonly #ruleChange = new SectionRequest({ within: this.loading })
  readonly #rereading = new SectionRequest({ within: this.loading })
  readonly #workspace: WorkspaceTarget | undefined

  constructor(workspace: WorkspaceTarget | undefined) {
    this.#workspace = workspace
    void this.load()
  }

  load = async () => {
    const target = this.#target()
    if (!target) return
    // Only a successful load replaces the list and thereby ends all edits, so the marks and the
    // open editor go in the same step. After a failure they stay.
    await this.loading.run(
      () => desktopApi.listProjectRules(target),
      LOAD_FAILED,
      (rules) => {
        this.list = uniqueBy(rules, bySource)
        this.editorOf = undefined
        this.shownSource = undefined
        this.#editedSources.clear()
      },
    )
  }

  changeScope = (scope: Scope) => {
    if (this.dirty) {
      this.#editedSources.clear()
      this.#dropDraft()
    }
    // The scope must be set before the load, since `#target` reads it when the load starts.
    this.scope = scope
    void this.load()
  }

  edit(rule: ProjectRule, content: string) {
    this.#replace({ ...rule, content })
    this.#editedSources.add(rule.source)
  }

  async save({ source, content, revision }: ProjectRule) {
    const target = this.#target()
    // A rule without its text is never sent, as that would overwrite a file nobody has seen.
    // `busy` covers saves and removals alike, so just one of them runs at a time.
    if (!target || content === undefined || this.busy) return
    this.busySource = source
    await this.#ruleChange.run(
      () => desktopApi.saveProjectRule({ ...target, source, revision, content }),
      "Не удалось сохранить правило",
      (saved) => {
        // The answer replaces the whole row, `revision` included, so the next save sends the
        // revision that came with it.
        this.#replace(saved)
        this.#editedSources.delete(source)
        toasts.success("Правило сохранено")
      },
    )
    // `run` never rejects, so this line is reached after a failure as well and the rules do not
    // stay locked.
    this.busySource = undefined
  }

  add = async () => {
    const target = this.#target()
    if (!target || !this.draftComplete || this.adding.running) return
    const texts = { title: this.draft.title.trim(), content: this.draft.content.trim() }
    const isAdded = await this.adding.run(
      () => desktopApi.saveProjectRule({ ...target, ...texts }),
      "Не удалось добавить правило",
      (added) => {
        // The list may have named this file before it existed.
        this.list = [...this.list.filter(({ source }) => source !== added.source), added]
        this.#dropDraft()
        toasts.success("Правило добавлено")
      },
    )
    // The scope is the one captured before the request. When the outcome was dropped or failed,
    // `isAdded` is false and nothing is read again.
    if (isAdded) await this.#reread(target)
  }

  async remove({ source }: ProjectRule) {
    const target = this.#target()
    if (!target || this.busy) return
    this.busySource = source
    const isRemoved = await this.#ruleChange.run(
      () => desktopApi.deleteProjectRule({ ...target, source }),
      "Не удалось удалить правило",
      () => {
        this.list = this.list.filter((rule) => rule.source !== source)
        this.#editedSources.delete(source)
        // Cleared on success alone, so a failed removal leaves the rule waiting for an answer.
        this.awaitingRemoval = undefined
        toasts.success("Правило отключено")
      },
    )
    this.busySource = undefined
    if (isRemoved) await this.#reread(target)
  }

  /** By now the server also goes by what was changed in the files by hand. Edited texts stay. */
  async #reread(target: ScopeRequest) {
    await this.#rereading.run(
      () => desktopApi.listProjectRules(target),
      LOAD_FAILED,
      (rules) => {
        // Edited rows are collected when the answer arrives, not when it is asked for, so typing
        // done in between is kept. For a source in both lists the edited row wins over the host's.
        const edited = this.list.filter(({ source }) => this.#editedSources.has(source))
        this.list = uniqueBy(rules, bySource).map((rule) => edited.find(({ source }) => source === rule.source) ?? rule)
      },
    )
  }

  #target() {
    // Undefined without a workspace, which makes every caller return before it asks the host.
    return this.#workspace && { workspace: this.#workspace, scope: this.scope }
  }

  #replace(next: ProjectRule) {
    this.list = this.list.map((rule) => (rule.source === next.source ? next : rule))
  }

  #dropDraft() {
    this.draft = { title: "", content: "" }
    this.formOpen = false
  }
}
