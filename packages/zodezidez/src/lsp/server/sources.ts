// Where language servers are downloaded from. Each address can be set in the environment, for networks that have
// mirrors of their own.
const setting = (name: string, fallback: string) => process.env[`ZODEZIDEZ_LSP_${name}`] || fallback

const repositories = {
  clangd: "clangd/clangd",
  "elixir-ls": "elixir-lsp/elixir-ls",
  "kotlin-lsp": "Kotlin/kotlin-lsp",
  "lua-language-server": "LuaLS/lua-language-server",
  texlab: "latex-lsp/texlab",
  tinymist: "Myriad-Dreamin/tinymist",
  "vscode-eslint": "microsoft/vscode-eslint",
  zls: "zigtools/zls",
}

export type Project = keyof typeof repositories

/**
 * `lua-language-server` is set by `ZODEZIDEZ_LSP_LUA_LANGUAGE_SERVER_REPOSITORY`. A variable that
 * is unset or empty leaves the default.
 */
const repository = (project: Project) =>
  setting(`${project.toUpperCase().replaceAll("-", "_")}_REPOSITORY`, repositories[project])

/**
 * The variables are read at each call, not once on import. The base is followed by a slash here,
 * so a mirror's address is given without one at its end.
 */
export const latestRelease = (project: Project) =>
  `${setting("GITHUB_API_URL", "https://api.github.com")}/repos/${repository(project)}/releases/latest`

export const branchArchive = (project: Project, branch: string) =>
  `${setting("GITHUB_URL", "https://github.com")}/${repository(project)}/archive/refs/heads/${branch}.zip`

/**
 * `URLSearchParams` escapes the value: `/a/b.zip` becomes `file=%2Fa%2Fb.zip`.
 */
export const eclipseSnapshot = (file: string) =>
  `${setting("ECLIPSE_URL", "https://www.eclipse.org")}/downloads/download.php?${new URLSearchParams({ file })}`

export const kotlinArchive = (version: string, name: string) =>
  `${setting("JETBRAINS_URL", "https://download-cdn.jetbrains.com")}/kotlin-lsp/${version}/${name}`

export const latestTerraform = () =>
  `${setting("HASHICORP_URL", "https://api.releases.hashicorp.com")}/v1/releases/terraform-ls/latest`

/**
 * A Go module path, not a web address, so it has no scheme, and a replacement has to be a module
 * path as well.
 */
export const goplsModule = () => setting("GOPLS_MODULE", "golang.org/x/tools/gopls")
