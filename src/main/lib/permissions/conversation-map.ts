import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { GuardedTurn } from './guarded-turn.ts';

interface Conversation {
  /** The sign-in that the latest turn belongs to. Undefined before the first one. */
  identityScope?: LocalIdentityScope;
  /** Who has asked for the latest turn. */
  requester: TurnRequester;
  kept: Map<TurnRequester, Map<object, unknown>>;
}

const conversations = new Map<string, Conversation>();

function conversationOf(subChatId: string): Conversation {
  const known = conversations.get(subChatId);
  if (known) return known;
  const conversation: Conversation = { requester: 'owner', kept: new Map() };
  conversations.set(subChatId, conversation);
  return conversation;
}

/**
 * Notes who asks for the conversation's next turn. From now on, each `ConversationMap` holds what is theirs, and nothing from
 * before a sign-out.
 */
export function noteRequester({
  subChatId,
  identityScope,
  policy: { requester },
}: Pick<GuardedTurn, 'subChatId' | 'identityScope' | 'policy'>): void {
  const { identityScope: known = identityScope, kept } = conversationOf(subChatId);
  const isSame = isSameIdentityScope(known, identityScope);
  conversations.set(subChatId, { identityScope, requester, kept: isSame ? kept : new Map() });
}

/** Drops what every `ConversationMap` holds for the conversation. */
export function forgetConversation(subChatId: string): void {
  conversations.delete(subChatId);
}

/**
 * Keeps a value for each conversation and for whoever asks there. The owner and guests can write to one conversation, and
 * neither agent may use what the other has loaded, been given or been allowed.
 */
export class ConversationMap<Value> {
  get(subChatId: string): Value | undefined {
    return this.#read(subChatId)?.get(this) as Value | undefined;
  }

  set(subChatId: string, value: Value): void {
    const { kept, requester } = conversationOf(subChatId);
    const values = kept.get(requester) ?? new Map<object, unknown>();
    kept.set(requester, values.set(this, value));
  }

  delete(subChatId: string): void {
    this.#read(subChatId)?.delete(this);
  }

  /** Drops the values of all conversations. */
  clear(): void {
    for (const { kept } of conversations.values()) {
      for (const values of kept.values()) values.delete(this);
    }
  }

  #read(subChatId: string): Map<object, unknown> | undefined {
    const conversation = conversations.get(subChatId);
    return conversation?.kept.get(conversation.requester);
  }
}
