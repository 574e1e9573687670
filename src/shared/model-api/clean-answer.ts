const thinking = /^\s*<(think|thinking)>[^]*?<\/\1>/i;
const greeting =
  /^(?:(?:sure|certainly|of course|absolutely|okay|ok|great|here(?:'s|’s| is| are)|below (?:is|are))\b|好的|当然|没问题|以下是|下面是|这是)[^\n:：]{0,100}[:：]\s*/i;
const farewell =
  /\n[^\S\n]*(?:i hope this|hope this|let me know|feel free|please let me|would you like|希望|如有|如果您|如需)[^\n]*$/i;
const codeBlock = /^```(?:[\w-]*\n)?([^]*?)\n?```$/;

/**
 * Returns what a model was asked for, without the manners of small models: thoughts, a greeting, a code block around the
 * whole answer, and a farewell.
 */
export function cleanAnswer(answer: string): string {
  const text = answer
    .replace(thinking, '')
    .trim()
    .replace(greeting, '')
    .replace(farewell, '')
    .trim();
  return codeBlock.exec(text)?.[1]?.trim() ?? text;
}

/** Returns the cleaned answer without Markdown, for a place that shows plain text. */
export function toPlainAnswer(answer: string): string {
  return cleanAnswer(answer)
    .replaceAll(/(\*\*|__|`)(?=\S)([^\n]*?\S)\1/g, '$2')
    .replaceAll(/^#{1,6}\s+/gm, '');
}
