/** A tool's name or a call's id with only the characters that every provider takes back. */
export const plainName = (text: string) => text.replace(/[^A-Za-z0-9_-]/g, "_")
