// What the user reads about files that a revert did not bring back.

const SHOWN = 5

/** In the place of names that nobody knows. */
export const CHANGED_BY_COMMANDS = "все, которые меняли команды"

const list = (files: readonly string[]) =>
  files.slice(0, SHOWN).join(", ") + (files.length > SHOWN ? ` и ещё ${files.length - SHOWN}` : "")

/** For a revert that has failed as a whole. */
export const cancelledText = (files: readonly string[]) =>
  `Не удалось записать файлы${files.length > 0 ? `: ${list(files)}` : ""}. Откат отменён, чат и файлы не изменились.`

/** For a revert that has succeeded otherwise. After a killed server, a file may be named that only the user has changed. */
export const leftText = (files: readonly string[]) =>
  `Чат откачен, но в этих файлах могли остаться изменения модели: ${list(files)}.`
