// The words and the icon by which a tab is known on the strip.
import Compass from "@lucide/svelte/icons/compass"
import Diff from "@lucide/svelte/icons/diff"
import Files from "@lucide/svelte/icons/files"
import Image from "@lucide/svelte/icons/image"
import MessageSquare from "@lucide/svelte/icons/message-square"
import SquareTerminal from "@lucide/svelte/icons/square-terminal"
import type { ActionTab } from "../tabs/tab.ts"

/**
 * Has an icon for each kind that a tab may have; a new kind needs its entry here.
 */
export const kindIcons = {
  terminal: SquareTerminal,
  files: Files,
  image: Image,
  review: Diff,
  chat: MessageSquare,
  browser: Compass,
}

/**
 * Only a browser tab needs substitutes: without a title it shows its address, and without either a
 * fixed word.
 */
export const tabLabel = (tab: ActionTab) => (tab.kind === "browser" ? tab.title || tab.url || "Браузер" : tab.title)

/**
 * For a browser tab the address comes first, then its directory, with the title last.
 */
export const tabTooltip = (tab: ActionTab) => (tab.kind === "browser" && (tab.url || tab.directory)) || tab.title
