// Takes the target of a request apart. It begins with the path, and unlike a URL it can't be malformed.

export const path = (target: string) => target.split("?", 1)[0]!

export const query = (target: string) => new URLSearchParams(target.slice(path(target).length + 1))
