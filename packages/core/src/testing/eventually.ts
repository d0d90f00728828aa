// Waiting in tests. The runner's own `waitFor` gives up after one second, which a busy machine often needs.
import { Effect } from "effect"
import { vi } from "vitest"

/** Repeats a check until it no longer throws, and answers what it returned. */
export const eventually = <A>(check: () => A | Promise<A>) => vi.waitFor(check, { timeout: 25_000, interval: 10 })

/** `eventually` as an effect. */
export const waitFor = <A>(check: () => A | Promise<A>) => Effect.promise(() => eventually(check))
