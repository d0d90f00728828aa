/** A `window.veltoDesktop` without a host: its methods answer as scripted, and its hooks fire when told to. */
import type { DesktopHooks, DesktopMethods } from "../../bridge/channels.ts"

export type DesktopScript = {
  [Name in keyof DesktopMethods]?: (
    ...args: Parameters<DesktopMethods[Name]>
  ) => ReturnType<DesktopMethods[Name]> | Awaited<ReturnType<DesktopMethods[Name]>>
}

type Payload<Hook extends keyof DesktopHooks> = Parameters<Parameters<DesktopHooks[Hook]>[0]>
type Listener = (...payload: unknown[]) => void

export interface ScriptedDesktop {
  /** The arguments of every call of that method so far. */
  calls<Name extends keyof DesktopMethods>(name: Name): Parameters<DesktopMethods[Name]>[]
  emit<Hook extends keyof DesktopHooks>(hook: Hook, ...payload: Payload<Hook>): void
}

// Listeners outlive a script: modules of the page subscribe once and are not loaded again for the next test.
const listeners = new Set<{ hook: string; listener: Listener }>()

/** Replaces the bridge. A method that is not in the script fails with its name. */
export function scriptDesktop(script: DesktopScript = {}): ScriptedDesktop {
  const made: { name: string; args: unknown[] }[] = []

  const subscribe = (hook: string) => (listener: Listener) => {
    const entry = { hook, listener }
    listeners.add(entry)
    return () => void listeners.delete(entry)
  }
  const request =
    (name: string) =>
    async (...args: unknown[]) => {
      made.push({ name, args })
      const answer = script[name as keyof DesktopScript] as ((...args: unknown[]) => unknown) | undefined
      if (!answer) throw new Error(`veltoDesktop.${name} is not scripted`)
      return answer(...args)
    }
  const veltoDesktop = new Proxy(
    {},
    { get: (_, name: string) => (/^on[A-Z]/.test(name) ? subscribe(name) : request(name)) },
  )
  Object.assign(globalThis, { veltoDesktop })

  return {
    calls: (name) => made.filter((call) => call.name === name).map((call) => call.args as never),
    emit(hook, ...payload) {
      for (const entry of [...listeners]) if (entry.hook === hook) entry.listener(...payload)
    },
  }
}
