// Short readable names for sessions, workspaces and worktrees. They are not unique.

const adjectives =
  "brave calm clever cosmic crisp curious eager gentle glowing happy hidden jolly kind lucky mighty misty neon nimble playful proud quick quiet shiny silent stellar sunny swift tidy witty"
/**
 * Single blanks matter: `pick` would take a doubled one for an empty word.
 */
const nouns =
  "cabin cactus canyon circuit comet eagle engine falcon forest garden harbor island knight lagoon meadow moon mountain nebula orchid otter panda pixel planet river rocket sailor squid star tiger wizard wolf"

/**
 * `Math.random()` stays below 1, so the index never reaches the list's length.
 */
const pick = (words: string) => {
  const list = words.split(" ")
  return list[Math.floor(Math.random() * list.length)]
}

/**
 * 29 adjectives and 31 nouns give 899 names.
 */
export const create = () => `${pick(adjectives)}-${pick(nouns)}`
