// The id under which a new mode is stored: its name in Latin letters, made unique among the existing ids.

const MAX_LENGTH = 80

// biome-ignore format: the alphabet reads better in rows
const LATIN: Record<string, string> = {
  а: "a", б: "b", в: "v", г: "g", д: "d", е: "e", ё: "yo", ж: "zh", з: "z", и: "i", й: "y",
  к: "k", л: "l", м: "m", н: "n", о: "o", п: "p", р: "r", с: "s", т: "t", у: "u", ф: "f",
  х: "kh", ц: "ts", ч: "ch", ш: "sh", щ: "shch", ъ: "", ы: "y", ь: "", э: "e", ю: "yu", я: "ya",
}

/** Empty for a name without usable letters or digits. */
export function slugifyModeName(name: string, takenIDs: readonly string[]): string {
  const slug = Array.from(name.toLowerCase(), (character) => LATIN[character] ?? character)
    .join("")
    .normalize("NFKD")
    .replace(/[^a-z0-9\s_-]/g, "")
    .replace(/[\s_-]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, MAX_LENGTH)

  let id = slug
  for (let number = 2; takenIDs.includes(id); number++) {
    const suffix = `-${number}`
    id = slug.slice(0, MAX_LENGTH - suffix.length) + suffix
  }
  return id
}
