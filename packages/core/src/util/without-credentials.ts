/** For the log: a text without the user and password of the addresses in it. */
export const withoutCredentials = (text: string) => text.replace(/(?<=:\/\/)[^/\s]*@/g, "")
