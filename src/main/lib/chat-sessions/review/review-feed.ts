import { startedByChatId } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatWithDetails, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import type { ContextEntry } from '#main/lib/permissions/auto-review/review-context.ts';
import type { AutoReviewRegistry } from '#main/lib/permissions/auto-review/review-registry.ts';
import { isRecord } from '#shared/json.ts';
import {
  delegatedMessage,
  isOwnersMessage,
  isQuote,
  isTakenOver,
} from '#shared/messages/foreign-messages.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import type { ContentBlock } from '#shared/model-api/messages.ts';
import { executionEnvironmentOf } from '../environment/policy-environment.ts';
import { hasPassedPromptChecks } from '../turns/prompt-approval.ts';
import type { TurnExtensions } from '../turns/turn-extensions.ts';

const maxMessages = 60;

/** Shows automatic review what the user asked for and what the agent has done since, on every engine. */
export function registerReviewFeed(
  { scopes, consumers }: TurnExtensions,
  registry: AutoReviewRegistry,
): void {
  scopes.register(({ subChatId, hostTurnId: turnId, policy, signal }) =>
    registry.beginTurn(subChatId, {
      turnId,
      signal,
      environment: executionEnvironmentOf(policy),
      readUserEntries: () => readSaid(subChatId),
    }),
  );
  consumers.register({
    onSegmentStart: ({ subChatId }) => registry.noteUserInput(subChatId),
    onEvent({ subChatId, policy }, event) {
      if (event.type === 'ask-user-question-result' && event.isUsers) {
        registry.appendAutoReviewContext(subChatId, {
          id: `answer:${event.toolUseId}`,
          ...(policy.requester === 'owner' ? { role: 'user' } : foreign),
          text: `My answers to the questions of the call ${event.toolUseId}: ${JSON.stringify(event.answers, takeOwnWords)}`,
        });
      }
      const block =
        'toolCallId' in event && registry.isAutoReviewActive(subChatId) && toBlock(event);
      if (!block) return;
      const type = block.type === 'tool_use' ? 'assistant' : 'user';
      registry.observeAutoReviewMessage(subChatId, { type, content: [block] });
    },
  });
}

/**
 * Returns the messages that stand in the conversation as the user's, with who has really written them, and the agent's
 * last words before each, which say what a short "yes" means.
 */
function readSaid(subChatId: string): ContextEntry[] {
  const { messages } = readRecentMessages({ subChatId, limit: maxMessages });
  const entries = messages
    // The answer to the last question is still being written.
    .slice(0, messages.findLastIndex(({ role }) => role === 'user') + 1)
    .filter(({ role, metadata }) => role !== 'system' && hasPassedPromptChecks(metadata))
    .flatMap(({ id, role, parts, metadata }): ContextEntry[] => {
      if (role === 'assistant') {
        const text = parts.findLast((part) => part.type === 'text')?.text;
        return text ? [{ id: `said:${id}`, role, text }] : [];
      }
      // A pasted text is the request if there are no other words, and otherwise what they are about.
      const isTyped = (part: MessagePart): boolean =>
        part.type === 'text' && !isTakenOver(part) && part.text.trim() !== '';
      const isForeign = parts.some(isTyped) ? isTakenOver : isQuote;
      const quotes = parts.filter(isForeign);
      const own = parts.filter((part) => !isForeign(part));
      const entry = { ...readAuthor(metadata), text: getUserMessageText(own, 'markdown') };
      return [
        ...(quotes.length > 0
          ? [{ id: `quote:${id}`, ...foreign, text: getUserMessageText(quotes) }]
          : []),
        { id: `user:${id}`, ...entry },
      ];
    });
  // The wishes behind a task that an agent has started are in the conversation that it was started from.
  const starterId = startedByChatId.read(getSubChatById(subChatId)?.chat);
  const starter = starterId === undefined ? undefined : getChatWithDetails(starterId)?.subChats[0];
  return starter ? [...readSaid(starter.id), ...entries] : entries;
}

const foreign = { role: 'tool', untrusted: true } as const;

/** What follows the first line of an answer can be pasted, and a quotation comes with it. The result of the call has both. */
function takeOwnWords(_key: string, value: unknown): unknown {
  if (typeof value !== 'string') return value;
  return value.startsWith('> ') ? '' : value.split('\n', 1)[0];
}

/** Only the user's own words can authorise an action. */
function readAuthor(metadata: MessageMetadata): Pick<ContextEntry, 'role' | 'untrusted'> {
  if (metadata.source === delegatedMessage.source) return { role: 'assistant' };
  return isOwnersMessage(metadata) ? { role: 'user' } : foreign;
}

function toBlock(event: SessionEvent): ContentBlock | undefined {
  if (event.type === 'tool-output-available') {
    return {
      type: 'tool_result',
      tool_use_id: event.toolCallId,
      content: JSON.stringify(event.output ?? ''),
    };
  }
  if (event.type === 'tool-output-error') {
    return {
      type: 'tool_result',
      tool_use_id: event.toolCallId,
      content: event.errorText,
      is_error: true,
    };
  }
  if (event.type !== 'tool-input-available' || event.toolName === 'Thinking') return undefined;
  const { toolCallId: id, toolName: name, input } = event;
  return { type: 'tool_use', id, name, input: isRecord(input) ? input : {} };
}
