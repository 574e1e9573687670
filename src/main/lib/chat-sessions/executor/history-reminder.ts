import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import {
  annotationHistoryBodyText,
  getAnnotationHistoryProjection,
} from '#shared/messages/annotations/history.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import { microCompactHistory } from '../context-budget/micro-compaction.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';
import { isBlockedPrompt } from './prompt-approval.ts';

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
  const allowed = messages.filter(({ metadata }) => !isBlockedPrompt(metadata));
  const history = allowed.map((message) => ({
    role: message.role,
    content: readForModel(message),
  }));
  for (const { role, content } of microCompactHistory(history).toReversed()) {
    length += content.length;
    if (length > maxLength) break;
    lines.unshift(`${role === 'user' ? 'User' : 'You'}: ${content}`);
  }
  if (lines.length === 0) return '';
  return `This conversation began earlier. What was said so far:\n\n${lines.join('\n\n')}`;
}

function readForModel(message: StoredMessage): string {
  const history = getAnnotationHistoryProjection(message);
  if (!history) return neutralizeHostTags(getUserMessageText(message.parts, 'markdown').trim());
  const body = annotationHistoryBodyText(history.bodyParts, history.otherParts);
  return [neutralizeHostTags(body), history.literalText].filter(Boolean).join('\n\n');
}
