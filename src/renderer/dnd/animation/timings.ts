/** How long each motion of the kit takes, in milliseconds, and how a caller's wishes merge into that. */

export interface Timing {
  duration: number
  easing: string
}

interface DelayedTiming extends Timing {
  delay: number
}

type TransitionKey = "siblingShift" | "ghostResize"
type FlightKey = "drop" | "return" | "slotCollapse" | "layout" | "keyboardFlight"

export type AnimationConfig = Record<TransitionKey | FlightKey, Timing> & {
  preview: { show: DelayedTiming; hide: DelayedTiming }
}

/**
 * Flights also take a bare number, which stands for the duration alone; the two transitions and
 * the preview take only objects.
 */
export type AnimationOverrides = Partial<
  Record<TransitionKey, Partial<Timing>> & Record<FlightKey, Partial<Timing> | number>
> & { preview?: { show?: Partial<DelayedTiming>; hide?: Partial<DelayedTiming> } }

const GLIDE = "cubic-bezier(0.25, 0.46, 0.45, 0.94)"

export const defaultDndAnimation: AnimationConfig = {
  preview: { show: { delay: 300, duration: 200, easing: "ease" }, hide: { delay: 200, duration: 200, easing: "ease" } },
  siblingShift: { duration: 200, easing: GLIDE },
  ghostResize: { duration: 150, easing: "ease" },
  drop: { duration: 250, easing: GLIDE },
  return: { duration: 300, easing: "cubic-bezier(0.33, 1, 0.68, 1)" },
  slotCollapse: { duration: 250, easing: "cubic-bezier(0.45, 0, 0.55, 1)" },
  layout: { duration: 300, easing: "ease" },
  keyboardFlight: { duration: 150, easing: GLIDE },
}

/**
 * A field that is absent or undefined falls back to the base, while a duration of 0 is kept,
 * because `??` passes over only null and undefined.
 */
export function mergeTiming(base: Timing, wish: Partial<Timing> | undefined): Timing {
  return { duration: wish?.duration ?? base.duration, easing: wish?.easing ?? base.easing }
}

export function mergeAnimationConfig(wishes: AnimationOverrides = {}, base = defaultDndAnimation): AnimationConfig {
  // `mergeTiming` returns just duration and easing, so the delay has to be merged separately. A
  // wish of `{ delay: 0 }` for show therefore gives delay 0 with the base's 200 ms and easing.
  const preview = (key: "show" | "hide") => ({
    ...mergeTiming(base.preview[key], wishes.preview?.[key]),
    delay: wishes.preview?.[key]?.delay ?? base.preview[key].delay,
  })
  const flight = (key: FlightKey) => {
    // A number becomes a duration with the base's easing: `drop: 0` gives 0 ms and still the
    // easing of the default drop.
    const wish = wishes[key]
    return mergeTiming(base[key], typeof wish === "number" ? { duration: wish } : wish)
  }
  return {
    preview: { show: preview("show"), hide: preview("hide") },
    siblingShift: mergeTiming(base.siblingShift, wishes.siblingShift),
    ghostResize: mergeTiming(base.ghostResize, wishes.ghostResize),
    drop: flight("drop"),
    return: flight("return"),
    slotCollapse: flight("slotCollapse"),
    layout: flight("layout"),
    keyboardFlight: flight("keyboardFlight"),
  }
}

/**
 * Sets every duration to 0 but keeps the easings and the preview's delays, so the default show
 * still waits 300 ms before it appears at once.
 */
export function withoutMotion(config: AnimationConfig): AnimationConfig {
  const instant = { duration: 0 }
  // The keys include `preview`, whose entry here has the wrong shape; the explicit `preview` after
  // the spread must stay last to replace it.
  const rows = Object.fromEntries(Object.keys(config).map((key) => [key, instant]))
  return mergeAnimationConfig({ ...rows, preview: { show: instant, hide: instant } }, config)
}

/**
 * Every property gets the same timing: transform and opacity at 200 ms with ease give "transform
 * 200ms ease, opacity 200ms ease".
 */
export function cssTransition(properties: readonly string[], { duration, easing }: Timing): string {
  return properties.map((property) => `${property} ${duration}ms ${easing}`).join(", ")
}
