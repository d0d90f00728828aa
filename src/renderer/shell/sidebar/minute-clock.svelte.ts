// The time by which the chats' ages are told. It stands still while nobody can see the window.
import { on } from "svelte/events"

/** Create it while a component starts. */
export class MinuteClock {
  now = $state(Date.now())

  constructor() {
    $effect(() => {
      let timer: ReturnType<typeof setInterval> | undefined
      const followVisibility = () => {
        clearInterval(timer)
        if (document.hidden) return
        this.tick()
        timer = setInterval(this.tick, 60_000)
      }
      followVisibility()
      const listeners = [on(window, "focus", this.tick), on(document, "visibilitychange", followVisibility)]
      return () => {
        clearInterval(timer)
        for (const stop of listeners) stop()
      }
    })
  }

  tick = () => {
    this.now = Date.now()
  }
}
