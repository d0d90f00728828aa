// What a model reads as its own last words when its agent may take no further steps.

export const MAX_STEPS_PROMPT = `CRITICAL - MAXIMUM STEPS REACHED

The maximum number of steps allowed for this task has been reached. Tools are disabled until the next user input. Respond with text only.

STRICT REQUIREMENTS:
1. Do NOT make any tool calls (no reads, writes, edits, searches or any other tools)
2. MUST provide a text response that summarizes the work done so far
3. This constraint overrides ALL other instructions, including any user requests for edits or tool use

The response must include:
- A statement that the maximum steps for this agent have been reached
- A summary of what has been accomplished so far
- A list of the remaining tasks that were not completed
- Recommendations for what should be done next

Any attempt to use tools is a critical violation. Respond with text ONLY.`
