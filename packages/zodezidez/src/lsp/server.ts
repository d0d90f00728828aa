// The language servers that this system knows: which files each serves, the directory that it works on, and how it is
// found and started. A file's servers are asked in this order.
import { Path } from "@zodezidez/core/global"
import { which } from "@zodezidez/core/util/which"
import { probe } from "../util/probe.ts"
import * as Dotnet from "./server/dotnet.ts"
import * as Downloads from "./server/downloads.ts"
import { type Finder, firstOf, fromNpm, type LSPServer, onPath, start } from "./server/entry.ts"
import { fromPackageManager } from "./server/install.ts"
import { jdtls } from "./server/java.ts"
import * as JavaScript from "./server/javascript.ts"
import { goRoot, javaRoot, kotlinRoot, nixRoot, rustRoot } from "./server/project-root.ts"
import * as Python from "./server/python.ts"
import { instanceDirectory, NearestRoot, StrictNearestRoot } from "./server/root.ts"
import { goplsModule } from "./server/sources.ts"

export type { Flags, LSPServer } from "./server/entry.ts"

/**
 * Root markers for the servers of the JavaScript world. Six entries use the list as it is; oxlint
 * and biome add the names of their own configuration files, so a change here moves the roots of
 * eight servers.
 */
const lockfiles = ["package-lock.json", "bun.lockb", "bun.lock", "pnpm-lock.yaml", "yarn.lock"]
/**
 * Shared by two entries: typescript passes it as the second list beside the lockfiles, while deno
 * has it as its only markers. A name added here therefore affects both.
 */
const denoMarkers = ["deno.json", "deno.jsonc"]
/**
 * Shared by typescript, oxlint, eslint and biome. Deno lists its own five extensions, so a file
 * `a.mts` is offered to those four but not to deno. Matching goes by the last suffix alone:
 * `a.d.ts` counts as `.ts`.
 */
const scripts = [".ts", ".tsx", ".js", ".jsx", ".mjs", ".cjs", ".mts", ".cts"]
/**
 * For csharp and razor, which thus look for the same markers. The fsharp entry has its own list,
 * with `.fsproj` in place of `.csproj`.
 */
const dotnetMarkers = [".slnx", ".sln", ".csproj", "global.json"]
/**
 * What ty and pyright have in common. Both put `pyproject.toml` in front, and ty adds `ty.toml`,
 * so a marker meant for only one of them belongs in its entry.
 */
const pythonMarkers = ["setup.py", "setup.cfg", "requirements.txt", "Pipfile", "pyrightconfig.json"]

/** A program of the user's, or else the package that has it. */
const program = (name: string, npmPackage = name) => firstOf(onPath(name), fromNpm(npmPackage))

/**
 * Used by the entry with the id `ruby-lsp`, which runs rubocop with `--lsp`. `--bindir` makes gem
 * put the executable into this system's own bin directory instead of the one of the Ruby
 * installation.
 */
const rubocop = fromPackageManager("rubocop", {
  needs: ["gem", "ruby"],
  args: ["install", "rubocop", "--bindir", Path.bin],
})

const gopls = fromPackageManager("gopls", {
  needs: ["go"],
  args: ["install", `${goplsModule()}@latest`],
  env: { GOBIN: Path.bin },
})

/**
 * `--tool-path` installs into the given directory, neither globally for the user nor into a
 * project's tool manifest, so the program ends up beside those of rubocop and gopls.
 */
const fsautocomplete = fromPackageManager("fsautocomplete", {
  needs: ["dotnet"],
  args: ["tool", "install", "fsautocomplete", "--tool-path", Path.bin],
})

/**
 * Second choice for sourcekit-lsp, after the path: Xcode's toolchain may contain the program
 * without having it on the path, and `xcrun --find` prints where it is.
 */
const fromXcode: Finder = async () => {
  const xcrun = which("xcrun")
  const { succeeded, stdout } = xcrun ? await probe(xcrun, "--find", "sourcekit-lsp") : { succeeded: false, stdout: "" }
  // The output ends with a line break, which would otherwise become part of the program's path.
  return succeeded ? stdout.trim() : undefined
}

/**
 * An `id` must be unique, because the pool tells servers apart by root and id, and must be among
 * the configurable ids, which a test compares with this list. Extensions are compared exactly,
 * case included, with a file's last suffix, or with its whole name if it has none:
 * `app.dockerfile` matches `.dockerfile`, and `Dockerfile` matches by name. An empty list would
 * match every file. Several entries may serve one file; the pool asks them one after another, so a
 * slow start holds up those behind it until the start limit.
 */
export const catalogue: ReadonlyArray<LSPServer> = [
  {
    id: "zls",
    extensions: [".zig", ".zon"],
    root: NearestRoot(["build.zig"]),
    spawn: start(Downloads.zls),
  },
  {
    id: "yaml-ls",
    extensions: [".yaml", ".yml"],
    root: NearestRoot(lockfiles),
    spawn: start(program("yaml-language-server"), ["--stdio"]),
  },
  {
    id: "vue",
    extensions: [".vue"],
    root: NearestRoot(lockfiles),
    spawn: start(program("vue-language-server", "@vue/language-server"), ["--stdio"], {}),
  },
  {
    id: "typescript",
    extensions: scripts,
    root: NearestRoot(lockfiles, denoMarkers),
    spawn: JavaScript.typescript,
  },
  {
    id: "ty",
    extensions: [".py", ".pyi"],
    root: NearestRoot(["pyproject.toml", "ty.toml", ...pythonMarkers]),
    spawn: Python.ty,
  },
  {
    id: "tinymist",
    extensions: [".typ", ".typc"],
    root: NearestRoot(["typst.toml"]),
    spawn: start(Downloads.tinymist),
  },
  {
    id: "texlab",
    extensions: [".tex", ".bib"],
    root: NearestRoot([".latexmkrc", "latexmkrc", ".texlabroot", "texlabroot"]),
    spawn: start(Downloads.texlab),
  },
  {
    id: "terraform",
    extensions: [".tf", ".tfvars"],
    root: NearestRoot([".terraform.lock.hcl", "terraform.tfstate", "*.tf"]),
    spawn: start(Downloads.terraform, ["serve"], {
      experimentalFeatures: { prefillRequiredFields: true, validateOnSave: true },
    }),
  },
  {
    id: "svelte",
    extensions: [".svelte"],
    root: NearestRoot(lockfiles),
    spawn: start(program("svelteserver", "svelte-language-server"), ["--stdio"], {}),
  },
  {
    id: "sourcekit-lsp",
    extensions: [".swift", ".objc", ".objcpp"],
    root: NearestRoot(["Package.swift", "*.xcodeproj", "*.xcworkspace"]),
    spawn: start(firstOf(onPath("sourcekit-lsp"), fromXcode)),
  },
  {
    id: "rust",
    extensions: [".rs"],
    root: rustRoot,
    spawn: start(onPath("rust-analyzer")),
  },
  {
    id: "ruby-lsp",
    extensions: [".rb", ".rake", ".gemspec", ".ru"],
    root: NearestRoot(["Gemfile"]),
    spawn: start(rubocop, ["--lsp"]),
  },
  {
    id: "razor",
    extensions: [".razor", ".cshtml"],
    root: NearestRoot(dotnetMarkers),
    spawn: Dotnet.razor,
  },
  {
    id: "pyright",
    extensions: [".py", ".pyi"],
    root: NearestRoot(["pyproject.toml", ...pythonMarkers]),
    spawn: Python.pyright,
  },
  {
    id: "prisma",
    extensions: [".prisma"],
    root: NearestRoot(["schema.prisma", "prisma/schema.prisma", "prisma"], ["package.json"]),
    spawn: start(onPath("prisma"), ["language-server"]),
  },
  {
    id: "php intelephense",
    extensions: [".php"],
    root: NearestRoot(["composer.json", "composer.lock", ".php-version"]),
    spawn: start(program("intelephense"), ["--stdio"], { telemetry: { enabled: false } }),
  },
  {
    id: "oxlint",
    extensions: [...scripts, ".vue", ".astro", ".svelte"],
    root: NearestRoot([".oxlintrc.json", ...lockfiles, "package.json"]),
    spawn: JavaScript.oxlint,
  },
  {
    id: "ocaml-lsp",
    extensions: [".ml", ".mli"],
    root: NearestRoot(["dune-project", "dune-workspace", ".merlin", "opam"]),
    spawn: start(onPath("ocamllsp")),
  },
  {
    id: "nixd",
    extensions: [".nix"],
    root: nixRoot,
    spawn: start(onPath("nixd")),
  },
  {
    id: "lua-ls",
    extensions: [".lua"],
    root: NearestRoot([
      ".luarc.json",
      ".luarc.jsonc",
      ".luacheckrc",
      ".stylua.toml",
      "stylua.toml",
      "selene.toml",
      "selene.yml",
    ]),
    spawn: start(Downloads.lua),
  },
  {
    id: "kotlin-ls",
    extensions: [".kt", ".kts"],
    root: kotlinRoot,
    spawn: start(Downloads.kotlin, ["--stdio"]),
  },
  {
    id: "julials",
    extensions: [".jl"],
    root: NearestRoot(["Project.toml", "Manifest.toml", "*.jl"]),
    spawn: start(onPath("julia"), [
      "--startup-file=no",
      "--history-file=no",
      "-e",
      "using LanguageServer; runserver()",
    ]),
  },
  {
    id: "jdtls",
    extensions: [".java"],
    root: javaRoot,
    spawn: jdtls,
  },
  {
    id: "haskell-language-server",
    extensions: [".hs", ".lhs"],
    root: NearestRoot(["stack.yaml", "cabal.project", "hie.yaml", "*.cabal"]),
    spawn: start(onPath("haskell-language-server-wrapper"), ["--lsp"]),
  },
  {
    id: "gopls",
    extensions: [".go"],
    root: goRoot,
    spawn: start(gopls),
  },
  {
    id: "gleam",
    extensions: [".gleam"],
    root: NearestRoot(["gleam.toml"]),
    spawn: start(onPath("gleam"), ["lsp"]),
  },
  {
    id: "fsharp",
    extensions: [".fs", ".fsi", ".fsx", ".fsscript"],
    root: NearestRoot([".slnx", ".sln", ".fsproj", "global.json"]),
    spawn: start(fsautocomplete),
  },
  {
    id: "elixir-ls",
    extensions: [".ex", ".exs"],
    root: NearestRoot(["mix.exs", "mix.lock"]),
    spawn: start(Downloads.elixir),
  },
  {
    id: "eslint",
    extensions: [...scripts, ".vue"],
    root: NearestRoot(lockfiles),
    spawn: Downloads.eslint,
  },
  {
    id: "dockerfile",
    extensions: [".dockerfile", "Dockerfile"],
    root: instanceDirectory,
    spawn: start(program("docker-langserver", "dockerfile-language-server-nodejs"), ["--stdio"]),
  },
  {
    id: "deno",
    extensions: [".ts", ".tsx", ".js", ".jsx", ".mjs"],
    root: StrictNearestRoot(denoMarkers),
    spawn: start(onPath("deno"), ["lsp"]),
  },
  {
    id: "dart",
    extensions: [".dart"],
    root: NearestRoot(["pubspec.yaml", "analysis_options.yaml"]),
    spawn: start(onPath("dart"), ["language-server", "--lsp"]),
  },
  {
    id: "clojure-lsp",
    extensions: [".clj", ".cljs", ".cljc", ".edn"],
    root: NearestRoot(["deps.edn", "project.clj", "shadow-cljs.edn", "bb.edn", "build.boot"]),
    spawn: start(onPath("clojure-lsp"), ["listen"]),
  },
  {
    id: "clangd",
    extensions: [".c", ".cpp", ".cc", ".cxx", ".c++", ".h", ".hpp", ".hh", ".hxx", ".h++"],
    root: NearestRoot(["compile_commands.json", "compile_flags.txt", ".clangd"]),
    spawn: start(Downloads.clangd, ["--background-index", "--clang-tidy"]),
  },
  {
    id: "csharp",
    extensions: [".cs", ".csx"],
    root: NearestRoot(dotnetMarkers),
    spawn: Dotnet.csharp,
  },
  {
    id: "biome",
    extensions: [...scripts, ".json", ".jsonc", ".vue", ".astro", ".svelte", ".css", ".graphql", ".gql", ".html"],
    root: NearestRoot(["biome.json", "biome.jsonc", ...lockfiles]),
    spawn: JavaScript.biome,
  },
  {
    id: "bash",
    extensions: [".sh", ".bash", ".zsh", ".ksh"],
    root: instanceDirectory,
    spawn: start(program("bash-language-server"), ["start"]),
  },
  {
    id: "astro",
    extensions: [".astro"],
    root: NearestRoot(lockfiles),
    spawn: JavaScript.astro,
  },
]
