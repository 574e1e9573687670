import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Message } from '#shared/messages/message.ts';
import type { SessionEvent } from '#shared/messages/session-events.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { assertSubChatIdentityAccess } from '../ownership.ts';

const log = createCategoryLogger('ConversationFacts');

/** What happens in a running turn, for those who follow a conversation without a window. */
export type ConversationFact =
  | { kind: 'message-patch'; hostTurnId: string | undefined; message: Message }
  | { kind: 'interaction'; hostTurnId: string | undefined; event: SessionEvent };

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

/** The fact is only made when somebody listens: it may hold a whole message. */
export function publishConversationFact(subChatId: string, make: () => ConversationFact): void {
  observers.get(subChatId)?.emit(make());
}

function reportFailure(error: unknown): void {
  log.warn('An observer of a conversation failed', { error: errorMessage(error) });
}
