// "Delete all data". The page owns it, so that its result is still there after a look at another section.

export type DeleteAllData = () => Promise<{ deleted: number; retained: number }>

/**
 * Holds the state of the question, the running deletion and its outcome in words. A failure ends
 * up in the result as well, so run does not reject because of it.
 */
export class DataReset {
  asking = $state(false)
  busy = $state(false)
  result = $state("")
  /**
   * Asked again at each use, since the operation may be absent at one time and there at another.
   */
  readonly #operation: () => DeleteAllData | undefined

  constructor(operation: () => DeleteAllData | undefined) {
    this.#operation = operation
  }

  get available() {
    return this.#operation() !== undefined && !this.busy
  }

  run = async () => {
    const deleteAllData = this.#operation()
    // A second call during a deletion returns here, before it can clear the result.
    if (!deleteAllData || this.busy) return
    this.busy = true
    this.result = ""
    try {
      const { deleted, retained } = await deleteAllData()
      const rest = retained > 0 ? `Неудалённые чаты: ${retained}.` : "Список проектов Вельто очищен."
      this.result = `Удалено чатов: ${deleted}. ${rest}`
    } catch (error) {
      console.error("The data were not deleted", error)
      this.result = "Не удалось удалить все данные. Обновите список чатов и повторите попытку."
    }
    // Reached after success and failure alike, so the question closes either way.
    this.asking = false
    this.busy = false
  }
}
