// Where room is short, a file's name is cut in its base, so that the extension stays whole.
export function splitFileName(name: string) {
  const dot = name.lastIndexOf(".")
  if (dot <= 0 || dot === name.length - 1) return { base: name, extension: "" }
  return { base: name.slice(0, dot), extension: name.slice(dot) }
}
