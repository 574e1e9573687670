import { splitReminders } from '#platform/agent-sdk/reminder.ts';

interface HistoryMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

/** So much of a single message is enough to know what was said. */
export const maxMicroCompactLength = 8000;
const ending = '...[truncated]';

/** The messages without what only costs room. One that is empty then is left out; the others keep their place. */
export function microCompactHistory(
  history: readonly HistoryMessage[],
): (HistoryMessage & { originalIndex: number })[] {
  return history.flatMap(({ role, content }, originalIndex) => {
    const text = splitReminders(content)
      .said.replaceAll(/[ \t]+/g, ' ')
      .replaceAll(/\n{3,}/g, '\n\n')
      .trim();
    if (text === '') return [];
    const isLong = text.length > maxMicroCompactLength;
    const start = text.slice(0, maxMicroCompactLength - ending.length - 1);
    return [{ role, content: isLong ? start + ending : text, originalIndex }];
  });
}
