import { isInChatApp } from '#main/lib/data/chats/read-chats.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { PreparedPlugins } from '#main/lib/extensions/plugin-runtime/plugin-runtime.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import { cutText } from '#shared/cut-text.ts';
import {
  annotationHistoryBodyText,
  getAnnotationHistoryProjection,
} from '#shared/messages/annotations/history.ts';
import { isGuestMessage } from '#shared/messages/foreign-messages.ts';
import { getUserMessageText, isUserMessageInlinePart } from '#shared/messages/inline-parts.ts';
import { findPluginCommandBinding } from '#shared/messages/plugin-references.ts';
import { neutralizeHostTags } from '../prompt/host-tags.ts';
import { guestNote } from '../prompt/turn-reminders.ts';
import { hasPassedPromptChecks } from '../turns/prompt-approval.ts';

const maxMessages = 60;
/** A longer pasted text could leave no room for the conversation itself. */
const maxAttachedLength = 8000;

export interface HistoryRange {
  subChatId: string;
  /** The sequence number of the current question. Without it, the history is read to its end. */
  beforeSequence?: number;
  /** Who asks for the turn. A guest's agent learns only what the chat app has shown. By default it is the owner. */
  requester?: TurnRequester;
  /** Returns the prompt that a message with a plugin's command stands for. */
  compileCommand?: PreparedPlugins['compileCommand'];
}

interface EngineCheckpointMessage {
  role: 'user' | 'assistant';
  text: string;
}

/** Returns the recent messages that a model may read, oldest first, and how many earlier ones are left out. */
export function readModelHistory({
  subChatId,
  beforeSequence,
  requester,
  compileCommand,
}: HistoryRange): {
  messages: EngineCheckpointMessage[];
  omittedCount: number;
} {
  const range = { subChatId, beforeSequence, limit: maxMessages };
  const { messages: stored, omittedCount } = readRecentMessages(range);
  const known = requester === 'guest' && isInChatApp(subChatId) ? withoutWindow(stored) : stored;
  const messages = known
    .filter(({ metadata }) => hasPassedPromptChecks(metadata))
    .flatMap((message) => {
      const { role } = message;
      return role === 'system' ? [] : { role, text: readForModel(message, compileCommand) };
    })
    .filter(({ text }) => text !== '');
  return { messages, omittedCount };
}

/** Leaves out what the owner has discussed with the agent in the window, which is not for guests. */
export function withoutWindow(messages: readonly StoredMessage[]): StoredMessage[] {
  let isShown = false;
  return messages.filter(({ role, metadata }) => {
    // What another task has sent here was answered in the chat app, too.
    if (role === 'user') isShown = metadata.source !== undefined;
    return isShown;
  });
}

/** Returns the text of a message, with what was attached to it, and a note if it is a guest's. */
export function readForModel(
  message: StoredMessage,
  compileCommand?: HistoryRange['compileCommand'],
): string {
  const text = readText(message, compileCommand);
  return text !== '' && isGuestMessage(message.metadata) ? `[${guestNote}]\n${text}` : text;
}

function readText(message: StoredMessage, compileCommand?: HistoryRange['compileCommand']): string {
  const history = getAnnotationHistoryProjection(message);
  if (!history) {
    const text = getUserMessageText(message.parts, 'markdown').trim();
    const binding = findPluginCommandBinding(message.parts);
    return [(binding && compileCommand?.(text, binding)) ?? text, describeAttachments(message)]
      .filter(Boolean)
      .map(neutralizeHostTags)
      .join('\n\n');
  }
  const body = annotationHistoryBodyText(history.bodyParts, history.otherParts);
  return [neutralizeHostTags(body), history.literalText].filter(Boolean).join('\n\n');
}

/** Returns what the user attached to a message, because later messages refer to it. */
function describeAttachments({ role, parts }: StoredMessage): string {
  if (role !== 'user') return '';
  const attached = parts.filter((part) => !isUserMessageInlinePart(part));
  return cutText(annotationHistoryBodyText([], attached), maxAttachedLength);
}
