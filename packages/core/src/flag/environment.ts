// Reads configuration values from the environment as it is now. The runtime's own source remembers the environment
// that it saw first; a service wants the one in which it is built.
import { type Config, ConfigProvider, Context, Effect } from "effect"

const remembered = Context.get(Context.empty(), ConfigProvider.ConfigProvider)

export const readNow = <A>(config: Config.Config<A>) =>
  Effect.flatMap(ConfigProvider.ConfigProvider, (source) =>
    config.parse(source === remembered ? ConfigProvider.fromEnv() : source),
  )
