/** Some engines mark a text that is reasoning as a whole. */
const reasoningPrefix = 'Reasoning:\n';

const tag = String.raw`(?:think|thinking|thought|antthinking)\s*>`;
const closingTag = new RegExp(String.raw`<\s*\/\s*${tag}`, 'gi');
const fencedCode = String.raw`^[ \t]*(?<fence>\x60{3,})(?!\x60)[^\n]*\n[^]*?(?:^[ \t]*\k<fence>|$(?![^]))`;
const inlineCode = String.raw`(?<!\x60)(?<ticks>\x60+)[^\x60\n]+\k<ticks>`;
/** Code is matched, so that a search skips the tags in it. */
const codeOrTag = new RegExp(
  String.raw`${fencedCode}|${inlineCode}|(?<opening><\s*${tag})|(?<closing>${closingTag.source})`,
  'gim',
);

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
  const { answer, reasoning } = separate(text);
  if (reasoning === '' && answer === text) return { answerText: text };
  const answerText = answer.trim();
  return { ...(reasoning && { reasoningText: reasoning }), ...(answerText && { answerText }) };
}

export function stripReasoningTags(text: string): string {
  return separate(text).answer.trim();
}

/**
 * Takes out the blocks of reasoning, including one that is still being written. A block begins a line, because an answer
 * can also be about such tags.
 */
function separate(text: string): { answer: string; reasoning: string } {
  const answer: string[] = [];
  const blocks: string[] = [];
  let end = 0;
  codeOrTag.lastIndex = 0;
  for (let match = codeOrTag.exec(text); match; match = codeOrTag.exec(text)) {
    const { opening, closing } = match.groups!;
    const before = text.slice(end, match.index);
    const gap = before.slice(before.trimEnd().length);
    const beginsLine = gap === before || gap.includes('\n');
    if (!closing && !(opening && beginsLine)) continue;
    answer.push(before);
    end = codeOrTag.lastIndex;
    if (closing) continue;
    closingTag.lastIndex = end;
    const closed = closingTag.exec(text);
    blocks.push(text.slice(end, closed?.index).trim());
    end = closed ? closingTag.lastIndex : text.length;
    codeOrTag.lastIndex = end;
  }
  answer.push(text.slice(end));
  return { answer: answer.join(''), reasoning: blocks.filter(Boolean).join('\n\n') };
}
