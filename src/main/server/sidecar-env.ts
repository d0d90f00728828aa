// The variables through which the desktop configures an agent server, here or on an SSH host: its password, the
// account's token, the models' limits and the desktop's plugin.
import { isPlainObject } from "@zodezidez/core/util/merge"
import { type ModelLimit, SERVER_USERNAME } from "./protocol.ts"

const recordOf = (value: unknown) => (isPlainObject(value) ? value : {})

const configSchemaUrl = (env: NodeJS.ProcessEnv) =>
  env.ZODEZIDEZ_CONFIG_SCHEMA_URL || "https://zodezidez.example/config.json"

const veltoProviderConfig = (provider: unknown, limits: ReadonlyArray<ModelLimit>) => {
  if (limits.length === 0) return provider
  const gateway = recordOf(recordOf(provider).zodezidez)
  const models = new Map(Object.entries(recordOf(gateway.models)))
  for (const { id, context, output } of limits) {
    models.set(id, { ...recordOf(models.get(id)), limit: { context, output } })
  }
  return { ...recordOf(provider), zodezidez: { ...gateway, models: Object.fromEntries(models) } }
}

export const configWithVeltoPlugin = (
  found: string | undefined,
  plugin: string,
  limits: ReadonlyArray<ModelLimit>,
  schemaUrl = configSchemaUrl(process.env),
) => {
  const config: unknown = found ? JSON.parse(found) : {}
  if (!isPlainObject(config)) throw new Error("ZODEZIDEZ_CONFIG_CONTENT must be a JSON object")
  const plugins: unknown[] = Array.isArray(config.plugin) ? config.plugin : []
  const listed = plugins.some((entry) => (Array.isArray(entry) ? entry[0] : entry) === plugin)
  return JSON.stringify({
    ...config,
    $schema: schemaUrl,
    provider: veltoProviderConfig(config.provider, limits),
    plugin: listed ? plugins : [...plugins, plugin],
  })
}

/** For the server's own memory: the environment that a process begins with can be read by what it runs. */
export const secretVariables = (password: string, token: string) => ({
  ZODEZIDEZ_SERVER_PASSWORD: password,
  ZODEZIDEZ_API_KEY: token,
  ZODEZIDEZ_AUTH_CONTENT: JSON.stringify({ zodezidez: { type: "api", key: token } }),
})

export interface SidecarSettings {
  readonly env: NodeJS.ProcessEnv
  readonly password: string
  readonly veltoToken: string
  readonly modelLimits: ReadonlyArray<ModelLimit>
  /** The file address of the desktop's plugin. */
  readonly plugin: string
}

export const prepareSidecarEnv = ({ env, password, veltoToken, modelLimits, plugin }: SidecarSettings) => {
  const schemaUrl = configSchemaUrl(env)
  Object.assign(env, {
    FORCE_COLOR: "0",
    NO_COLOR: "1",
    ZODEZIDEZ_SERVER_USERNAME: SERVER_USERNAME,
    ...secretVariables(password, veltoToken),
    ZODEZIDEZ_CLIENT: "desktop",
    ZODEZIDEZ_EXPERIMENTAL_FILEWATCHER: "true",
    ZODEZIDEZ_CONFIG_SCHEMA_URL: schemaUrl,
    ZODEZIDEZ_CONFIG_CONTENT: configWithVeltoPlugin(env.ZODEZIDEZ_CONFIG_CONTENT, plugin, modelLimits, schemaUrl),
  })
}
