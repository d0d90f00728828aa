/** Shows the characters that a reader can't see, for texts that the user consents to. */

// An emoji may hold such characters. A line break, a tab and a blank show as what they are.
const EMOJI_OR_HIDDEN =
  /(?<emoji>\p{RGI_Emoji})|[[\p{Default_Ignorable_Code_Point}\p{Cc}\p{Cf}\p{Cs}\p{Co}\p{Cn}\p{Zs}\p{Zl}\p{Zp}\u{2800}]--[\n\t ]]/gv

const codeOf = (character: string) => `⟨U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`

/** The text with a code such as ⟨U+202E⟩ in place of each invisible character. */
export const revealHidden = (text: string) =>
  text.replace(EMOJI_OR_HIDDEN, (found, emoji?: string) => emoji ?? codeOf(found))
