import { createContext, use, useEffect, useMemo, useSyncExternalStore } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { chatWindowEventMembers } from '#shared/chat-session/window-events.ts';
import { useChatRpc } from '../chat-procedures.ts';
import { Conversation, type ConversationEvent, type ConversationState } from './conversation.ts';

/** Opens a conversation and follows it as long as it is shown. */
export function useOpenConversation(subChatId: string): Conversation {
  const session = usePageSession();
  const rpc = useChatRpc();
  const conversation = useMemo(
    () => new Conversation({ subChatId, rpc, onNextFrame: requestAnimationFrame }),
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

/** The conversation that the components below belong to. */
export const ConversationContext = createContext<Conversation | undefined>(undefined);

export function useConversation(): Conversation {
  const conversation = use(ConversationContext);
  if (!conversation) throw new Error('This is drawn outside of a conversation');
  return conversation;
}

/** A part of the conversation's state; the component is drawn again when it changes. */
export function useConversationState<Name extends keyof ConversationState>(
  name: Name,
): ConversationState[Name] {
  const conversation = useConversation();
  return useSyncExternalStore(conversation.subscribe, () => conversation.getState()[name]);
}
