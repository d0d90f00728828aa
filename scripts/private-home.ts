// Points every per-user directory at a new folder below `root`, so that nothing run afterwards in this process reads
// or writes the user's own files. Must run before any module that looks the directories up.
import { mkdirSync, mkdtempSync } from "node:fs"
import { join } from "node:path"

export const usePrivateHome = (root: string) => {
  const home = mkdtempSync(join(root, "home-"))
  const temporary = join(home, "tmp")
  mkdirSync(temporary)
  for (const name of Object.keys(process.env)) {
    if (/^(ZODEZIDEZ_|RODEZARUR_|OTEL_|GIT_)/.test(name)) delete process.env[name]
  }
  Object.assign(process.env, {
    HOME: home,
    USERPROFILE: home,
    TMPDIR: temporary,
    ZODEZIDEZ_TEST_HOME: home,
    XDG_DATA_HOME: join(home, "data"),
    XDG_CACHE_HOME: join(home, "cache"),
    XDG_CONFIG_HOME: join(home, "config"),
    XDG_STATE_HOME: join(home, "state"),
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: join(home, ".gitconfig"),
    GIT_AUTHOR_NAME: "Test",
    GIT_AUTHOR_EMAIL: "test@example.com",
    GIT_COMMITTER_NAME: "Test",
    GIT_COMMITTER_EMAIL: "test@example.com",
  })
  return home
}
