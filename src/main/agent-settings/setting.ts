// One setting as a change of it begins: in the files as they are now, and as the server has resolved them. The page
// shows the server's copy, and the files may have been edited by hand since that was made.
import { isPlainObject, mergeDeep } from "@zodezidez/core/util/merge"
import { fieldsOf } from "../chat/model/loose.ts"
import { type Keys, type ScopeFiles, valueAt } from "../config-files/config-file.ts"
import { hasReference, withAbsoluteReferences } from "./references.ts"
import { disposeConfig, getZodezIdezConfig, type SettingsTarget, scopeFiles } from "./target.ts"

export interface Setting {
  readonly keys: Keys
  readonly scope: ScopeFiles
  /** As the scope's files spell it. */
  readonly own: unknown
  /** As the user's global files spell it, under a project's; nothing in the global scope. */
  readonly inherited: unknown
  /** As the server had it, and so as the page was shown it. */
  readonly shown: unknown
  /** As the server has it now that it has read the files. */
  readonly resolved: unknown
}

const merged = (layers: readonly unknown[]) =>
  layers.filter((layer) => layer !== undefined).reduce((under, over) => mergeDeep(under, over), undefined)

/** Whether a copy says what the files do. What a reference stands for, only the server knows. */
export function agrees(spelled: unknown, copy: unknown): boolean {
  if (typeof spelled === "string" && hasReference(spelled)) return copy !== undefined
  if (Array.isArray(spelled) && Array.isArray(copy)) {
    return spelled.length === copy.length && spelled.every((item, index) => agrees(item, copy[index]))
  }
  if (!isPlainObject(spelled) && !isPlainObject(copy)) return spelled === copy
  const [written, read] = [fieldsOf(spelled), fieldsOf(copy)]
  return Object.keys({ ...written, ...read }).every((key) => agrees(valueAt(written, [key]), valueAt(read, [key])))
}

/** The server reads its files anew only when they say something else, as that ends the chats that run. */
export async function readSetting(target: SettingsTarget, keys: Keys): Promise<Setting> {
  const [scope, global, config] = await Promise.all([
    scopeFiles(target),
    target.scope === "project" ? scopeFiles({ ...target, scope: "global" }) : undefined,
    getZodezIdezConfig(target),
  ])
  const shown = valueAt(config, keys)
  const own = merged(scope.stored.map((file) => valueAt(file.config, keys)))
  const inherited = merged(
    (global?.stored ?? []).map((file) => withAbsoluteReferences(target.files, file.path, valueAt(file.config, keys))),
  )
  const setting = { keys, scope, own, inherited, shown }
  if (agrees(merged([inherited, own]), shown)) return { ...setting, resolved: shown }
  await disposeConfig(target)
  return { ...setting, resolved: valueAt(await getZodezIdezConfig(target), keys) }
}
