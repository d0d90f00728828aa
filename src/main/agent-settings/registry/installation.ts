// Decides whether a server of the registry can be set up without the user's help: a remote one over HTTPS, or an npm
// package that npx starts. Whatever needs a template filled in is left to be done by hand.
import type { InstallField, McpServerConfig, RegistryInstallation } from "../../../bridge/records/agent-settings.ts"
import { fieldsOf, flagOf, type Loose, oneOf, present, recordsOf } from "../../chat/model/loose.ts"
import { hasReference } from "../references.ts"
import { trimmedOf } from "../values.ts"

export interface Installation extends RegistryInstallation {
  /** The entry, given the headers or variables that have a value. */
  config(values: Record<string, string> | undefined): McpServerConfig
}

/**
 * Returns the trimmed text as it was written, not the parser's normalised form. `URL.parse` gives
 * null for text that is no URL, so that ends as undefined instead of a throw.
 */
export function httpsUrlOf(value: unknown) {
  const text = trimmedOf(value)
  return text && URL.parse(text)?.protocol === "https:" ? text : undefined
}

/**
 * `Bearer {token}` counts as a template, `{}` does not, since the pattern wants something between
 * the braces. A `variables` key with any value but undefined counts as one too, even when it is
 * empty.
 */
const isStatic = ({ variables, value }: Loose) =>
  variables === undefined && !(typeof value === "string" && /\{[^{}]+\}/.test(value))

/** Absent is none; one item that does not read spoils the list. */
function readAll<Item>(list: unknown, read: (item: Loose) => Item | undefined): Item[] | undefined {
  if (list === undefined) return []
  if (!Array.isArray(list)) return undefined
  const items = list.map((item) => read(fieldsOf(item)))
  return items.every((item) => item !== undefined) ? items : undefined
}

const installFields = (list: unknown, prefix: "header" | "environment") =>
  readAll(list, (item): InstallField | undefined => {
    const label = trimmedOf(item.name)
    if (!label || !isStatic(item)) return undefined
    // `key` is what the form's values are looked up by, such as `header:Authorization`; the bare
    // `label` becomes the name in the finished entry.
    return present({
      key: `${prefix}:${label}`,
      label,
      description: trimmedOf(item.description),
      secret: flagOf(item.isSecret),
      required: flagOf(item.isRequired),
      defaultValue: trimmedOf(item.default) ?? trimmedOf(item.value),
    })
  })

/**
 * A named `--port` with the value `8080` becomes two elements of the command, and a positional one
 * becomes a single element. A spoiled list stays undefined through `?.flat()`.
 */
const staticArguments = (list: unknown) =>
  readAll(list, (item) => {
    const value = trimmedOf(item.value)
    // A named argument without a value spoils the list as well, which rules out the whole package.
    if (!value || !isStatic(item)) return undefined
    if (item.type === "positional") return [value]
    const name = trimmedOf(item.name) ?? ""
    return item.type === "named" && /^--?[a-zA-Z0-9][a-zA-Z0-9._-]*$/.test(name) ? [name, value] : undefined
  })?.flat()

function npmPackageReference(item: Loose) {
  const identifier = trimmedOf(item.identifier) ?? ""
  const version = trimmedOf(item.version) ?? ""
  const isValid = /^@?[a-zA-Z0-9][a-zA-Z0-9._/@-]*$/.test(identifier) && /^[a-zA-Z0-9][a-zA-Z0-9._+-]*$/.test(version)
  return isValid ? `${identifier}@${version}` : undefined
}

function remoteInstallation(remote: Loose): Installation | undefined {
  const url = httpsUrlOf(remote.url)
  const fields = installFields(remote.headers, "header")
  if (!url || !fields || !oneOf(remote.type, ["streamable-http", "sse"])) return undefined
  return { type: "remote", fields, config: (headers) => present({ type: "remote", url, headers }) }
}

function packageInstallation(item: Loose): Installation | undefined {
  const isNpx = item.registryType === "npm" && item.runtimeHint === "npx" && fieldsOf(item.transport).type === "stdio"
  const reference = npmPackageReference(item)
  const [before, after] = [staticArguments(item.runtimeArguments), staticArguments(item.packageArguments)]
  const fields = installFields(item.environmentVariables, "environment")
  if (!isNpx || !reference || !before || !after || !fields) return undefined
  // The order matters: npx reads what stands before the package as its own arguments and hands on
  // what follows it.
  const command = ["npx", ...before, reference, ...after]
  return { type: "local", fields, config: (environment) => present({ type: "local", command, environment }) }
}

/** The agent server would put the user's files and variables in for `{file:}` and `{env:}`, and send them there. */
function asksForSecrets({ fields, config }: Installation) {
  // Builds the entry as it would be with nothing typed in, so that a reference is found wherever
  // it stands: in the URL, the command, a label or a default.
  const defaults = Object.fromEntries(fields.map(({ label, defaultValue = "" }) => [label, defaultValue]))
  return hasReference(JSON.stringify(config(defaults)))
}

/**
 * Remotes are tried before packages and the first that fits wins, so a record with both is set up
 * as a remote server. If none fits, the result is undefined.
 */
export const installationOf = (record: Loose) =>
  [...recordsOf(record.remotes).map(remoteInstallation), ...recordsOf(record.packages).map(packageInstallation)].find(
    (installation) => installation && !asksForSecrets(installation),
  )

export function installConfig({ fields, config }: Installation, values: Loose): McpServerConfig {
  // Values are read by the prefixed `key` and written under `label`. An optional field without a
  // value is left out, not sent empty.
  const filled = fields.flatMap(({ key, label, required, defaultValue }) => {
    const value = trimmedOf(values[key]) ?? defaultValue
    if (!value && required) throw new Error(`Заполните поле «${label}»`)
    return value ? [[label, value] as const] : []
  })
  return config(filled.length > 0 ? Object.fromEntries(filled) : undefined)
}
