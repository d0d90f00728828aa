/** Whether a command line holds one command at the most: nothing that these characters make up can begin another. */
export const isOneCommand = (line: string) => /^[\p{L}\p{N} _./:@+,=~*?-]*$/u.test(line)
