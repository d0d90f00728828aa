/** How a `Field` ties its label, hint and error to the control inside it. */
import { getContext, setContext } from "svelte"

export interface ControlAttributes {
  id: string
  "aria-describedby": string | undefined
  "aria-invalid": true | undefined
}

const KEY = Symbol("field")

export function provideControlAttributes(attributes: () => ControlAttributes): void {
  setContext(KEY, attributes)
}

/** Outside a `Field` there are none. */
export function controlAttributes(): () => Partial<ControlAttributes> {
  return getContext(KEY) ?? (() => ({}))
}
