// The account's models and the user's pick among them.
import type { AccountModel } from "../../../bridge/records/account.ts"
import type { ChatModel } from "../../../bridge/records/chat.ts"
import { desktopApi } from "../desktop-api.ts"
import { errorMessage } from "../errors.ts"
import { type IsCurrent, Latest } from "../latest.ts"

/**
 * Loads the account's models and keeps the pick valid against them. A load replaces the list and
 * reconciles the pick with it; a failed one schedules the next attempt until the delays run out.
 * Picks come from the user, from an opened chat or from the remembered pair that a new chat starts
 * with. A model and its effort are kept consistent: an effort that a known model does not accept
 * is replaced by that model's own default or refused.
 */
const preferredModelID = "claude-sonnet-5"
/**
 * One delay per retry. A load that keeps failing is tried four times, with 2 + 5 + 15 = 22 seconds
 * of waiting in between.
 */
const retryDelaysMs = [2000, 5000, 15_000]

/**
 * False also for an unknown model and for one that lists no efforts.
 */
const accepts = (model: AccountModel | undefined, effort: string) =>
  model?.supportsReasoningEffort?.includes(effort) === true

export class ModelsStore {
  models = $state.raw<AccountModel[]>([])
  modelID = $state("")
  providerID = $state("")
  reasoningEffort = $state("")
  /** Also between retries. */
  loading = $state(false)
  error = $state("")
  readonly #report: (message: string) => void
  readonly #loads = new Latest()
  #retryTimer: ReturnType<typeof setTimeout> | undefined
  /** The last pick of the user or of an opened chat; a new chat starts with it. */
  #remembered: { modelID: string; reasoningEffort: string } | undefined

  constructor(report: (message: string) => void) {
    this.#report = report
  }

  /** Ends with the first attempt; retries go on by themselves. `silent`: a final failure is not shown. */
  refresh({ silent = false } = {}) {
    // A retry still waiting from an earlier load would otherwise fire and ask the host once more.
    clearTimeout(this.#retryTimer)
    return this.#load(this.#loads.begin(), silent, 0)
  }

  select(modelID: string) {
    const model = this.#find(modelID)
    if (!model) return
    this.#pick(model)
    this.#remember()
  }

  selectReasoningEffort(effort: string) {
    if (!accepts(this.#find(this.modelID), effort)) return
    this.reasoningEffort = effort
    this.#remember()
  }

  useSessionModel(stored: ChatModel | undefined) {
    if (!stored) return this.#pick(this.models[0])
    const model = this.#find(stored.id)
    // Before the list has arrived nothing can be checked, so the stored values are taken as they
    // are and #reconcilePick checks them later. Once there is a list, a model missing from it
    // clears the pick.
    if (!model && this.models.length > 0) return this.#pick(undefined)
    const effort = stored.variant ?? ""
    this.modelID = stored.id
    this.providerID = stored.providerID
    this.reasoningEffort = model && !accepts(model, effort) ? (model.reasoningEffort ?? "") : effort
    this.#remember()
  }

  useDraftModel() {
    const remembered = this.#remembered
    const model = this.#find(remembered?.modelID) ?? this.models[0]
    this.#pick(model)
    // If the remembered model is gone, its effort is tried on the first model and kept if that one
    // accepts it.
    if (remembered && accepts(model, remembered.reasoningEffort)) this.reasoningEffort = remembered.reasoningEffort
  }

  destroy() {
    this.#loads.invalidate()
    clearTimeout(this.#retryTimer)
  }

  async #load(isLatest: IsCurrent, silent: boolean, retries: number) {
    this.loading = true
    // A silent load leaves an earlier error standing until it succeeds.
    if (!silent) this.error = ""
    try {
      const models = await desktopApi.listVeltoModels()
      if (!isLatest()) return
      this.models = models
      // An empty list is an answer and not a failure, so it is not retried.
      this.error = models.length > 0 ? "" : "Нет доступных моделей"
      this.#reconcilePick()
    } catch (error) {
      if (!isLatest()) return
      // With a list from an earlier load, the pick stays usable during the retries.
      if (this.models.length === 0) this.#pick(undefined)
      // Undefined once retries reaches 3, which ends the attempts.
      const delay = retryDelaysMs[retries]
      if (delay !== undefined) {
        this.#retryTimer = setTimeout(() => this.#load(isLatest, silent, retries + 1), delay)
        return
      }
      if (!silent) {
        this.error = errorMessage(error, "Не удалось загрузить модели")
        this.#report(this.error)
      }
    }
    this.loading = false
  }

  #reconcilePick() {
    if (!this.modelID) return this.#pick(this.#find(preferredModelID) ?? this.models[0])
    const model = this.#find(this.modelID)
    if (!model) return this.#pick(undefined)
    // An empty provider in the list does not wipe the one already set.
    this.providerID = model.providerID || this.providerID
    if (this.reasoningEffort && !accepts(model, this.reasoningEffort))
      this.reasoningEffort = model.reasoningEffort ?? ""
  }

  #find(modelID: string | undefined) {
    return this.models.find(({ id }) => id === modelID)
  }

  #pick(model: AccountModel | undefined) {
    this.modelID = model?.id ?? ""
    this.providerID = model?.providerID ?? ""
    this.reasoningEffort = model?.reasoningEffort ?? ""
  }

  #remember() {
    this.#remembered = { modelID: this.modelID, reasoningEffort: this.reasoningEffort }
  }
}
