// Lets a caller run one operation of a service without fetching the service first.
import { type Context, Effect } from "effect"

/**
 * Keeps only the members that are functions returning an effect, and adds the service itself to
 * what each effect requires.
 */
type Accessor<Id, Shape> = {
  readonly [K in keyof Shape as Shape[K] extends (...args: never) => Effect.Effect<any, any, any>
    ? K
    : never]: Shape[K] extends (...args: infer Args) => Effect.Effect<infer A, infer E, infer R>
    ? (...args: Args) => Effect.Effect<A, E, R | Id>
    : never
}

export const serviceUse = <Id, Shape extends object>(service: Context.Key<Id, Shape>): Accessor<Id, Shape> => {
  // One function per name, so reading a property twice gives the same function.
  const functions = new Map<string, (...args: ReadonlyArray<unknown>) => Effect.Effect<unknown, unknown, Id>>()
  const operation =
    (name: string) =>
    (...args: ReadonlyArray<unknown>) =>
      Effect.flatMap(Effect.service(service), (shape) => {
        // The service is looked up anew whenever the effect runs, so a missing method shows only
        // then, as a defect.
        const method = (shape as Record<string, unknown>)[name]
        if (typeof method !== "function") return Effect.die(new Error(`Service method not found: ${name}`))
        // Called on the service, so that a method using `this` still works.
        return method.apply(shape, args) as Effect.Effect<unknown, unknown>
      })
  return new Proxy({} as Accessor<Id, Shape>, {
    get: (_, name) => {
      if (typeof name !== "string") return undefined
      if (!functions.has(name)) functions.set(name, operation(name))
      return functions.get(name)
    },
  })
}
