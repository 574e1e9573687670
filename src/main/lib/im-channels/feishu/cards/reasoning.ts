/** Some engines mark a text that is reasoning as a whole. */
const reasoningPrefix = 'Reasoning:\n';

const tag = String.raw`(?:think|thinking|thought|antthinking)`;
const openingTag = String.raw`<\s*${tag}\s*>`;
const closingTag = String.raw`<\s*\/\s*${tag}\s*>`;
const reasoningBlock = new RegExp(String.raw`${openingTag}([\s\S]*?)${closingTag}`, 'gi');
const unclosedBlock = new RegExp(String.raw`${openingTag}([\s\S]*)$`, 'i');
const strayClosingTag = new RegExp(closingTag, 'gi');

export interface ReasoningSplit {
  reasoningText?: string;
  answerText?: string;
}

/** Separates what the model thought from what it answered. */
export function splitReasoningText(text: unknown): ReasoningSplit {
  if (typeof text !== 'string' || !text.trim()) return {};
  const trimmed = text.trim();
  if (trimmed.startsWith(reasoningPrefix) && trimmed.length > reasoningPrefix.length) {
    return { reasoningText: trimmed.slice(reasoningPrefix.length).trim() };
  }
  const reasoningText = extractReasoning(text);
  const answerText = stripReasoningTags(text);
  if (!reasoningText && answerText === text) return { answerText: text };
  return { ...(reasoningText && { reasoningText }), ...(answerText && { answerText }) };
}

export function stripReasoningTags(text: string): string {
  return text
    .replaceAll(reasoningBlock, '')
    .replace(unclosedBlock, '')
    .replaceAll(strayClosingTag, '')
    .trim();
}

/** Includes the reasoning that is still being written. */
function extractReasoning(text: string): string {
  const closed = Array.from(text.matchAll(reasoningBlock), ([, content]) => content);
  const open = unclosedBlock.exec(text.replaceAll(reasoningBlock, ''))?.[1];
  return [...closed, open]
    .map((content) => content?.trim())
    .filter(Boolean)
    .join('\n\n');
}
