// Cuts a text at a length without leaving half a character, which a surrogate pair would be.

/** The beginning of a text, at most so many units long. */
export const head = (text: string, length: number) =>
  text.length <= length ? text : text.slice(0, length).replace(/[\uD800-\uDBFF]$/, "")

/** The end of a text, at most so many units long. */
export const tail = (text: string, length: number) =>
  text.length <= length ? text : text.slice(text.length - length).replace(/^[\uDC00-\uDFFF]/, "")
