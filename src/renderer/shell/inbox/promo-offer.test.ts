/*
 * Covers how a code, its title and its duration are picked out of loosely written Russian text,
 * with near misses that must not count.
 */
import { expect, it } from "vitest"
import { countdownText, readPromoOffer } from "./promo-offer.ts"

it("takes title and code out of the text", () => {
  // The text mixes three kinds of line break, and each has to split.
  expect(readPromoOffer("## **Скидка**\r\nДля вас.\r- **ПРОМОКОД**: `Sale-10`\nДо встречи!")).toEqual({
    title: "Скидка",
    code: "Sale-10",
    description: "Для вас.\nДо встречи!",
    durationMs: undefined,
  })
})

it.each([
  ["**Промокод:** SALE", undefined],
  ["Промокод: A\nПромокод: два слова\nПромокод: **OK1**", "OK1"],
  ["Введите RADAD_New-1 при оплате", "RADAD_New-1"],
  ["xradad_new и radad_x", undefined],
])("the code of %j is %j", (text, code) => expect(readPromoOffer(text)?.code).toBe(code))

it.each([
  ["Срок действия промокода — 2 часа", "02:00:00.00"],
  ["Промокод действует в течение 90 мин.", "01:30:00.00"],
  ["действует ещё 5 суток", "120:00:00.00"],
  ["Действует: 3ч", "03:00:00.00"],
  ["Действует 0 минут", undefined],
  ["Действует 2 четверга", undefined],
])("%j counts down from %s", (text, countdown) => {
  // The added code line is needed: without a code there is no offer to read a duration from.
  const { durationMs } = readPromoOffer(`Промокод: SALE\n${text}`)!
  // An undefined duration skips the formatting and is compared as it is.
  expect(durationMs && countdownText(durationMs)).toBe(countdown)
})
