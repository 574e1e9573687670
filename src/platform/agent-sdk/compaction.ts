import type { SdkUserMessage } from '#shared/model-api/sdk-messages.ts';
import { ModelFailure } from './model/model-failure.ts';
import { type ConversationMessage, toBlocks } from './model/request.ts';
import { asReminder } from './reminder.ts';

/** The share of the context window that may fill up before the history is summarised. */
export const fullShare = 0.8;
/** Fewer messages cannot be halved. */
const minMessages = 4;
const maxRequestLength = 20_000;

const instructions = `The conversation has become too long and goes on from a summary that you write now.
Write it for yourself: afterwards you know nothing else. Keep, as exact as they were:
- what the user wants, with all wishes and limits, and what they decided;
- what has been done, with the paths of files, the results and the facts found;
- what went wrong and how it was solved;
- what remains to be done, and the next step.
Answer with the summary alone and call no tools.`;

/** Asks the model for a text in answer to these messages. */
export type AskForText = (messages: ConversationMessage[]) => Promise<string>;

/** The summary of the messages. The oldest are left out if even this request is too long. */
export async function summarise(
  messages: readonly ConversationMessage[],
  ask: AskForText,
  wish = '',
): Promise<string> {
  const text = wish === '' ? instructions : `${instructions}\nThe user asks for this: ${wish}`;
  for (let rest = [...messages]; ; rest = withoutOldest(rest)) {
    try {
      return await ask([...rest, { role: 'user', content: text }]);
    } catch (error) {
      const isTooLong = error instanceof ModelFailure && error.kind === 'context-window-exceeded';
      if (!isTooLong || rest.length < minMessages) throw error;
    }
  }
}

/** A message that the model has not answered yet stays as it is, with its images. */
export function splitUnanswered(messages: readonly ConversationMessage[]): {
  history: readonly ConversationMessage[];
  unanswered: ConversationMessage | undefined;
} {
  const last = messages.at(-1);
  const isAnswer =
    last?.role === 'assistant' ||
    toBlocks(last?.content ?? []).some((block) => block.type === 'tool_result');
  if (isAnswer) return { history: messages, unanswered: undefined };
  return { history: messages.slice(0, -1), unanswered: last };
}

/** The message with which the conversation starts over. */
export function summaryMessage(
  summary: string,
  about: { parentToolUseId: string | null; request?: string; context: string[] },
): SdkUserMessage {
  const parts = [`This conversation goes on from an earlier one. Its summary:\n\n${summary}`];
  if (about.request) {
    const request = about.request.slice(0, maxRequestLength);
    parts.push(
      `The user's last message, word for word:\n\n${request}`,
      'Go on with the work where it stopped, without repeating what is done.',
    );
  }
  return {
    type: 'user',
    parent_tool_use_id: about.parentToolUseId,
    isSynthetic: true,
    message: { role: 'user', content: [...parts, ...about.context.map(asReminder)].join('\n\n') },
  };
}

/** The newer half. It starts with an answer, so that no result in it lacks its call. */
function withoutOldest(messages: ConversationMessage[]): ConversationMessage[] {
  const half = messages.slice(Math.ceil(messages.length / 2));
  const start = half.findIndex((message) => message.role === 'assistant');
  const opening = { role: 'user' as const, content: '[The beginning is left out.]' };
  return [opening, ...half.slice(Math.max(start, 0))];
}
