/** What the user is told of a stored sign-in that can't be decrypted. A damaged file and a locked key store look alike. */
export const unreadableSignIn = (file: string) =>
  `Не удалось прочитать файл входа ${file}: он повреждён, или хранилище ключей заблокировано. ` +
  "Разблокируйте хранилище и перезапустите приложение либо войдите заново."
