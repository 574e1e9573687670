import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';

const maxMessages = 60;
const maxLength = 60_000;

/**
 * The conversation for an agent that has no memory of it, because its transcript is gone: the newest part
 * that fits. Empty when nothing was said.
 */
export function buildHistoryReminder(subChatId: string, beforeSequence: number): string {
  const { messages } = listMessagesBySubChat({ subChatId, beforeSequence, limit: maxMessages });
  const lines: string[] = [];
  let length = 0;
  for (const { role, parts } of messages.toReversed()) {
    const text = getUserMessageText(parts, 'markdown').trim();
    length += text.length;
    if (length > maxLength) break;
    if (text) lines.unshift(`${role === 'user' ? 'User' : 'You'}: ${neutralizeHostTags(text)}`);
  }
  if (lines.length === 0) return '';
  return `This conversation began earlier. What was said so far:\n\n${lines.join('\n\n')}`;
}
