import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';

interface Conversation {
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

/** Notes who asks for the conversation's next turn. From now on, each `ConversationMap` holds what is theirs. */
export function noteRequester(subChatId: string, requester: TurnRequester): void {
  conversationOf(subChatId).requester = requester;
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
