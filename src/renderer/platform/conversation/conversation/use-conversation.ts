import {
  type ComponentType,
  createContext,
  use,
  useEffect,
  useMemo,
  useSyncExternalStore,
  type RefObject,
} from 'react';
import { useDraft } from '#renderer/platform/composer/draft.ts';
import type { VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { Conversation, type ConversationState } from './conversation.ts';
import type { ConversationSource } from './conversation-source.ts';
import type { ShownMessage } from './shown-message.ts';

/** Loads a conversation and subscribes to its events while the component is mounted. */
export function useOpenConversation(source: ConversationSource): Conversation {
  const conversation = useMemo(
    () => new Conversation({ source, onNextFrame: (work) => void requestAnimationFrame(work) }),
    [source],
  );
  useEffect(() => {
    // Subscribing before loading ensures that no event is missed.
    const stop = source.follow((event) => conversation.receive(event));
    void conversation.open();
    return stop;
  }, [source, conversation]);
  return conversation;
}

/** Turns the text of the message box into the response to the open question or approval. */
export type TypedReply = (text: string) => InteractionResponse;

/** What a conversation's view needs to know of its task. */
export type ShownChat = Pick<
  ChatRecord,
  'id' | 'worktreePath' | 'hasPrivateWorkspace' | 'channel'
> &
  Partial<Pick<ChatRecord, 'appId'>>;
export type ShownSubChat = Pick<SubChatRecord, 'id' | 'mode' | 'modelLevel'>;

/** What a conversation with several members shows in another way. */
export interface ConversationPieces {
  /** A message that a person has written. */
  Question: ComponentType<{ message: ShownMessage }>;
  /** Buttons below an answer, which appear with the usual ones. */
  AnswerActions: ComponentType<{ message: ShownMessage }>;
  /** Shown below an answer at all times. */
  AnswerReactions: ComponentType<{ message: ShownMessage }>;
  /** The upper part of the message box. */
  ComposerHeader: ComponentType;
  /** Menus in the message box. */
  ComposerMenus: ComponentType;
}

interface ConversationContextValue {
  pieces?: ConversationPieces;
  isForAgent: boolean;
  chat: ShownChat;
  subChat: ShownSubChat;
  source: ConversationSource;
  conversation: Conversation;
  /** The key of this conversation's draft. */
  draftName: string;
  messages: RefObject<VirtualListHandle | null>;
  /** The message box. */
  composer: RefObject<HTMLTextAreaElement | null>;
  /** Set while a question or an approval is open. */
  typedReply: RefObject<TypedReply | null>;
  /** Opens a file in the panel. `name` defaults to the file name. */
  showFile: (path: string, name?: string) => void;
}

/** Provides the open conversation to the components inside of it. */
export const ConversationContext = createContext<ConversationContextValue | undefined>(undefined);

export function useConversationContext(): ConversationContextValue {
  const place = use(ConversationContext);
  if (!place) throw new Error('This component must be rendered inside of a conversation');
  return place;
}

/**
 * Returns a function that adds a text to the message box, where the user reads it before sending. The focus stays, because
 * an Enter that is meant for the text's author would send it.
 */
export function useSuggestText(): (text: string) => void {
  const { draftName } = useConversationContext();
  const [, setDraft] = useDraft(draftName);
  return (text) =>
    setDraft((now) => ({
      ...now,
      text: [now.text, text].filter(Boolean).join('\n'),
      userMessageId: undefined,
    }));
}

export function useConversation(): Conversation {
  return useConversationContext().conversation;
}

/**
 * Returns the id of the conversation for `useKeptText`, so that the main process deletes the text together with it. One
 * that runs elsewhere has none, because the main process would take it for deleted.
 */
export function useKeptTextOwner(): string | undefined {
  const { source } = useConversationContext();
  return source.isLocal ? source.subChatId : undefined;
}

/** Selects a value from the conversation's state, and renders again when its identity changes. */
export function useConversationState<Value>(read: (state: ConversationState) => Value): Value {
  const conversation = useConversation();
  return useSyncExternalStore(conversation.subscribe, () => read(conversation.getState()));
}
