/** The drawings behind the choices of `file-type.ts`. The logos are copied from `@iconify-json/logos` (CC0). */
import type { LucideIcon } from "@lucide/svelte"
import Braces from "@lucide/svelte/icons/braces"
import FileArchive from "@lucide/svelte/icons/file-archive"
import FileChartColumn from "@lucide/svelte/icons/file-chart-column"
import FileCog from "@lucide/svelte/icons/file-cog"
import FileDiff from "@lucide/svelte/icons/file-diff"
import FileHeadphone from "@lucide/svelte/icons/file-headphone"
import FileImage from "@lucide/svelte/icons/file-image"
import FileMusic from "@lucide/svelte/icons/file-music"
import FilePlay from "@lucide/svelte/icons/file-play"
import FileSpreadsheet from "@lucide/svelte/icons/file-spreadsheet"
import FileText from "@lucide/svelte/icons/file-text"
import FileType from "@lucide/svelte/icons/file-type"
import FileVideoCamera from "@lucide/svelte/icons/file-video-camera"
import KeyRound from "@lucide/svelte/icons/key-round"
import Sheet from "@lucide/svelte/icons/sheet"
import SquareTerminal from "@lucide/svelte/icons/square-terminal"
import type { Glyph, Logo } from "./file-type.ts"
import logos from "./logos.json"

/**
 * The `Record` type makes the compiler ask for a drawing as soon as a name is added to `Glyph`.
 * Two names may share a drawing: `pdf` and `text` both use `FileText`, and only the red tint and
 * the label that `fileType` gives a PDF tell them apart.
 */
export const GLYPHS: Record<Glyph, LucideIcon> = {
  archive: FileArchive,
  audio: FileHeadphone,
  braces: Braces,
  chart: FileChartColumn,
  config: FileCog,
  csv: Sheet,
  diff: FileDiff,
  document: FileType,
  key: KeyRound,
  music: FileMusic,
  pdf: FileText,
  picture: FileImage,
  player: FilePlay,
  spreadsheet: FileSpreadsheet,
  terminal: SquareTerminal,
  text: FileText,
  video: FileVideoCamera,
}

/** Logos are shown as pictures: inline, the ids of their gradients would clash between two copies. */
export function logoUrl(logo: Logo): string {
  // The markup must be encoded, because a raw `#`, as in a colour or a gradient reference, would
  // end the data and start the URL's fragment.
  return `data:image/svg+xml,${encodeURIComponent(logos[logo])}`
}
