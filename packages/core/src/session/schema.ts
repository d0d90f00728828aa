// The records of the second-generation sessions, for the services around them.
export { ID, Info } from "@zodezidez/schema/session"
