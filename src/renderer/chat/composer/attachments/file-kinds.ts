/** What a file's name says about how it joins a prompt. */

const words = (list: string) => list.trim().split(/\s+/)

const DOCUMENT_EXTENSIONS = new Set(words("csv docx pdf xlsx"))

const OFFERED_TEXT_EXTENSIONS = words(`
  md mdx json jsonc yaml yml toml xml csv tsv js mjs cjs jsx ts tsx css scss sass less html htm vue svelte py go rs java
  kt kts c h cc cpp cxx hpp rb php swift sh bash zsh fish ps1 bat cmd sql graphql gql dockerfile
`)

const TEXT_EXTENSIONS = new Set([
  ...OFFERED_TEXT_EXTENSIONS,
  ...words("cmakelists cs editorconfig env gitignore ini license lua makefile properties r readme txt"),
])

/** The `accept` of the file picker. */
export const PICKER_FILTER = [
  "image/*",
  "application/pdf",
  "text/*",
  ...["pdf", "docx", "xlsx", "hxx", ...OFFERED_TEXT_EXTENSIONS].map((extension) => `.${extension}`),
].join(",")

/** A name without a dot is its own extension, which is how "Makefile" counts as text. */
const extensionOf = ({ name }: File) => name.trim().toLowerCase().split(".").at(-1) ?? ""

/** Documents are saved into the project for the agent's tools; everything else travels inside the prompt. */
export const isDocument = (file: File) => DOCUMENT_EXTENSIONS.has(extensionOf(file))

export const isText = (file: File) => file.type.startsWith("text/") || TEXT_EXTENSIONS.has(extensionOf(file))
