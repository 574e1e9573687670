import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { isOwnersMessage, isTakenOver } from '#shared/messages/foreign-messages.ts';
import { extractVisibleText } from '#shared/messages/hidden-context.ts';

const maxMessages = 200;
const sentences = new Intl.Segmenter(undefined, { granularity: 'sentence' });

/**
 * Returns the user's sentences that contain those of the text word for word, or undefined. All are of one message, and
 * whole, because a part can say the opposite: "Never send …".
 */
export function quoteUser(text: string, subChatId: string): string | undefined {
  const wanted = splitSentences(text).map(toLetters);
  const { messages } = readRecentMessages({ subChatId, limit: maxMessages, contentOf: ['user'] });
  for (const { role, metadata, parts } of messages.toReversed()) {
    if (role !== 'user' || !isOwnersMessage(metadata)) continue;
    const said = splitSentences(extractVisibleText(parts.filter((part) => !isTakenOver(part))));
    const found = wanted.map((each) => said.find((one) => toLetters(one).includes(each)) ?? '');
    if (found.every(Boolean)) return [...new Set(found)].join(' ');
  }
  return undefined;
}

function splitSentences(text: string): string[] {
  const parts = Array.from(sentences.segment(text), ({ segment }) => segment.trim());
  return parts.filter((part) => toLetters(part) !== '');
}

/** Leaves out what models change when they quote: capitals, spaces and punctuation. */
function toLetters(text: string): string {
  return text.toLowerCase().replaceAll(/[^\p{L}\p{N}]/gu, '');
}
