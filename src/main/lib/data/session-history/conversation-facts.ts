import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Message, TaskStatus } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';

const log = createCategoryLogger('ConversationFacts');

/** An update about a conversation, for observers other than windows. */
export type ConversationFact =
  | { kind: 'message-patch'; hostTurnId: string | undefined; message: Message }
  | { kind: 'interaction'; hostTurnId: string | undefined; event: SessionEvent }
  | { kind: 'status'; status: 'idle' | 'running'; queue: { paused: boolean; count: number } }
  | { kind: 'terminal'; hostTurnId: string; status: TaskStatus }
  /** The observer's copy of the conversation is stale and must be read again. */
  | { kind: 'invalidated'; code: string };

const observers = new Map<string, Emitter<ConversationFact>>();

export function observeConversation(
  subChatId: string,
  listener: (fact: ConversationFact) => void,
): Dispose {
  assertSubChatIdentityAccess(subChatId);
  const facts = observers.get(subChatId) ?? new Emitter<ConversationFact>(reportFailure);
  observers.set(subChatId, facts);
  const stop = facts.on(listener);
  return () => {
    stop();
    if (!facts.hasListeners && observers.get(subChatId) === facts) observers.delete(subChatId);
  };
}

/** Publishes a fact. `create` is called only if there are observers, because a fact can hold a whole message. */
export function publishConversationFact(subChatId: string, create: () => ConversationFact): void {
  observers.get(subChatId)?.emit(create());
}

function reportFailure(error: unknown): void {
  log.warn('An observer of a conversation failed', { error: errorMessage(error) });
}
