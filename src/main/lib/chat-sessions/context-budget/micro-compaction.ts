import { splitReminders } from '#platform/agent-sdk/reminder.ts';

export interface HistoryMessage {
  role: 'system' | 'user' | 'assistant';
  content: string;
}

/** This many characters of a message are enough to convey its gist. */
export const maxMicroCompactLength = 8000;
const ending = '...[truncated]';

/** Removes reminders and surplus white space, and truncates long messages. Messages that become empty are dropped. */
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
