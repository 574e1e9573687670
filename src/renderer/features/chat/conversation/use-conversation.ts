import {
  createContext,
  use,
  useEffect,
  useMemo,
  useSyncExternalStore,
  type RefObject,
} from 'react';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import type { VirtualListHandle } from '#renderer/platform/design/virtual-list.tsx';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { InteractionResponse } from '#shared/chat-session/interactions.ts';
import { chatWindowEventMembers } from '#shared/chat-session/window-events.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { Conversation, type ConversationEvent, type ConversationState } from './conversation.ts';

/** Loads a conversation and subscribes to its events while the component is mounted. */
export function useOpenConversation(subChatId: string): Conversation {
  const session = usePageSession();
  const rpc = useRpc();
  const conversation = useMemo(
    () =>
      new Conversation({ subChatId, rpc, onNextFrame: (work) => void requestAnimationFrame(work) }),
    [subChatId, rpc],
  );
  useEffect(() => {
    // Subscribing before loading ensures that no event is missed.
    const stop = followEvents(session, conversation);
    void conversation.open();
    return stop;
  }, [session, conversation]);
  return conversation;
}

function followEvents(session: PageSession, conversation: Conversation): Dispose {
  const members = Object.entries(chatWindowEventMembers) as [
    keyof typeof chatWindowEventMembers,
    ConversationEvent['channel'],
  ][];
  const ends = members.map(([member, channel]) =>
    session.onDesktopEvent(member, (event) =>
      conversation.receive({ channel, event } as ConversationEvent),
    ),
  );
  return () => ends.forEach((end) => end());
}

/** Turns the text of the message box into the response to the open question or approval. */
export type TypedReply = (text: string) => InteractionResponse;

interface ConversationContextValue {
  chat: ChatRecord;
  subChat: SubChatRecord;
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

export function useConversation(): Conversation {
  return useConversationContext().conversation;
}

/** Selects a value from the conversation's state, and renders again when its identity changes. */
export function useConversationState<Value>(read: (state: ConversationState) => Value): Value {
  const conversation = useConversation();
  return useSyncExternalStore(conversation.subscribe, () => read(conversation.getState()));
}
