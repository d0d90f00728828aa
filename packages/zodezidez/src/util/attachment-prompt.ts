/** Opens the user message that carries a tool's images to models which take none in a tool's result. */
export const SYNTHETIC_ATTACHMENT_PROMPT = "Attached media from tool result:"
