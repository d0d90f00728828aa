/** The host counts in Russian too, so the rule lies where both can reach it. */
export { russianPlural } from "../../../bridge/russian-plural.ts"
