/** What a model thinks before it answers, as far as it has come. Some schools cut off the first mark. */
const THOUGHTS = /(?:^\s*|\n)<think>[\s\S]*?(?:<\/think>|$)|^(?:(?!<think>)[\s\S])*?<\/think>/g
/** Tells a model where a turn, a box or an answer ends: `<|im_end|>`, `<eoa>`. */
const CONTROL_TOKENS = /<\|[^|]*\|>|<｜[^｜]*｜>|<eo[a-z]>/g

/** The answer without a model's thoughts and control tokens. */
export const meantForPeople = (answer: string): string => answer.replace(CONTROL_TOKENS, '').replace(THOUGHTS, '').trim()
