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
import { chatWindowEventMembers } from '#shared/chat-session/window-events.ts';
import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { Conversation, type ConversationEvent, type ConversationState } from './conversation.ts';

/** Opens a conversation and follows it as long as it is shown. */
export function useOpenConversation(subChatId: string): Conversation {
  const session = usePageSession();
  const rpc = useRpc();
  const conversation = useMemo(
    () =>
      new Conversation({ subChatId, rpc, onNextFrame: (work) => void requestAnimationFrame(work) }),
    [subChatId, rpc],
  );
  useEffect(() => {
    // First, so that nothing is missed between what is read and what is heard.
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

interface ConversationPlace {
  chat: ChatRecord;
  subChat: SubChatRecord;
  conversation: Conversation;
  /** Of what somebody writes here. */
  draftName: string;
  /** The list of messages. */
  messages: RefObject<VirtualListHandle | null>;
  /** The text box below. */
  composer: RefObject<HTMLTextAreaElement | null>;
  /** Beside the conversation. The name is that of the file, unless it has a better one. */
  showFile: (path: string, name?: string) => void;
}

/** The conversation that the components below belong to. */
export const ConversationContext = createContext<ConversationPlace | undefined>(undefined);

export function useConversationPlace(): ConversationPlace {
  const place = use(ConversationContext);
  if (!place) throw new Error('This is drawn outside of a conversation');
  return place;
}

export function useConversation(): Conversation {
  return useConversationPlace().conversation;
}

/**
 * Something of the conversation's state, or what follows from it; the component is drawn again when that is
 * another one.
 */
export function useConversationState<Value>(read: (state: ConversationState) => Value): Value {
  const conversation = useConversation();
  return useSyncExternalStore(conversation.subscribe, () => read(conversation.getState()));
}
