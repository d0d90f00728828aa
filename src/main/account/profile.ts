// Reads the account's profile, which is also what proves a token.
import * as z from "zod"
import type { AccountProfile } from "../../bridge/records/account.ts"
import { type AccountService, bearer, explainConnection, requestAuthentication, successBody } from "./request.ts"

const PROFILE_CONNECTION_ERROR =
  "Не удалось загрузить профиль. Проверьте подключение к интернету и нажмите «Войти» ещё раз."

const text = z.string().nullish()

/**
 * `personal` and `dictation` are left unknown so that an odd value can't fail the whole profile.
 * Only an exact `true` or `false` is taken over in `parseProfile`.
 */
const VeltoSessionSchema = z.object({
  user: z.object({
    name: text,
    email: text,
    image: text,
    unlim_until: text,
    tokens_balance: z.union([z.number(), z.string()]).nullish(),
    personal: z.unknown().optional(),
    dictation: z.unknown().optional(),
  }),
})

/**
 * A relative path is resolved against the website: "/a.png" becomes a full address there. A blank
 * or malformed image, or one whose scheme is not https, gives an empty string.
 */
const profileImageUrl = (image: string | null | undefined, website: string) => {
  const url = image?.trim() ? URL.parse(image.trim(), website) : null
  return url?.protocol === "https:" ? url.href : ""
}

export const parseProfile = (body: unknown, website: string): AccountProfile => {
  const user = VeltoSessionSchema.safeParse(body).data?.user
  if (!user) throw new Error("Сервис вернул некорректные данные профиля")
  const given = user.tokens_balance ?? 0
  // Text is cut to its leading whole number: "1500.9" gives 1500, "abc" gives NaN. NaN and
  // negative balances become 0 below, while a numeric balance keeps its fraction.
  const balance = typeof given === "string" ? Number.parseInt(given, 10) : given
  return {
    name: user.name ?? "",
    email: user.email ?? "",
    image: profileImageUrl(user.image, website),
    tokensBalance: Number.isFinite(balance) && balance > 0 ? balance : 0,
    unlimitedUntil: user.unlim_until ?? "",
    ...(user.personal === true && { personal: true }),
    ...(user.dictation === false && { dictation: false }),
  }
}

export const getVeltoProfileForToken = async ({ website }: AccountService, token: string) => {
  const headers = { ...bearer(token), "Content-Type": "application/json" }
  // Only a failed connection gets the text about the network. A refusal by status is an ordinary
  // answer here and fails in `successBody`, which keeps the status on the error.
  const answer = await requestAuthentication(`${website}/api/auth/get-session`, { headers }, { retry: true }).catch(
    explainConnection(PROFILE_CONNECTION_ERROR),
  )
  return parseProfile(successBody(answer, "Не удалось загрузить профиль"), website)
}
