// Tells from a provider's words whether the conversation is to blame for a refusal: known ones say that it doesn't fit the
// model's context window, and those that nobody knows may mean anything that it holds.

const exclusions = [/^(throttling error|service unavailable):/i, /rate limit/i, /too many requests/i]

const overflows = [
  /prompt is too long/i,
  /request_too_large/i,
  /input is too long for requested model/i,
  /exceeds the context window/i,
  /exceeds (?:the )?(?:model'?s )?maximum context length(?: of [\d,]+ tokens?|\s*\([\d,]+\))/i,
  /tokens in request more than max tokens allowed/i,
  /maximum prompt length is \d+/i,
  /reduce the length of the messages/i,
  /maximum context length is \d+ tokens/i,
  /exceeds (?:the )?maximum allowed (?:input )?length/i,
  /prompt exceeds max length/i,
  /input \(\d+ tokens\) is longer than the model'?s context length \(\d+ tokens\)/i,
  /exceeds the limit of \d+/i,
  /exceeds the available context size/i,
  /greater than the context length/i,
  /context window exceeds limit/i,
  /exceeded model token limit/i,
  /context[_ ]length[_ ]exceeded/i,
  /context size has been exceeded/i,
  /reached context length/i,
  /request entity too large/i,
  /context length (?:is|of) only \d+ tokens/i,
  /`inputs` tokens \+ `max_new_tokens` must be/i,
  /range of input length should be/i,
  /prompt too long; exceeded (?:max )?context length/i,
  /too large for model with \d+ maximum context length/i,
  /prompt has [\d,]+ tokens?, but the configured context size is [\d,]+ tokens?/i,
  /model_context_window_exceeded/i,
  /too many tokens/i,
  /token limit exceeded/i,
  /^4(00|13)\s*(status code)?\s*\(no body\)/i,
]

// Phrases with anything between them on one line. Searched one after the other, because a regular expression that
// does the same can take minutes on a long text.
const phrases = [
  ["input token count", "exceeds the maximum"],
  ["input length", "exceeds", "context length"],
]

const inOrder = (line: string, parts: ReadonlyArray<string>) => {
  let from = 0
  return parts.every((part) => {
    const at = line.indexOf(part, from)
    from = at + part.length
    return at >= 0
  })
}

export const isContextOverflow = (message: string): boolean => {
  if (exclusions.some((pattern) => pattern.test(message))) return false
  if (overflows.some((pattern) => pattern.test(message))) return true
  const lines = message.toLowerCase().split(/[\n\r\u2028\u2029]/)
  return phrases.some((parts) => lines.some((line) => inOrder(line, parts)))
}

/** What a server says itself stands at the beginning, before anything that it quotes. */
const TEMPLATE_COMPLAINT = new RegExp(
  `"(?:message|error)"\\s*:\\s*"(?:\\\\n|-)*(?:${[
    "While executing",
    '(?:[^"\\\\]|\\\\.){1,1000}? at row \\d+, column \\d+:\\\\n',
    "[\\w ,]*\\b(?:must alternate|response prefill|images?|reasoning\\w*|thinking)\\b",
  ].join("|")})`,
  "i",
)

/**
 * llama.cpp gives 500 for what a chat template refuses and for a picture without its projector, and Ollama passes that on.
 * Any other 5xx tells of the server. Takes the body of the answer.
 */
export const isTemplateRefusal = (body: string): boolean => TEMPLATE_COMPLAINT.test(body)

/** "OK" is that of an error in place of the answer. */
const ABOUT_REQUESTS = [200, 400, 413, 415, 422, 500]

/** What no other conversation would change: the key, the credit, the model's name and the rate, as makers put them. */
const ABOUT_ACCESS = new RegExp(
  [
    // The key.
    "api[ _-]?key|credential|authenti|authori[sz]|access (?:token|denied)|permission|bearer|token (?:has )?expired",
    "密钥|鉴权|认证|身份验证|授权|令牌(?:无效|已?过期)|无效的令牌|schlüssel|anmeld|(?<!\\p{L})ключ|авториз|аутентиф",
    // The credit.
    "credits?\\b|billing|balance|quota|payment|subscription|out of funds|insufficient.funds|recharge|your (?:account|plan)",
    "余额|欠费|充值|额度|配额|资源包|guthaben|kontingent|zahlung|баланс|средств|оплат|квот",
    // The model's name.
    "model(?:\\b|_)[^.:;]{0,80}(?:\\b|_)not[ _](?:found|exist|available|supported)\\b|no endpoints found",
    "(?:no such|unknown|invalid|not a valid|no|specify a|find) models?\\b",
    "model\\b[^.:;]{0,80}\\b(?:deprecated|decommissioned|retired)|模型[^，。]{0,80}(?:不存在|不可用|无可用|已下线)",
    "modell\\b[^.:;]{0,80}(?:nicht (?:gefunden|vorhanden|verfügbar)|existiert nicht)",
    "модел[^.:;]{0,80}не (?:найден|существует|доступн)",
    // The rate.
    "rate.?limit|too many requests|(?:tokens|requests) ?(?:per|/)|throttl|concurren",
    "频繁|频率|限流|限速|并发|速率|zu viele anfragen|слишком много запросов",
  ].join("|"),
  "iu",
)
const ABOUT_TOOLS = /\btools\b|\btool.?choice|\bschema\b/i

/** A provider's own words come before whatever it quotes of the conversation. */
const LONGEST_COMPLAINT = 300

/** JSON may have any letter as its number. */
const withLetters = (text: string) =>
  text.replace(/\\u([\da-f]{4})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))

/**
 * Whether another conversation might be accepted where this one was refused, in words that nobody knows. Some servers fail
 * with a 500 over whatever they can't read, so one that has lasted counts as a refusal.
 */
export const mayBlameConversation = (status: number, refusal: string, { hasTools }: { readonly hasTools: boolean }) => {
  const words = withLetters(refusal.slice(0, 6 * LONGEST_COMPLAINT)).slice(0, LONGEST_COMPLAINT)
  return ABOUT_REQUESTS.includes(status) && !ABOUT_ACCESS.test(words) && !(hasTools && ABOUT_TOOLS.test(words))
}
