// Work that runs once in the next animation frame, however often it is asked for. Frames stop while the window is
// minimised, so only drawing may wait for one.

export class Frame {
  readonly #work: () => void
  #handle = 0

  constructor(work: () => void) {
    this.#work = work
  }

  request() {
    this.#handle ||= requestAnimationFrame(() => {
      this.#handle = 0
      this.#work()
    })
  }

  cancel() {
    if (this.#handle) cancelAnimationFrame(this.#handle)
    this.#handle = 0
  }
}
