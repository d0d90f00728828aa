// `RegExp.escape`, which Node 22 lacks.

/** A pattern that matches exactly this text. Not for use inside a character class. */
export const escapeRegExp = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, "\\$&")
