// "Whenever X changes": an effect that follows one value, and neither what that value is made of nor what the
// reaction reads.
import { untrack } from "svelte"

/** Also runs once at the start, with no `previous`. `react` may answer a clean-up, like an effect. */
export function whenChanged<Value>(read: () => Value, react: (value: Value, previous: Value | undefined) => unknown) {
  const current = $derived(read())
  let previous: Value | undefined
  $effect(() => {
    const value = current
    const cleanUp = untrack(() => react(value, previous))
    previous = value
    return () => typeof cleanUp === "function" && cleanUp()
  })
}

/** The same outside a component. Answers how to end it. */
export const onEachChange = <Value>(read: () => Value, react: () => unknown) =>
  $effect.root(() => whenChanged(read, react))
