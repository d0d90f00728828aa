/** Typed events whose `on` answers the way to stop listening. Used on both ends of the socket. */

export interface Emitter<Events extends Record<keyof Events, unknown[]>> {
  on<Name extends keyof Events>(name: Name, listener: (...args: Events[Name]) => void): () => void
  emit<Name extends keyof Events>(name: Name, ...args: Events[Name]): void
}

export function createEmitter<Events extends Record<keyof Events, unknown[]>>(): Emitter<Events> {
  // Wrapped, so that one function may listen twice and each subscription ends by itself.
  const subscriptions = new Map<keyof Events, Set<{ listener: (...args: never) => void }>>()
  return {
    on(name, listener) {
      const subscription = { listener }
      const ofName = subscriptions.get(name) ?? new Set()
      subscriptions.set(name, ofName.add(subscription))
      return () => void ofName.delete(subscription)
    },
    emit(name, ...args) {
      for (const { listener } of [...(subscriptions.get(name) ?? [])]) listener(...(args as never))
    },
  }
}
