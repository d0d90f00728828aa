// Declares a service whose value is a record of configuration values, read once, when the service is built.
import { Config, Context, Layer } from "effect"
import { readNow } from "../flag/environment.ts"

type Values<Readers> = { readonly [K in keyof Readers]: Config.Success<Readers[K]> }

export const Service =
  <Self>() =>
  <const Key extends string, const Readers extends Record<string, Config.Config<any>>>(key: Key, readers: Readers) =>
    class ConfigService extends Context.Service<Self, Values<Readers>>()(key) {
      static readonly layer = Layer.effect(ConfigService, readNow(Config.all(readers) as Config.Config<any>))
      /** Offers the given values instead of reading them. */
      static configLayer(values: Values<Readers>) {
        return Layer.succeed(ConfigService, values)
      }
    }
