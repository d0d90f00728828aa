/** The app's end: the first request waits for everything to stop, a second one does not. */

export interface QuitNeeds {
  /** The shell's own end. It runs beside the host's stops, so that the window goes at once. */
  shutDown(): Promise<void>
  exit(relaunch: boolean): void
}

export function createQuit({ shutDown, exit }: QuitNeeds) {
  const stops: (() => void | Promise<void>)[] = []
  let quitting = false
  let relaunching = false

  function quit() {
    if (quitting) return exit(relaunching)
    quitting = true
    // The first stop that fails ends the waiting for the others; the app quits either way.
    const stopped = Promise.all(stops.map(async (stop) => stop()))
    void Promise.allSettled([stopped, shutDown()]).then(() => exit(relaunching))
  }

  return {
    quit,
    onBeforeQuit: (stop: () => void | Promise<void>) => void stops.push(stop),
    relaunch() {
      relaunching = true
      quit()
    },
  }
}
